import type { UTASummary } from '@corvask/uta-protocol/account-summary.ts';
import type { AggregatedEquity } from '@corvask/uta-protocol/aggregated-equity.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import { useQuery } from '@tanstack/preact-query';
import { every, get, queries, SOON } from './api.ts';

type Summary = JsonForm<UTASummary>;

export interface Account extends Summary {
  /** Whose money an order would move. */
  money: string;
  isReal: boolean;
}

interface StoredAccount {
  id: string;
  presetConfig?: { mode?: string };
}

async function readAccounts(): Promise<Account[]> {
  // Without an account there is no trading service to ask.
  if ((await get<{ reason?: string }>('/trading/status')).reason === 'lite_mode') return [];
  const [{ utas }, stored] = await Promise.all([
    get<{ utas: Summary[] }>('/trading/uta'),
    get<{ utas: StoredAccount[] }>('/trading/config'),
  ]);
  return utas.map((account) => {
    const mode = stored.utas.find(({ id }) => id === account.id)?.presetConfig?.mode ?? 'live';
    const money = account.simulated ? 'Paper money' : mode === 'live' ? 'Real money' : `Practice money (${mode})`;
    return { ...account, money, isReal: money === 'Real money' };
  });
}

const accountsQuery = { queryKey: ['trading', 'accounts'], queryFn: readAccounts };

export const useAccounts = () => useQuery({ ...accountsQuery, refetchInterval: every(SOON) });

/** The accounts with a commit that waits for the owner. */
export const usePendingCommits = () =>
  useQuery({
    queryKey: ['trading', 'pending'],
    refetchInterval: every(SOON),
    async queryFn() {
      const accounts = await queries.fetchQuery({ ...accountsQuery, staleTime: SOON }); // what the page has just asked for
      const wallets = accounts.map(async (account) => ({
        account,
        wallet: await get<JsonForm<WalletStatus>>(`/trading/uta/${encodeURIComponent(account.id)}/wallet/status`),
      }));
      return (await Promise.all(wallets)).filter(({ wallet }) => wallet.pendingHash !== null);
    },
  });

export const useEquity = (isOpen: boolean) =>
  useQuery({ queryKey: ['trading', 'equity'], queryFn: () => get<JsonForm<AggregatedEquity>>('/trading/equity'), enabled: isOpen });
