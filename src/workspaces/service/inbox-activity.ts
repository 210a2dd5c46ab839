/*
 * Turns each appended Inbox entry into one 'inbox.received' activity. The family is registered
 * before the store is listened to, and the caller holds the function that ends the listening.
 */
import { filledMembers } from '@corvask/base/filled-members.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { inboxFiles } from '@corvask/connector-protocol/content-references.ts';
import type { InboxEntry, InboxStore } from '#src/core/inbox-store.ts';
import type { ProductActivityJournal } from '../activity-journal.ts';

const SUMMARY_CHARS = 240;

/** Records each new Inbox entry as activity. Gives the way to end that. */
export function recordInboxActivity(inboxStore: Pick<InboxStore, 'onAppended'>, journal: ProductActivityJournal): () => void {
  const activity = journal.registerFamily({ family: 'inbox', types: ['inbox.received'] });
  return inboxStore.onAppended((entry) => void activity.record('inbox.received', payloadOf(entry)));
}

function payloadOf(entry: InboxEntry): Record<string, unknown> {
  const { workspaceId, id: inboxEntryId, workspaceLabel, origin, body } = entry;
  const { agent, resumeId, sessionId: recordId, runId: taskId, kind: originKind } = origin ?? {};
  const summary = truncate(body.replace(/\s+/g, ' ').trim(), SUMMARY_CHARS);
  // Trimmed before it is split, so that blank lines at the start do not give an empty title:
  // "\n\nHi\nthere" has the title "Hi" and the summary "Hi there".
  const [firstLine = ''] = body.trim().split('\n', 1);
  const title = truncate(firstLine, SUMMARY_CHARS); // the summary runs on into the text
  const details = { title, workspaceLabel, agent, resumeId, sessionRecordId: recordId, taskId, originKind, summary };
  // The count is added after the details are filtered, so an entry without documents is recorded
  // with 0.
  return { workspaceId, inboxEntryId, ...filledMembers(details), documentCount: inboxFiles(entry).length };
}
