import { droppedPrefix } from '@corvask/uta-protocol/ledger.ts';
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

/** What was to go out and was not taken, or never answered, and the stops that a broker has ended by itself. What trading itself has cut off has a card of its own. */
export const refusedOrders = (wallets: readonly WaitingWallet[]): RefusedOrders[] =>
  wallets.flatMap(({ account, wallet: { refused = [], cutOff } }) =>
    refused
      .filter(({ hash, message }) => hash !== cutOff?.hash && !message.startsWith(droppedPrefix))
      .map(({ hash, timestamp, operations }) => {
        const isOpen = operations.some((operation) => operation.includes(' → outcome unknown'));
        const [order = '', outcome = ''] = (operations.find((one) => !isOpen || one.includes(' → outcome unknown')) ?? '').split(' → ');
        const others = operations.length > 1 ? `, and ${operations.length - 1} more` : '';
        return {
          account,
          hash,
          at: Date.parse(timestamp),
          isOpen,
          title: `${isOpen ? 'Nobody knows yet whether it was sent' : outcome === 'cancelled' ? 'The broker has ended a stop' : 'Not carried out'}: ${order.replaceAll(/ \(.*?\)|, valid .*/g, '')}${others}`,
          reason:
            outcome === 'cancelled'
              ? 'What it guarded is held without it'
              : plain(outcome.replace(/^refused: /, '')).replace(/^./, (first) => first.toUpperCase()),
        };
      }),
  );
