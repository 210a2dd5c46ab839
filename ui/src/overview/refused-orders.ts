import { droppedPrefix, type RefusedOutcome } from '@corvask/uta-protocol/ledger.ts';
import { plain } from '@corvask/base/plain-words.ts';
import { capitalize } from '@corvask/uta-protocol/one-line.ts';
import type { IconName } from '../icon.tsx';
import type { WaitingWallet } from '../trading-queries.ts';

export interface RefusedOrders {
  account: WaitingWallet['account'];
  hash: string;
  at: number;
  /** Whether it still needs the owner: the broker may have carried it out all the same, or a position has lost its stop. */
  isOpen: boolean;
  icon: IconName;
  title: string;
  reason: string;
}

/** The gravest first: a commit is told by it. */
const titles: Record<RefusedOutcome, string> = {
  unknown: 'Nobody knows yet whether it was sent',
  stopEnded: 'A stop has ended',
  refused: 'Not carried out',
};
const outcomesByGravity = Object.keys(titles) as RefusedOutcome[];

/**
 * What was to go out and was not taken, or never answered, and the stops that positions have lost. What trading itself has cut off
 * has a card of its own.
 */
export const refusedOrders = (wallets: readonly WaitingWallet[]): RefusedOrders[] =>
  wallets.flatMap(({ account, wallet: { refused = [], refusedBefore, cutOff } }) => {
    const named = refused
      .filter(({ hash, message }) => hash !== cutOff?.hash && !message.startsWith(droppedPrefix))
      .map(({ hash, timestamp, operations, outcomes = [] }): RefusedOrders => {
        const outcome = outcomesByGravity.find((one) => outcomes.includes(one));
        const [order = '', reason = ''] = operations[outcome ? outcomes.indexOf(outcome) : 0]?.split(' → ') ?? [];
        const others = operations.length > 1 ? `, and ${operations.length - 1} more` : '';
        return {
          account,
          hash,
          at: Date.parse(timestamp),
          isOpen: outcome === 'unknown' || outcome === 'stopEnded',
          icon: outcome === 'unknown' ? 'unknown' : 'refused',
          title: `${outcome ? titles[outcome] : 'Refused, or not answered'}: ${order.replaceAll(/ \(.*?\)|, valid .*/g, '')}${others}`,
          reason: outcome === 'stopEnded' ? 'What it guarded is held without it' : capitalize(plain(reason.replace(/^refused: /, ''))),
        };
      });
    const oldest = refused.at(-1);
    if (!refusedBefore || oldest === undefined) return named;
    const title = 'More was refused, or not answered';
    const at = Date.parse(oldest.timestamp);
    return [
      ...named,
      { account, hash: 'before', at, isOpen: false, icon: 'refused', title, reason: 'The account’s history has all of it' },
    ];
  });
