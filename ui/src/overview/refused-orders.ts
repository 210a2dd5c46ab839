import { refusalReports, type RefusalReport } from '@corvask/uta-protocol/refusal-words.ts';
import { moment } from '../format.ts';
import { refusalReason } from '../orders/refusal-reason.ts';
import type { WaitingWallet } from '../trading-queries.ts';
import { accountHref, type Trouble, type WaitingLine } from '../waiting-lines.ts';

interface RefusedOrders extends WaitingLine, Pick<RefusalReport, 'hash'> {
  account: WaitingWallet['account'];
  at: number;
  /** It is wrong until it is dealt with. All else has happened, and is news for a day. */
  lasts: boolean;
}

const dayMs = 24 * 60 * 60_000;

const isLasting = ({ outcome = 'refused', isNews, timestamp }: RefusalReport, now: number): boolean => {
  if (outcome === 'unknown') return !isNews;
  // The owner may want it so, as with a stop that he has cancelled in his broker's app: after a day only the unread report tells of it.
  if (isNews && /^stop(?:Ended|Reduced)$/.test(outcome)) return Date.parse(timestamp) > now - dayMs;
  return /^(?:stop|cover|turnedOver|soldByOption|positionEnding)/.test(outcome);
};

/**
 * What was to go out and was not taken, or never answered, and what the broker has ended by itself. What trading itself has cut off has a card
 * of its own, and orders for more than is there for them have a line by `oversizedExitTroubles`.
 */
export const refusedOrders = (wallets: readonly WaitingWallet[], now: number): RefusedOrders[] =>
  wallets.flatMap(({ account, wallet }) => {
    const lineOf = (timestamp: string, reason: string, isHeardLater = false) => {
      const at = Date.parse(timestamp);
      const time = `${isHeardLater ? 'known since ' : ''}${moment(at)}`;
      return { account, at, about: [reason, account.label, time].join(' · '), href: accountHref(account.id) };
    };
    const reports = refusalReports(wallet, refusalReason).filter(({ outcome }) => outcome !== 'stopTooLarge');
    const named = reports.map((report): RefusedOrders => {
      const { hash, timestamp, outcome, title, reason } = report;
      // An option that has expired or was assigned is nothing that was refused.
      const icon = outcome === 'unknown' ? 'unknown' : outcome === 'positionChanged' ? 'trading' : 'refused';
      // While the computer sleeps, the broker goes on.
      const isHeardLater = outcome !== undefined && outcome !== 'refused' && outcome !== 'unknown';
      return { ...lineOf(timestamp, reason, isHeardLater), hash, lasts: isLasting(report, now), icon, title };
    });
    const oldest = reports.findLast((one) => !isLasting(one, now)) ?? reports.at(-1); // what lasts may have begun long before
    if (!wallet.refusedBefore || oldest === undefined) return named;
    const title = 'More was refused, or not answered';
    const line = lineOf(oldest.timestamp, 'The account’s history has all of it');
    return [...named, { ...line, hash: 'before', lasts: false, icon: 'refused', title }];
  });

/**
 * Positions without a stop that works, that nobody wanted, or that are about to be liquidated, written options without cover, and orders of which nobody
 * knows whether they went out. Also those that trading itself has cut off: most pages have no card of them.
 */
export const lastingTroubles = (wallets: readonly WaitingWallet[], now: number): Trouble[] =>
  refusedOrders(wallets.map(withoutCutOff), now)
    .filter(({ lasts }) => lasts)
    .map(({ account, hash, icon, title, about, href }) => ({
      subject: `order ${account.id} ${hash} ${title}`,
      state: 'wrong',
      icon,
      title,
      short: icon === 'unknown' ? 'an order may have been sent' : title.replace(/:.*/s, '').replace(/^./, (letter) => letter.toLowerCase()),
      about,
      href,
    }));

function withoutCutOff({ account, wallet }: WaitingWallet): WaitingWallet {
  const { cutOff: _, ...told } = wallet;
  return { account, wallet: told };
}
