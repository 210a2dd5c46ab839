import { droppedPrefix, type RefusedOutcome } from '@corvask/uta-protocol/ledger.ts';
import { plain } from '@corvask/base/plain-words.ts';
import type { WaitingWallet } from '../trading-queries.ts';

export interface RefusedOrders {
  account: WaitingWallet['account'];
  hash: string;
  at: number;
  /** Whether the broker may have carried them out all the same. */
  isOpen: boolean;
  title: string;
  reason: string;
}

const titles: Record<RefusedOutcome, string> = {
  refused: 'Not carried out',
  unknown: 'Nobody knows yet whether it was sent',
  stopEnded: 'The broker has ended a stop',
};

/**
 * What was to go out and was not taken, or never answered, and the stops that a broker has ended by itself. What trading itself has cut off
 * has a card of its own.
 */
export const refusedOrders = (wallets: readonly WaitingWallet[]): RefusedOrders[] =>
  wallets.flatMap(({ account, wallet: { refused = [], cutOff } }) =>
    refused
      .filter(({ hash, message }) => hash !== cutOff?.hash && !message.startsWith(droppedPrefix))
      .map(({ hash, timestamp, operations, outcomes = [] }) => {
        const isOpen = outcomes.includes('unknown');
        const index = isOpen ? outcomes.indexOf('unknown') : 0;
        const outcome = outcomes[index];
        const [order = '', reason = ''] = operations[index]?.split(' → ') ?? [];
        const others = operations.length > 1 ? `, and ${operations.length - 1} more` : '';
        return {
          account,
          hash,
          at: Date.parse(timestamp),
          isOpen,
          title: `${outcome ? titles[outcome] : 'Refused, or not answered'}: ${order.replaceAll(/ \(.*?\)|, valid .*/g, '')}${others}`,
          reason:
            outcome === 'stopEnded'
              ? 'What it guarded is held without it'
              : plain(reason.replace(/^refused: /, '')).replace(/^./, (first) => first.toUpperCase()),
        };
      }),
  );
