import { isRecord } from '@corvask/base/is-record.ts';
import * as z from 'zod';

const optionalText = z.string().optional().catch(undefined);

/** A durable conversation of one agent in one workspace. Terminal, Web and headless runs are only surfaces on which it executes. */
const sessionRecordSchema = z.object({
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
  /** Read from the agent's own records. */
  title: optionalText,
  /** Shown while there is no `title`; as a rule the first prompt. */
  fallbackTitle: optionalText,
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

export type SessionRecord = z.infer<typeof sessionRecordSchema>;

export const rosterText = (records: Iterable<SessionRecord>): string => JSON.stringify({ version: 4, records: [...records] }, null, 2);

/** The records of a roster file of any version, by id. One that does not fit rejects the whole file. */
export function parseRoster(root: unknown): Map<string, SessionRecord> {
  if (!isRecord(root)) throw new Error('sessions.json: root must be an object');
  const { version, records } = root;
  if (version !== 1 && version !== 2 && version !== 3 && version !== 4) {
    throw new Error(`sessions.json: unsupported version ${String(version)}`);
  }
  if (!Array.isArray(records)) throw new Error('sessions.json: records must be an array');
  const roster = new Map<string, SessionRecord>();
  const identities = new Set<string>();
  for (const [index, stored] of (records as unknown[]).entries()) {
    if (!isRecord(stored)) throw new Error(`sessions.json: record ${index} not an object`);
    const { data: record } = sessionRecordSchema.safeParse(upgraded(stored, version));
    if (record === undefined) throw new Error(`sessions.json: record ${index} has wrong shape`);
    if (roster.has(record.id)) throw new Error(`sessions.json: duplicate record id ${record.id}`);
    if (identities.has(record.resumeId)) throw new Error(`sessions.json: duplicate resume identity ${record.resumeId}`);
    roster.set(record.id, record);
    identities.add(record.resumeId);
  }
  return roster;
}

function upgraded(stored: Record<string, unknown>, version: number): Record<string, unknown> {
  const record = { ...stored, resumeId: typeof stored['resumeId'] === 'string' ? stored['resumeId'] : stored['id'] };
  if (version > 2) return record;
  // `title` held the launch prompt then.
  const { title, fallbackTitle } = stored;
  return { ...record, title: undefined, fallbackTitle: typeof fallbackTitle === 'string' ? fallbackTitle : title };
}
