/*
 * Keeps two lists in one JSON file: reports the owner wants to come back to, and his decisions on
 * them. An entry goes from nothing to active through `put`, and from active to decided through
 * `decide`, which moves it between the lists in a single write. Both run their checks and the
 * write inside one queue, so that no other change comes between. A revision per entry, held in
 * memory, shows whether a caller's observation is still current; a repeated identical request is
 * answered before that is checked.
 */
import { join } from 'node:path';
import { CodedError } from '@corvask/base/error-code.ts';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { OwnFile } from '@corvask/base/own-file.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import type { StructuredLogger } from '#src/core/logger.ts';
import { foreignChangeListener, readStored } from '#src/core/stored-file.ts';

/**
 * Ids are compared exactly, so `a` followed by a space is refused here instead of being trimmed or
 * passing as a second entry.
 */
const identity = z
  .string()
  .min(1)
  .refine((value) => value === value.trim(), 'identity must not have leading or trailing whitespace');
const timestamp = z.int().min(0);

/** A report to the owner by a run of a scheduled Issue. */
export const routineReportSchema = z.strictObject({
  inboxEntryId: identity,
  reportTs: timestamp,
  issueWorkspaceId: identity,
  issueId: identity,
});

/** A report that the owner wants to come back to. */
const routineFollowUpRecordSchema = routineReportSchema.extend({ createdAt: timestamp });
export type RoutineFollowUp = z.infer<typeof routineFollowUpRecordSchema>;

/**
 * Trimming comes first: a note of spaces alone fails the minimum, and the 280 characters are
 * counted without the outer spaces.
 */
const decisionNoteInputSchema = z.string().trim().min(1).max(280);
/**
 * The objects are strict, so a note sent along with an outcome other than `revise-plan` is an
 * error and is not dropped silently.
 */
export const routineDecisionInputSchema = z.discriminatedUnion('outcome', [
  z.strictObject({ outcome: z.literal('maintain-plan') }),
  z.strictObject({ outcome: z.literal('revise-plan'), note: decisionNoteInputSchema }),
  /** The report or its Issue is gone, so that the owner can no longer judge it. */
  z.strictObject({ outcome: z.literal('evidence-unavailable') }),
]);
export type RoutineDecisionInput = z.infer<typeof routineDecisionInputSchema>;

/**
 * A decision repeats the whole follow-up, because the active record is removed once it is decided.
 */
const decided = routineFollowUpRecordSchema.extend({ decidedAt: timestamp });
const routineDecisionRecordSchema = z.discriminatedUnion('outcome', [
  decided.extend({ outcome: z.literal('maintain-plan') }),
  decided.extend({ outcome: z.literal('revise-plan'), note: decisionNoteInputSchema }),
  decided.extend({ outcome: z.literal('evidence-unavailable') }),
]);
/** The owner's judgment, which is final. */
export type RoutineDecision = z.infer<typeof routineDecisionRecordSchema>;

/**
 * Used for reading and before writing alike, so a contradictory state can neither be loaded nor
 * saved.
 */
const routineFollowUpFileSchema = z
  .strictObject({ version: z.literal(2), active: z.array(routineFollowUpRecordSchema), decisions: z.array(routineDecisionRecordSchema) })
  .superRefine((file, context) => {
    const message = repetitionIn(file);
    if (message !== undefined) context.addIssue({ code: 'custom', message });
  });

/** Each Inbox entry is either come back to or decided, and once. */
function repetitionIn({ active, decisions }: Record<'active' | 'decisions', { inboxEntryId: string }[]>): string | undefined {
  // The active ids are gathered first, since the second loop needs them complete to find a
  // decision whose entry is still active. The first problem found is the one reported.
  const [activeIds, decidedIds] = [new Set<string>(), new Set<string>()];
  for (const { inboxEntryId: id } of active) {
    if (activeIds.has(id)) return `duplicate inboxEntryId: ${id}`;
    activeIds.add(id);
  }
  for (const { inboxEntryId: id } of decisions) {
    if (decidedIds.has(id)) return `duplicate decision inboxEntryId: ${id}`;
    if (activeIds.has(id)) return `decision remains active: ${id}`;
    decidedIds.add(id);
  }
  return undefined;
}

