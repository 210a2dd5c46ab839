import { isRecord } from '@corvask/base/is-record.ts';
import { readForeignJsonLines } from '@corvask/base/json-lines.ts';
import { claudeHome, transcriptDir } from '../adapters/claude-home.ts';
import { findTranscript } from '../adapters/claude-sessions.ts';
import { isSessionId } from '../adapters/native-sessions.ts';
import { MAX_CONVERSATION_SIZE, sizeOf } from './message-size.ts';
import { cutNesting } from './nesting.ts';

/** One message of a transcript. Claude writes each block of an answer as an entry of its own, with the id of the whole. */
export interface ClaudeEntry {
  /** The last one says that the conversation was compacted. */
  type: 'user' | 'assistant' | 'compacted';
  message: Record<string, unknown>;
}

/** More than the page keeps, so that it can tell that something is left out. */
const MAX_HISTORY_SIZE = 1.5 * MAX_CONVERSATION_SIZE;

interface Link extends Partial<ClaudeEntry> {
  uuid: string;
  before: unknown;
}

export interface ClaudeConversation {
  cwd: string;
  agentSessionId: string;
  env: NodeJS.ProcessEnv;
}

/** What was said in a conversation, oldest first, without what was taken back. */
export async function readClaudeHistory({ cwd, agentSessionId, env }: ClaudeConversation): Promise<ClaudeEntry[]> {
  if (!isSessionId(agentSessionId)) throw new Error('Claude requires a valid native session id');
  const home = claudeHome(env);
  const file = findTranscript(home.directory, agentSessionId, transcriptDir(home, cwd));
  if (file !== undefined) return selectClaudeHistory(readForeignJsonLines(file));
  const advice = 'Open the original Session in the terminal to check its location.';
  throw new Error(`Claude session history was not found for this workspace. ${advice}`);
}

/** Takes the lines of a transcript, in which each entry names the one that it follows. */
export async function selectClaudeHistory(lines: AsyncIterable<unknown> | Iterable<unknown>): Promise<ClaudeEntry[]> {
  const links = new Map<string, Link>();
  let last: Link | undefined;
  // What is too old to be shown is not kept either. It still leads on to what came before it.
  const oldest = links.values();
  let size = 0;
  for await (const line of lines) {
    if (!isRecord(line) || typeof line['uuid'] !== 'string' || line['isSidechain'] === true) continue;
    const { uuid, parentUuid, logicalParentUuid } = line;
    const entry = entryOf(uuid, line);
    // What was said before the conversation was compacted is followed by what came after it in this sense alone.
    const link: Link = { uuid, before: parentUuid ?? logicalParentUuid, ...entry };
    size += sizeOf(entry?.message) - sizeOf(links.get(uuid)?.message);
    links.set(uuid, link);
    if (entry !== undefined || line['type'] === 'user') last = link;
    while (size > MAX_HISTORY_SIZE) {
      const { value: forgotten, done } = oldest.next();
      if (done) break;
      size -= sizeOf(forgotten.message);
      delete forgotten.message;
    }
  }

  const selected = new Set<Link>();
  for (let link = last; link !== undefined && !selected.has(link); link = links.get(String(link.before))) selected.add(link);
  addParallelCalls(links, selected);
  return [...links.values()].filter((link): link is Link & ClaudeEntry => selected.has(link) && link.message !== undefined);
}

function entryOf(
  uuid: string,
  { type, subtype, message, content, isMeta, isCompactSummary }: Record<string, unknown>,
): ClaudeEntry | undefined {
  if (type === 'system' && subtype === 'compact_boundary') return { type: 'compacted', message: {} };
  if (type === 'system' && subtype === 'local_command') {
    const text = typeof content === 'string' ? /^<local-command-stdout>(.*)<\/local-command-stdout>$/s.exec(content)?.[1] : undefined;
    return text ? { type: 'assistant', message: { id: uuid, content: [{ type: 'text', text }] } } : undefined;
  }
  // Entries that the program adds for the model are neither the owner's nor the agent's words.
  const isMessage = (type === 'user' || type === 'assistant') && isRecord(message) && isMeta !== true && isCompactSummary !== true;
  return isMessage ? { type, message: cutNesting(message) } : undefined;
}

/** Calls of one answer follow each other and each result its call, so that only one result, and not every call, leads on. */
function addParallelCalls(links: ReadonlyMap<string, Link>, selected: Set<Link>): void {
  const unanswered = new Set<unknown>();
  for (const link of links.values()) {
    const before = links.get(String(link.before));
    const answer = link.type === 'assistant' ? link.message?.['id'] : undefined;
    if (answer !== undefined && before !== undefined && selected.has(before) && before.message?.['id'] === answer) selected.add(link);
    if (selected.has(link)) for (const { id } of blocksOf(link, 'tool_use')) unanswered.add(id);
  }
  const results = [...links.values()].map((link) => ({ link, ids: blocksOf(link, 'tool_result').map((block) => block['tool_use_id']) }));
  for (const { link, ids } of results) if (selected.has(link)) for (const id of ids) unanswered.delete(id);
  for (const { link, ids } of results) if (ids.some((id) => unanswered.delete(id))) selected.add(link);
}

export function blocksOf({ message }: Partial<ClaudeEntry>, type: string): Record<string, unknown>[] {
  const content = message?.['content'];
  return (Array.isArray(content) ? content : []).filter(isRecord).filter((block) => block['type'] === type);
}
