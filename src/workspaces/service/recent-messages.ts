import type { StructuredLogger } from '#src/core/logger.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { turn } from '@corvask/base/turns.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import type { SessionRecord } from '../session-record.ts';
import { SCROLLBACK_CAP_BYTES, type ScrollbackStore } from '../terminal/scrollback-store.ts';
import { shortenTo } from '../web-session/message-size.ts';
import type { WebSessionMessage } from '../web-session/web-message.ts';

/** As much as a page shows at first, and a little more. */
const KEPT_MESSAGES = 200;
/** The agent has it all, and is started by the owner's next words. */
export const EARLIER_LEFT_OUT: WebSessionMessage = {
  role: 'notice',
  text: 'What was said before is there again once you write something.',
};

type SessionRecordKey = Pick<SessionRecord, 'wsId' | 'id'>;

const nameOf = ({ id }: SessionRecordKey): string => `${id}-said`;
const fileOf = (session: SessionRecordKey): string => `${session.wsId}/${nameOf(session)}.bin`;

/** As many messages as fit, and a word where some are left out. */
async function newestLines(messages: readonly WebSessionMessage[]): Promise<string[]> {
  const lines: string[] = [];
  let room = SCROLLBACK_CAP_BYTES - 1000;
  for (const message of messages.slice(-KEPT_MESSAGES).toReversed()) {
    const whole = JSON.stringify(message);
    // One that is too long would leave nothing of the chat.
    const line =
      Buffer.byteLength(whole) <= SCROLLBACK_CAP_BYTES / 2 ? whole : JSON.stringify(shortenTo(message, SCROLLBACK_CAP_BYTES / 16));
    room -= Buffer.byteLength(line) + 1;
    if (room < 0) break;
    lines.unshift(line);
    await turn();
  }
  return lines.length === messages.length ? lines : [JSON.stringify(EARLIER_LEFT_OUT), ...lines];
}

/** Older releases cut off the beginning of the first line. */
const messagesIn = (bytes: Buffer): WebSessionMessage[] =>
  bytes
    .toString()
    .split('\n')
    .flatMap((line) => (jsonValue(line) as WebSessionMessage | undefined) ?? []);

export type RecentMessages = ReturnType<typeof createRecentMessages>;

/** The last messages of each chat, to be read while no agent runs. Only the agents have the whole chats. A line is a message. */
export function createRecentMessages({ scrollbackStore, log }: { scrollbackStore: ScrollbackStore; log: Pick<StructuredLogger, 'warn'> }) {
  async function read(session: SessionRecordKey): Promise<WebSessionMessage[] | undefined> {
    const bytes = await scrollbackStore.read(fileOf(session));
    return bytes && messagesIn(bytes);
  }

  const write = async (session: SessionRecordKey, messages: readonly WebSessionMessage[]): Promise<void> => {
    await scrollbackStore.dump(session.wsId, nameOf(session), Buffer.from((await newestLines(messages)).join('\n')));
  };

  return {
    read,

    /** Whether the agent has said something in the chat. */
    hasAnswer(session: SessionRecordKey): boolean {
      const bytes = scrollbackStore.readNow(fileOf(session));
      return bytes !== undefined && messagesIn(bytes).some(({ role }) => role === 'assistant');
    },

    /** Never fails: the conversation itself goes on all the same. */
    async save(session: SessionRecordKey, messages: readonly WebSessionMessage[]): Promise<void> {
      if (messages.length === 0) return; // it may not have been opened yet
      await inQueue(fileOf(session), () => write(session, messages)).catch((err: unknown) => {
        log.warn('web_session.said_not_kept', { wsId: session.wsId, recordId: session.id, err });
      });
    },

    /** Adds the messages of a background turn to a chat that was saved before. */
    add: (session: SessionRecordKey, messages: readonly WebSessionMessage[]): Promise<void> =>
      inQueue(fileOf(session), async () => {
        const before = await read(session);
        if (before !== undefined) await write(session, [...before, ...messages]);
      }),

    /** After the writes that the end of the chat has begun: they would bring it back. */
    remove: (session: SessionRecordKey): Promise<void> => inQueue(fileOf(session), () => scrollbackStore.remove(fileOf(session))),
  };
}
