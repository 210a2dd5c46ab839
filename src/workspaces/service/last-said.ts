import type { StructuredLogger } from '#src/core/logger.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { turn } from '@corvask/base/turns.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import type { SessionRecord } from '../session-record.ts';
import type { ScrollbackStore } from '../terminal/scrollback-store.ts';
import type { WebSessionMessage } from '../web-session/web-message.ts';

/** As much as a page shows at first, and a little more. */
const KEPT = 200;

type Whose = Pick<SessionRecord, 'wsId' | 'id'>;

const nameOf = ({ id }: Whose): string => `${id}-said`;
const fileOf = (whose: Whose): string => `${whose.wsId}/${nameOf(whose)}.bin`;

export type LastSaid = ReturnType<typeof createLastSaid>;

/** How the chats end, to be read while no agent runs: only the agents themselves have them whole. A line is a message. */
export function createLastSaid({ scrollbackStore, log }: { scrollbackStore: ScrollbackStore; log: Pick<StructuredLogger, 'warn'> }) {
  async function read(whose: Whose): Promise<WebSessionMessage[] | undefined> {
    const bytes = await scrollbackStore.read(fileOf(whose));
    // The beginning may have been cut off.
    return bytes
      ?.toString()
      .split('\n')
      .flatMap((line) => (jsonValue(line) as WebSessionMessage | undefined) ?? []);
  }

  const write = async (whose: Whose, messages: readonly WebSessionMessage[]): Promise<void> => {
    const lines: string[] = [];
    for (const message of messages.slice(-KEPT)) {
      lines.push(JSON.stringify(message));
      await turn();
    }
    await scrollbackStore.dump(whose.wsId, nameOf(whose), Buffer.from(lines.join('\n')));
  };

  return {
    read,

    /** Never fails: the conversation itself goes on all the same. */
    async keep(whose: Whose, messages: readonly WebSessionMessage[]): Promise<void> {
      if (messages.length === 0) return; // it may not have been opened yet
      await inQueue(fileOf(whose), () => write(whose, messages)).catch((err: unknown) => {
        log.warn('web_session.said_not_kept', { wsId: whose.wsId, recordId: whose.id, err });
      });
    },

    /** What was said elsewhere, in a conversation that is known here. */
    add: (whose: Whose, messages: readonly WebSessionMessage[]): Promise<void> =>
      inQueue(fileOf(whose), async () => {
        const before = await read(whose);
        if (before !== undefined) await write(whose, [...before, ...messages]);
      }),

    remove: (whose: Whose): Promise<void> => scrollbackStore.remove(fileOf(whose)),
  };
}