/**
 * Oldest decision first; equal times fall back to the id. The fixed locale makes that order the
 * same on machines set to different languages.
 */
const orderDecisions = (decisions: readonly RoutineDecision[]): RoutineDecision[] =>
  decisions.toSorted((a, b) => a.decidedAt - b.decidedAt || a.inboxEntryId.localeCompare(b.inboxEntryId, 'en'));

/**
 * Callers tell the refusals apart by the code, which is the first argument; the message is for
 * people.
 */
export class RoutineFollowUpError extends CodedError {
  override name = 'RoutineFollowUpError';
}

export type RoutineFollowUpStore = Awaited<ReturnType<typeof openRoutineFollowUpStore>>;

/**
 * Reports that the owner comes back to, and what he then decided. Callers first observe the entry, check the report, and pass on the
 * observed revision: if another request was quicker, theirs is refused.
 */
export async function openRoutineFollowUpStore({
  home,
  log,
  clock = systemClock,
}: {
  home: string;
  log: Pick<StructuredLogger, 'tellOwner'>;
  clock?: Pick<Clock, 'now'>;
}) {
  const path = join(home, 'data', 'inbox', 'routine-follow-ups.json');
  const writes = new WriteQueue();
  // Counts the changes to each entry since the store was opened. It is not saved, so after a
  // reopening an entry begins at 0 again, even one that is in the file.
  const revisions = new Map<string, number>();
  // The starting state when no stored content is returned.
  const none: Pick<z.infer<typeof routineFollowUpFileSchema>, 'active' | 'decisions'> = { active: [], decisions: [] };
  let { active, decisions } = (await readStored(path, (content) => routineFollowUpFileSchema.parse(content), log)) ?? none;
  const storedFile = new OwnFile(path, foreignChangeListener(log));
  decisions = orderDecisions(decisions); // other languages sort otherwise

  const revisionOf = (id: string): number => revisions.get(id) ?? 0;
  const followUpOf = (id: string) => active.find(({ inboxEntryId }) => inboxEntryId === id);
  const decisionOf = (id: string) => decisions.find(({ inboxEntryId }) => inboxEntryId === id);

  // To be called from within `writes.run`, because `next` is built from the current lists and
  // would undo a change made in between. `id` is the one entry that the change concerns.
  async function write(id: string, next: { active: RoutineFollowUp[]; decisions: RoutineDecision[] }): Promise<void> {
    await storedFile.replace(jsonText(routineFollowUpFileSchema.parse({ version: 2, ...next })), { mode: 0o600 });
    // Memory follows only after the file is replaced: if parsing or writing throws, the lists and
    // the revision stay as they were. The lists are exchanged, not altered, so a result of `list`
    // handed out earlier keeps its content.
    ({ active, decisions } = next);
    revisions.set(id, revisionOf(id) + 1);
  }

  return {
    /** The follow-ups in the order in which they were added, the decisions by time. */
    list: () => ({ followUps: active, decisions }),

    observe(id: string) {
      return { followUp: followUpOf(id) ?? null, decision: decisionOf(id) ?? null, revision: revisionOf(id) };
    },

    /** Gives the existing follow-up, if it is about the same report. */
    async put(
      report: z.infer<typeof routineReportSchema>,
      { allowCreate, observedRevision }: { allowCreate: boolean; observedRevision: number },
    ): Promise<{ followUp: RoutineFollowUp; created: boolean }> {
      // A malformed report throws here, before it takes a place in the queue.
      const candidate = routineFollowUpRecordSchema.parse({ ...report, createdAt: clock.now() });
      const { inboxEntryId: id } = candidate;
      return writes.run(async () => {
        const existing = followUpOf(id);
        // Comes before the revision check, so that a request sent twice succeeds: the second still
        // carries the old revision, but gets the existing follow-up with its first `createdAt`.
        if (existing !== undefined) {
          if (sameAuthority(existing, candidate)) return { followUp: existing, created: false };
          const message = `Routine follow-up already exists with different authority for Inbox entry ${id}`;
          throw new RoutineFollowUpError('routine_follow_up_conflict', message);
        }
        if (revisionOf(id) !== observedRevision) {
          const message = 'This decision changed while the request was in flight. Refresh before retrying.';
          throw new RoutineFollowUpError('routine_follow_up_no_longer_active', message);
        }
        // Reached by a caller who observed after the decision: his revision is current, yet a
        // decided entry must not become active again.
        if (decisionOf(id) !== undefined) {
          throw new RoutineFollowUpError(
            'routine_follow_up_no_longer_active',
            'This report already has an authoritative decision receipt.',
          );
        }
        // Forbids creation only; with `allowCreate` false an existing follow-up was already
        // returned above.
        if (!allowCreate) {
          const message = 'This Inbox report was already reviewed and cannot be carried again.';
          throw new RoutineFollowUpError('routine_report_already_reviewed', message);
        }
        await write(id, { active: [...active, candidate], decisions });
        return { followUp: candidate, created: true };
      });
    },

    /** The follow-up ends with it. The same decision may be sent again. */
    async decide(
      id: string,
      input: RoutineDecisionInput,
      { observedRevision }: { observedRevision: number },
    ): Promise<{ decision: RoutineDecision; created: boolean }> {
      // Read before queueing, so time spent waiting for other writes does not count.
      const decidedAt = clock.now();
      return writes.run(async () => {
        const existing = decisionOf(id);
        // As in `put`, a repetition is recognised before the revision is compared, because the
        // first decision has itself raised the revision.
        if (existing !== undefined) {
          if (sameDecision(existing, input)) return { decision: existing, created: false };
          const message = `Routine follow-up ${id} already has a different decision receipt.`;
          throw new RoutineFollowUpError('routine_follow_up_decision_conflict', message);
        }
        if (revisionOf(id) !== observedRevision) {
          const message = 'This follow-up changed while the judgment was in flight. Refresh before retrying.';
          throw new RoutineFollowUpError('routine_follow_up_stale_observation', message);
        }
        const followUp = followUpOf(id);
        if (followUp === undefined) {
          const message = `Routine follow-up ${id} has neither an active carry nor a decision receipt.`;
          throw new RoutineFollowUpError('routine_follow_up_decision_missing', message);
        }
        // The input brings the outcome and, for `revise-plan`, the note; parsing checks that they
        // fit together.
        const decision = routineDecisionRecordSchema.parse({ ...followUp, decidedAt, ...input });
        // Removal and addition go into one write, since an entry in both lists would fail the
        // schema. Comparing by object works because `followUp` was taken from this same list in
        // this same queued step.
        await write(id, { active: active.filter((other) => other !== followUp), decisions: orderDecisions([...decisions, decision]) });
        return { decision, created: true };
      });
    },
  };
}

/**
 * The ids are equal already, as `put` looked the entry up by id. `createdAt` is left out because
 * it differs between two tries of one request.
 */
const sameAuthority = (a: RoutineFollowUp, b: RoutineFollowUp): boolean =>
  a.reportTs === b.reportTs && a.issueWorkspaceId === b.issueWorkspaceId && a.issueId === b.issueId;

/**
 * Without `revise-plan` both sides of the note comparison are `false`, so the outcome alone
 * decides; two `revise-plan` decisions must also have equal notes.
 */
const sameDecision = (a: RoutineDecisionInput, b: RoutineDecisionInput): boolean =>
  a.outcome === b.outcome && (a.outcome === 'revise-plan' && a.note) === (b.outcome === 'revise-plan' && b.note);
