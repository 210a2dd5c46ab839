import { isRecord } from '@corvask/base/is-record.ts';
import * as z from 'zod';

const optionalText = z.string().optional().catch(undefined);

/** A durable conversation of one agent in one workspace. Terminal, Web and headless runs are only surfaces on which it executes. */
export const sessionRecordSchema = z.object({
  /** Unique across all workspaces. */
  id: z.string(),
  /** The identity that the conversation goes by, one to one. */
  resumeId: z.string(),
  wsId: z.string(),
  agent: z.string(),
  /** Short and sticky, such as "c1". */
  name: z.string(),
  createdAt: z.string(),
  lastActiveAt: z.string(),
  /** As last projected from an execution; nothing else sets it. */
  state: z.enum(['running', 'paused']),
  /** Of the latest execution. */
  surface: z.enum(['terminal', 'webpi', 'headless']).optional().catch(undefined),
  /** The one on which its owner opened it last. */
  ownerSurface: z.enum(['terminal', 'webpi']).optional().catch(undefined),
  /** Read from the agent's own records. */
  title: optionalText,
  /** Shown while there is no `title`; as a rule the first prompt. */
  fallbackTitle: optionalText,
  /** The first prompt of a terminal Session, until the agent's conversation is known to have it. */
  firstPrompt: optionalText,
  /** What to ask the owner where the agent may have had the first prompt, and has no record of it. */
  firstPromptProblem: optionalText,
  /** The headless run that was the first execution. */
  sourceRunId: optionalText,
  /** The agent's own id of the conversation. */
  resumeHint: z
    .object({ kind: z.literal('agent-session-id'), value: z.string() })
    .optional()
    .catch(undefined),
  /** Relative path of a saved terminal scrollback. */
  scrollbackFile: optionalText,
});

export type SessionRecord = Readonly<z.infer<typeof sessionRecordSchema>>;

/** A row of a roster as older releases wrote it; undefined when it is of no use. */
export const sessionRecordOf = (row: unknown, version: unknown): SessionRecord | undefined =>
  isRecord(row) ? sessionRecordSchema.safeParse(upgraded(row, Number(version))).data : undefined;

function upgraded(stored: Record<string, unknown>, version: number): Record<string, unknown> {
  const record = { ...stored, resumeId: typeof stored['resumeId'] === 'string' ? stored['resumeId'] : stored['id'] };
  if (version > 2) return record;
  // `title` held the launch prompt then.
  const { title, fallbackTitle } = stored;
  return { ...record, title: undefined, fallbackTitle: typeof fallbackTitle === 'string' ? fallbackTitle : title };
}
