import { randomUUID } from 'node:crypto';
import { CLOCK_PLAY_MS, type Clock } from '@corvask/base/clock.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import * as z from 'zod';
import type { StructuredLogger } from '#src/core/logger.ts';
import { readStored, foreignChangeListener } from '#src/core/stored-file.ts';
import type { ExecutionOutcome } from './execution-driver.ts';
import { executionOriginSchema, type ExecutionOrigin, type SessionExecutionRecord } from './execution.ts';
import { launchBlockSchema, LaunchBlockError, SessionAdmissionError, type SessionLaunchBlock } from './launch-block.ts';

/** How long an interrupt by the owner keeps a Session from being started. */
export const cooldownSecondsSchema = z.int().min(10).max(86400);

const fileSchema = z.strictObject({
  version: z.literal(1),
  cooldownSeconds: cooldownSecondsSchema.default(600),
  blocks: z.array(launchBlockSchema),
  /** Executions that failed in a row, by Session, since it was last blocked for that. */
  failures: z.record(z.string(), z.int().nonnegative()),
});

const FAILURES_TO_BLOCK = 3;
const FAILURE_POLICY = 'session-failure-policy';

/** A cooldown that begins in the future is from before the machine's clock was set back. */
const isActive = ({ releasedAt, createdAt, expiresAt }: SessionLaunchBlock, at: number) =>
  releasedAt === undefined && (expiresAt === undefined || (expiresAt > at && createdAt - at < CLOCK_PLAY_MS));

interface AdmissionOptions {
  path: string;
  log: Pick<StructuredLogger, 'tellOwner'>;
  clock: Pick<Clock, 'now'>;
  lostConversation?: ((resumeId: string) => LostConversation | undefined) | undefined;
  /** Of an agent's program, as it is installed now. */
  fingerprintOf?: ((agent: string) => string | undefined) | undefined;
}

/** The agent's own id of a conversation that it should go on with and no longer has, and what to ask the owner. */
export interface LostConversation {
  id: string;
  reason: string;
}

export type SessionAdmission = Awaited<ReturnType<typeof openSessionAdmission>>;

