import { CodedError } from '@corvask/base/error-code.ts';
import * as z from 'zod';
import { executionOriginSchema } from './execution.ts';

/** What keeps a Session from being started. */
export const launchBlockSchema = z.strictObject({
  id: z.string(),
  resumeId: z.string(),
  /**
   * A cooldown follows an interrupt by the owner and lapses. A fault follows repeated failures, or the loss of what was said, and
   * stays until it is released.
   */
  kind: z.enum(['user-cooldown', 'execution-fault']),
  createdAt: z.number(),
  expiresAt: z.number().optional(),
  /** The execution that caused it, or the lost conversation. */
  executionId: z.string(),
  actor: executionOriginSchema,
  /** Shown to the owner. */
  reason: z.string(),
  /** Set when the version of the agent's program was the trouble: how that was installed then, and whether it had refused to start. */
  program: z.strictObject({ agent: z.string(), fingerprint: z.string().optional(), refused: z.boolean() }).optional(),
  releasedAt: z.number().optional(),
  releasedBy: executionOriginSchema.optional(),
});

export type SessionLaunchBlock = z.infer<typeof launchBlockSchema>;

/** A start was refused because of the Session's launch blocks. */
export class SessionAdmissionError extends CodedError<'session_blocked'> {
  override name = 'SessionAdmissionError';
  readonly blocks: readonly SessionLaunchBlock[];
  /** When the Session may be started again; undefined when the owner has to release a block first. */
  readonly retryAt: number | undefined;
  constructor(blocks: readonly SessionLaunchBlock[]) {
    super('session_blocked', blocks.map(({ reason }) => reason).join('; '));
    this.blocks = blocks;
    const ends = blocks.map(({ expiresAt }) => expiresAt);
    this.retryAt = ends.includes(undefined) ? undefined : Math.max(...ends.map(Number));
  }
}

const sentences = {
  user_required: 'Only an explicit user action may release or configure Session launch blocks',
  block_not_found: 'Session block not found',
};

/** Why launch blocks were not changed. */
export class LaunchBlockError extends CodedError<keyof typeof sentences> {
  override name = 'LaunchBlockError';
  constructor(code: keyof typeof sentences) {
    super(code, sentences[code]);
  }
}
