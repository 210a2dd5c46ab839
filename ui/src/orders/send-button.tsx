import { useTradingMode, type Account } from '../trading-queries.ts';
import { accountClause, accountState } from '../waiting-lines.ts';

/** Why nothing can be sent from here. */
export function useWhyReadOnly(account: Account): string | undefined {
  const { data: policy } = useTradingMode();
  if (policy?.mode === 'readonly') return 'Trading is set to “Only look”, so nothing can be sent.';
  const { words, isRefused } = accountState(account);
  if (isRefused) return `This account is ${words}. Nothing can be sent until that is mended in its settings.`;
  return account.health.tier === 'trading' ? undefined : 'This account is set to “Only look”, so nothing can be sent.';
}

/**
 * Beside an order: why nothing can be sent, or that the account is silent. The owner may try an own order all the same: a broker may
 * take it although the account cannot be read.
 */
export function useOrderNote(account: Account, isOwn = false): { maySend: boolean; note: string | undefined } {
  const readOnly = useWhyReadOnly(account);
  const maySend = readOnly === undefined && (isOwn || account.health.status !== 'offline');
  const silence = accountState(account).dot === 'wrong' ? `${account.label} ${accountClause(account)}` : undefined;
  return { maySend, note: readOnly ?? (silence && `${silence}${maySend ? '' : ', so nothing can be sent now'}.`) };
}
