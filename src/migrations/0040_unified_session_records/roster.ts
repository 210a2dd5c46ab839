/*
 * Checks a roster file of version 1 to 4 and brings its rows to one form in memory, so that its
 * caller need not care about the version. One invalid row rejects the whole file.
 */
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import * as z from 'zod';

/**
 * Loose, so members not named here survive the rewrite. `resumeId` is left out because a row may
 * lack it; its `id` then takes that place.
 */
const rowSchema = z.looseObject({
  id: z.string(),
  wsId: z.string(),
  agent: z.string(),
  name: z.string(),
  createdAt: z.string(),
  lastActiveAt: z.string(),
  state: z.enum(['running', 'paused']),
});
export type RosterRow = z.infer<typeof rowSchema> & { resumeId: string };

/** The rows of a workspace's roster in the form of version 4, with every other member that they had. */
export function normalizedRoster(wsId: string, content: unknown): RosterRow[] {
  const { version, records } = membersOf(content);
  if (!(version === 1 || version === 2 || version === 3 || version === 4) || !Array.isArray(records)) {
    throw new Error(`sessions/${wsId}.json has an unsupported shape`);
  }
  return records.map((row: unknown, index) => {
    const { data } = rowSchema.safeParse(row);
    if (data === undefined || data.wsId !== wsId) throw new Error(`sessions/${wsId}.json record ${index} is invalid`);
    const { title, ...kept } = data;
    const { resumeId, fallbackTitle, resumeHint } = kept;
    const normalized: RosterRow = { ...kept, resumeId: typeof resumeId === 'string' ? resumeId : data.id };
    // `title` held the launch prompt before version 3.
    if (version < 3) normalized['fallbackTitle'] = [fallbackTitle, title].find((text) => typeof text === 'string');
    else if (title !== undefined) normalized['title'] = title;
    // Reduces a hint of this kind to its two members; a hint of another shape stays as it was.
    if (isRecord(resumeHint) && resumeHint['kind'] === 'agent-session-id' && typeof resumeHint['value'] === 'string') {
      normalized['resumeHint'] = { kind: 'agent-session-id', value: resumeHint['value'] };
    }
    return normalized;
  });
}
