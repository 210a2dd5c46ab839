import { isRecord } from '@corvask/base/is-record.ts';
import type { ToolCaller } from './provenance.ts';

/** The author of an Inbox entry: the caller of the tool that sent it. */
export interface InboxOrigin extends ToolCaller {
  issueId?: string | undefined;
  issueWorkspaceId?: string | undefined;
}

/** Who reports of the owner's accounts where no agent does. */
export const tradingAuthor = { workspaceId: 'trading', workspaceLabel: 'Trading' };

const kinds = ['headless', 'interactive', 'manual'] as const;
const keptFields = ['runId', 'issueId', 'sessionId', 'resumeId', 'agent'];

/** What may be shown of a stored origin; nothing of one that this system did not write. */
export function toSafeInboxOrigin(value: unknown): InboxOrigin | undefined {
  if (!isRecord(value)) return undefined;
  const kind = kinds.find((known) => known === value['kind']);
  const kept = keptFields.filter((name) => typeof value[name] === 'string').map((name) => [name, value[name]]);
  return kind && { kind, ...Object.fromEntries(kept) };
}