/** Whether a Session may be started at all. A change holds at once; the call that makes it throws when the file couldn't be written. */
export async function openSessionAdmission({ path, log, clock, lostConversation, fingerprintOf }: AdmissionOptions) {
  const none: z.infer<typeof fileSchema> = { version: 1, cooldownSeconds: 600, blocks: [], failures: {} };
  const state = (await readStored(path, (content) => fileSchema.parse(content), log)) ?? none;
  // Older releases kept a zero for each Session that ever ran, and went on counting for those that they had blocked.
  const failures = new Map(Object.entries(state.failures).filter(([, count]) => count > 0 && count < FAILURES_TO_BLOCK));
  const isSlimmer = failures.size < Object.keys(state.failures).length;
  const file = new SnapshotFile(path, () => JSON.stringify({ ...state, failures: Object.fromEntries(failures) }, null, 2), {
    mode: 0o600,
    onForeignChange: foreignChangeListener(log),
  });
  // Each start would read them again otherwise: those of ten years take two seconds. A full disk leaves them to the next change.
  if (isSlimmer) await file.save().catch(() => undefined);

  /** Whether the program whose version was the trouble has been replaced since. */
  const isProgramReplaced = ({ program }: SessionLaunchBlock): boolean =>
    program !== undefined && fingerprintOf?.(program.agent) !== program.fingerprint;

  /** What a program has refused to start goes on with another version by itself. */
  const activeBlocks = (resumeId: string, at = clock.now()): SessionLaunchBlock[] =>
    structuredClone(
      state.blocks.filter(
        (block) => block.resumeId === resumeId && isActive(block, at) && !(block.program?.refused && isProgramReplaced(block)),
      ),
    );

  const faultBlock = (resumeId: string, executionId: string, entry: string, reason: string): SessionLaunchBlock => ({
    id: randomUUID(),
    resumeId,
    kind: 'execution-fault',
    createdAt: clock.now(),
    executionId,
    actor: { kind: 'system', entry },
    reason,
  });

  /** Blocks a Session whose conversation is lost until the owner decides, once for each conversation. Removes the block when it is back. */
  function updateLostConversationBlock(resumeId: string): void {
    const lost = lostConversation?.(resumeId);
    const entry = 'lost-conversation';
    const blocks = state.blocks.filter(
      (block) => lost !== undefined || block.resumeId !== resumeId || block.actor.entry !== entry || block.releasedAt !== undefined,
    );
    if (lost !== undefined && !blocks.some((block) => block.resumeId === resumeId && block.executionId === lost.id))
      blocks.push(faultBlock(resumeId, lost.id, entry, lost.reason));
    if (blocks.length === state.blocks.length) return;
    state.blocks = blocks;
    file.save().catch(() => undefined); // the next start asks again
  }

  async function release(resumeId: string, blockId: string, actor: ExecutionOrigin): Promise<void> {
    const user = assertUser(actor);
    const block = state.blocks.find(({ id, resumeId: owner }) => id === blockId && owner === resumeId);
    if (block === undefined) throw new LaunchBlockError('block_not_found');
    if (block.releasedAt !== undefined) return;
    // After an update, one answer is enough for all Sessions of that program.
    const sameCause = isProgramReplaced(block)
      ? state.blocks.filter((other) => other.program?.agent === block.program?.agent && isProgramReplaced(other))
      : [];
    for (const released of new Set([block, ...sameCause.filter(({ releasedAt }) => releasedAt === undefined)])) {
      released.releasedAt = clock.now();
      released.releasedBy = user;
      if (released.kind === 'execution-fault') failures.delete(released.resumeId); // also for a lost conversation
    }
    await file.save();
  }

  return {
    cooldownSeconds: (): number => state.cooldownSeconds,

    /** Those that hold at the moment, oldest first. */
    blocks: activeBlocks,

    assertAllowed(resumeId: string): void {
      updateLostConversationBlock(resumeId);
      const blocks = activeBlocks(resumeId);
      if (blocks.length > 0) throw new SessionAdmissionError(blocks);
    },

    /** For cooldowns to come. */
    async configure(seconds: number, actor: ExecutionOrigin): Promise<void> {
      assertUser(actor);
      state.cooldownSeconds = cooldownSecondsSchema.parse(seconds);
      await file.save();
    },

    /** Adds one block for an execution, however often it is interrupted. */
    async addCooldown(resumeId: string, executionId: string, actor: ExecutionOrigin): Promise<void> {
      const user = assertUser(actor);
      if (state.blocks.some((block) => block.kind === 'user-cooldown' && block.executionId === executionId)) return;
      const createdAt = clock.now();
      state.blocks.push({
        id: randomUUID(),
        resumeId,
        kind: 'user-cooldown',
        createdAt,
        expiresAt: createdAt + state.cooldownSeconds * 1000,
        executionId,
        actor: user,
        reason: 'User interrupted this Session; new starts are cooling down.',
      });
      await file.save();
    },

    /** Counts the failures of a Session in a row; the third blocks it. */
    async recordOutcome(
      { resumeId, executionId, agent }: Pick<SessionExecutionRecord, 'resumeId' | 'executionId' | 'agent'>,
      failed: boolean,
      reason: string,
      misfit?: ExecutionOutcome['misfit'],
    ): Promise<void> {
      if (!failed) {
        if (failures.delete(resumeId)) await file.save();
        return;
      }
      const count = (failures.get(resumeId) ?? 0) + 1;
      if (count < FAILURES_TO_BLOCK) failures.set(resumeId, count);
      else {
        failures.delete(resumeId);
        const blockReason = `Three consecutive executions failed. Review the failure before allowing another start (${reason}).`;
        const program = misfit && { agent, fingerprint: fingerprintOf?.(agent), refused: misfit === 'refused' };
        state.blocks.push({ ...faultBlock(resumeId, executionId, FAILURE_POLICY, blockReason), ...(program && { program }) });
      }
      await file.save();
    },

    release,

    /**
     * Releases what stands there for failures in a row, unless the Session is blocked for something else as well. Gives whether it may
     * start.
     */
    async allowAfterFailures(resumeId: string, actor: ExecutionOrigin): Promise<boolean> {
      const blocks = activeBlocks(resumeId);
      if (blocks.some((block) => block.actor.entry !== FAILURE_POLICY)) return false;
      for (const { id } of blocks) await release(resumeId, id, actor);
      return true;
    },
  };
}

function assertUser(actor: ExecutionOrigin): ExecutionOrigin {
  const checked = executionOriginSchema.parse(actor);
  if (checked.kind !== 'user') throw new LaunchBlockError('user_required');
  return checked;
}
