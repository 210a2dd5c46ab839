// What chat and agents read of weighed operations besides their words. The page lays the same out by itself.
import type { WalletStatus } from './ledger.ts';
import { plainFormats, type NumberFormats } from './number-formats.ts';
import { shortOperationName } from './order-words.ts';
import type { Weighed } from './weigh.ts';

/** What could not be read, and what that may lead to. */
export function failedReadingWords({ operations, failedReadings }: Weighed): string | undefined {
  if (failedReadings.length === 0) return undefined;
  const mayBeRefused = operations.some(({ verdict }) => verdict.says === 'unknown');
  return `Could not be read: ${failedReadings.join(', ')}.${mayBeRefused ? ' This account’s limit may refuse it for that.' : ''}`;
}

const LONG_AGO_MS = 4 * 60 * 60_000;

/** When a commit was prepared, where its reason may be out of date. */
export const preparedLongAgo = ({ pendingSince = '' }: Pick<WalletStatus, 'pendingSince'>): Date | undefined =>
  Date.now() - Date.parse(pendingSince) > LONG_AGO_MS ? new Date(pendingSince) : undefined;

/** All warnings, a line each. With several operations each says which one it is about. */
export const warningLines = ({ operations }: Weighed): string[] => [
  ...new Set(
    operations.flatMap(({ words, warnings }) =>
      warnings.map((text) => (operations.length === 1 ? text : `${shortOperationName(words)}: ${text}`)),
    ),
  ),
];

/** The money of a commit, a line each. The page shows the same. */
export function moneyWords({ total, cash, share }: Weighed, { money, share: part }: NumberFormats = plainFormats): string[] {
  const lines = [
    total && `${total.bound === 'about' ? 'About' : 'Up to'} ${money(total.amount.toFixed())} ${total.currency}`.trim(),
    cash && `Cash after it ${money(cash.after.toFixed())} ${cash.currency}, now ${money(cash.now.toFixed())}`,
    share &&
      `Share of this account ${share.before.gt(0.0005) ? `${part(share.before.toNumber())} → ` : ''}${part(share.after.toNumber())}${share.limit ? `, your limit ${part(share.limit.toNumber())}` : ''}`,
  ];
  return lines.filter((line) => line !== undefined);
}
