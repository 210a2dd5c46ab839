import type { ContractDetails } from '@corvask/ibkr/contract.ts';
import type { UTASummary } from '@corvask/uta-protocol/account-summary.ts';
import type { AggregatedEquity } from '@corvask/uta-protocol/aggregated-equity.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import type { OrderHistoryEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { awaitsDecision, type GitCommit, type WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import { parseNerithId } from '@corvask/uta-protocol/nerith-id.ts';
import type { BUILTIN_BROKER_PRESETS } from '@corvask/uta-protocol/presets.ts';
import { useQuery } from '@tanstack/preact-query';
import type { SimulatorState } from '../../services/uta/src/domain/trading/brokers/mock/mock-venue.ts';
import type { UTAConfig } from '../../src/core/accounts.ts';
import type { TradingModePolicy } from '../../src/services/trading-mode.ts';
import { ask, every, get, LATER, queryClient, SOON, StartingError, tradingHasStopped } from './api.ts';
import { joinedReader } from './joined-reader.ts';
import type { ListPart } from './long-list.tsx';
import { askToConfirm } from './dialog.tsx';
import { moment, pageLocale, quotedText } from './format.ts';
import type { FormSchema } from './schema-fields.tsx';
import { useGet } from './use-get.ts';
import { accountState } from './waiting-lines.ts';

export type Preset = Omit<(typeof BUILTIN_BROKER_PRESETS)[number], 'schema'> & { schema: FormSchema };

export type Account = JsonForm<UTASummary>;

/** The address of an account's own routes. */
export const accountPath = (id: string): string => `/trading/uta/${encodeURIComponent(id)}`;

const presetsQuery = {
  queryKey: ['presets'],
  queryFn: async () => (await get<{ presets: Preset[] }>('/trading/config/broker-presets')).presets,
  staleTime: Infinity,
  refetchInterval: false,
} as const;
export const usePresets = () => useQuery(presetsQuery);

const storedQuery = {
  queryKey: ['trading', 'stored'],
  queryFn: () => get<{ utas: UTAConfig[]; setAside: string[] }>('/trading/config'),
};
/** The accounts as the owner entered them, keys masked. */
export const useStoredAccounts = () => useQuery({ ...storedQuery, select: ({ utas }) => utas });
/** Account files that were set aside because their key is lost. */
export const useClosedAccounts = () => useQuery({ ...storedQuery, select: ({ setAside }) => setAside });

/** How much of trading is switched on, and whether the environment fixes it. */
export const useTradingMode = () => useGet<Pick<TradingModePolicy, 'mode' | 'envLocked'>>(['trading', 'mode'], '/trading/status');

/** Whether the owner uses accounts that are not connected because he has switched trading off. */
export function useIsTradingOff(): boolean {
  const { data: policy } = useTradingMode();
  const { data: stored = [] } = useStoredAccounts();
  return policy?.mode === 'lite' && stored.some(({ enabled }) => enabled);
}

/** A setting of an account as the owner entered it, or the default of its broker's preset. */
function settingOf(name: string, stored: UTAConfig | undefined, presets: Preset[]): unknown {
  const preset = presets.find(({ id }) => id === stored?.presetId);
  return stored?.presetConfig[name] ?? preset?.schema.properties?.[name]?.default;
}

interface RunningAccounts {
  /** Real money first: all that the page tells of accounts and their orders follows this. */
  utas: Account[];
  /** Why accounts are not in service although the owner uses them, by their ids. */
  startFailures: Record<string, string>;
}

const accountsKey = ['trading', 'accounts'];
const equityKey = ['trading', 'equity'];

const hasTrouble = (account: Account): boolean => accountState(account).dot === 'wrong';

async function readAccounts(): Promise<RunningAccounts> {
  // Without an account there is no trading service to ask.
  const { reason } = await get<{ reason?: string }>('/trading/status');
  if (reason === 'lite_mode') return { utas: [], startFailures: {} };
  if (reason === 'unreachable') throw new StartingError();
  if (reason === 'stopped') throw tradingHasStopped();
  const before = queryClient.getQueryData<RunningAccounts>(accountsKey)?.utas.filter(hasTrouble) ?? [];
  const running = await get<RunningAccounts>('/trading/uta');
  // Its worth is missing in the sum, which is asked for less often.
  if (before.some(({ id }) => running.utas.some((account) => account.id === id && !hasTrouble(account)))) {
    void queryClient.invalidateQueries({ queryKey: equityKey });
  }
  return { ...running, utas: running.utas.toSorted((a, b) => Number(b.isReal) - Number(a.isReal)) };
}

export const accountsQuery = { queryKey: accountsKey, queryFn: readAccounts, refetchInterval: every(SOON) };

export const useAccounts = () => useQuery({ ...accountsQuery, select: ({ utas }) => utas });

/** The accounts that the owner uses and that could not be started, with the reason. */
export function useStartFailures(): { id: string; label: string; reason: string }[] {
  const { data: failures = {} } = useQuery({ ...accountsQuery, select: ({ startFailures }) => startFailures });
  const { data: stored = [] } = useStoredAccounts();
  return stored.flatMap(({ id, label = id, enabled }) => (enabled && failures[id] ? [{ id, label, reason: failures[id] }] : []));
}

export interface WaitingWallet {
  account: Account;
  wallet: JsonForm<WalletStatus>;
}

const isPending = ({ wallet }: WaitingWallet) => awaitsDecision(wallet);

type DetailsByInstrument = Record<string, ContractDetails | null>;

const detailsReaders = new Map<string, (nerithId: string) => Promise<ContractDetails | null | undefined>>();
const detailsReaderOf = (accountId: string) =>
  joinedReader(
    async (nerithIds) =>
      (await ask<{ details: DetailsByInstrument }>(`${accountPath(accountId)}/contracts/details-of-all`, { nerithIds })).details,
  );

async function readInstrumentDetails(nerithId = ''): Promise<ContractDetails | null> {
  const accountId = parseNerithId(nerithId)?.utaId ?? '';
  const read = detailsReaders.get(accountId) ?? detailsReaderOf(accountId);
  detailsReaders.set(accountId, read);
  const details = await read(nerithId);
  if (details === undefined) throw new Error('The broker tells nothing of this instrument now.');
  return details;
}

/** What a broker tells of an instrument. It stays so for as long as a page is open. */
export const instrumentDetailsQuery = (nerithId: string | undefined) => ({
  queryKey: ['details', nerithId],
  queryFn: () => readInstrumentDetails(nerithId),
  enabled: nerithId !== undefined,
  staleTime: Infinity,
  gcTime: Infinity,
  refetchInterval: ({ state: { data } }: { state: { data: unknown } }) => (data === undefined ? LATER : false),
});
/** How long the cards of orders wait for the names of what is traded: a broker may take its time to tell them. */
const maxInstrumentDetailsWaitMs = 1000;

/** The wallets of all accounts, with the commits that wait, or did when trading stopped. */
const readWallets = async (): Promise<WaitingWallet[]> => {
  const { utas: accounts } = await queryClient.fetchQuery({ ...accountsQuery, staleTime: SOON }); // mostly from the cache
  if (accounts.length === 0) return []; // trading may be off
  const { wallets } = await get<{ wallets: Record<string, JsonForm<WalletStatus>> }>(`/trading/wallets?locale=${pageLocale()}`);
  const answered = accounts.flatMap((account) => {
    const wallet = wallets[account.id];
    return wallet === undefined ? [] : [{ account, wallet }];
  });
  // Loads these commits as well, so that their cards appear together with the others, and in the place of those that waited until now.
  const undecided = new Set(undecidedCommits(answered).map(({ hash }) => hash));
  const decided = undecidedCommits(queryClient.getQueryData(walletsQuery.queryKey) ?? []).filter(({ hash }) => !undecided.has(hash));
  const commits = [...stoppedCommits(answered), ...decided];
  await Promise.all(commits.map(({ accountId, hash }) => queryClient.prefetchQuery(commitQuery(accountId, hash))));
  // The name of what is traded has its place on the card, and would move what the owner is about to press.
  const contracts = answered.flatMap(({ wallet }) =>
    wallet.staged.flatMap((operation) => ('contract' in operation ? [operation.contract] : [])),
  );
  const details = contracts.map(({ nerithId }) => queryClient.prefetchQuery(instrumentDetailsQuery(nerithId)));
  await Promise.race([Promise.all(details), new Promise((resolve) => setTimeout(resolve, maxInstrumentDetailsWaitMs))]);
  return answered;
};

export const readPending = async (): Promise<WaitingWallet[]> => (await readWallets()).filter(isPending);

export const commitQuery = (accountId: string, hash: string) => ({
  queryKey: ['trading', 'commit', accountId, hash],
  queryFn: () => get<JsonForm<GitCommit>>(`${accountPath(accountId)}/wallet/show/${encodeURIComponent(hash)}`),
});

const walletsQuery = { queryKey: ['trading', 'wallets'], refetchInterval: every(SOON), queryFn: readWallets };

/** The ledgers of all accounts that answer: what waits there, and what is on its way to a broker. */
export const useWallets = () => useQuery(walletsQuery);

export const usePendingCommits = () => useQuery({ ...walletsQuery, select: (wallets) => wallets.filter(isPending) });

/** Commits that wait for the owner or for the broker. */
const undecidedCommits = (wallets: readonly WaitingWallet[]): { accountId: string; hash: string }[] =>
  wallets.flatMap(({ account, wallet: { pendingHash, sending } }) =>
    [pendingHash, sending?.hash].flatMap((hash) => (hash ? [{ accountId: account.id, hash }] : [])),
  );

/**
 * Commits that still waited, or were being sent, when trading stopped, as long as nothing was decided there since. Of one that was being sent
 * it may not be known whether it was.
 */
const stoppedCommits = (wallets: readonly WaitingWallet[]): { accountId: string; hash: string; wasDropped: boolean }[] =>
  wallets.flatMap(({ account, wallet: { cutOff, dropped } }) =>
    [cutOff, dropped].flatMap((commit) => (commit ? [{ accountId: account.id, hash: commit.hash, wasDropped: commit === dropped }] : [])),
  );
export const useStoppedCommits = () => stoppedCommits(useWallets().data ?? []);

/** The address of the market that a paper account trades at. */
export const venuePath = (id: string): string => `/simulator/uta/${encodeURIComponent(id)}`;
export const venueQuery = (id: string) => ({
  queryKey: ['trading', 'simulator', id],
  queryFn: () => get<SimulatorState>(`${venuePath(id)}/state`),
});

/** The paper accounts in which something has happened: it lives in the trading service's memory alone. */
async function readPaperAccountsWithActivity(accountId?: string): Promise<Account[]> {
  const [{ utas: accounts }, { utas: stored }, presets] = await Promise.all([
    queryClient.fetchQuery({ ...accountsQuery, staleTime: SOON }),
    queryClient.fetchQuery({ ...storedQuery, staleTime: SOON }),
    queryClient.fetchQuery(presetsQuery),
  ]);
  const paper = accounts.filter(({ id, simulated }) => simulated && (accountId === undefined || id === accountId));
  const isUsed = await Promise.all(
    paper.map(async ({ id }) => {
      const { cash, positions, pendingOrders } = await venueQuery(id).queryFn();
      const own = stored.find((account) => account.id === id);
      return positions.length + pendingOrders.length > 0 || Number(cash) !== Number(settingOf('cash', own, presets));
    }),
  );
  return paper.filter((_, index) => isUsed[index]);
}

/**
 * A change to an account, or to what all of them share, connects it anew: commits that wait are dropped, and a paper account begins
 * from its first day. Says whether to go on, and asks only when something would be lost.
 */
export async function confirmReconnect(accountId?: string): Promise<boolean> {
  const [pending, paper] = await Promise.all([readPending().catch(() => []), readPaperAccountsWithActivity(accountId).catch(() => [])]);
  const waiting = pending.filter(({ account }) => accountId === undefined || account.id === accountId);
  if (waiting.length === 0 && paper.length === 0) return true;
  const names = waiting.map(({ account, wallet }) => `${quotedText(wallet.pendingMessage ?? '')} for ${account.label}`).join(', ');
  const text = [
    names && `If you go on, this is not sent: ${names}.`,
    paper.length > 0 &&
      `${paper.map(({ label }) => label).join(', ')} would lose its positions, orders and gains, and begin anew with the starting cash.`,
  ];
  return askToConfirm({
    title: waiting.length > 0 ? 'An order still waits for you' : 'This empties your paper account',
    text: text.filter(Boolean).join(' '),
    yes: waiting.length > 0 ? 'Go on without it' : 'Empty it and go on',
  });
}

/** "the order that waits", or nothing where none does. As far as the ledger knows: the broker may be out of reach. */
async function waitingOrdersWords(accountId: string): Promise<string | undefined> {
  const path = `${accountPath(accountId)}/order-history?limit=1000`;
  const history = await get<{ orders: OrderHistoryEntry[] }>(path).catch(() => undefined);
  if (history === undefined) return 'orders that wait';
  const count = history.orders.filter(({ status }) => status === 'submitted').length;
  return count === 0 ? undefined : count === 1 ? 'the order that waits' : `the ${count} orders that wait`;
}

/** To be asked when the login of an account has changed: it may lead to another one, and nothing here tells a new key from that. */
export async function confirmSameAccount(accountId: string): Promise<boolean> {
  const path = accountPath(accountId);
  const [wallet, past, orders] = await Promise.all([
    get<JsonForm<WalletStatus>>(`${path}/wallet/status`).catch(() => undefined),
    get<{ snapshots: unknown[] }>(`${path}/snapshots?limit=1`).catch(() => undefined),
    waitingOrdersWords(accountId),
  ]);
  if (wallet?.commitCount === 0 && past?.snapshots.length === 0) return true;
  return askToConfirm({
    title: 'Is it still the same account at the broker?',
    text: `If this login is for another one, cancel, and add that as a new account. Here ${orders ? `${orders} now would no longer be followed, and ` : ''}the histories of both would be mixed.`,
    yes: 'It is the same account',
  });
}

/** To be asked when another client id is entered: the gateway lets only the one that has placed an order change or cancel it. */
export async function confirmClientId(accountId: string): Promise<boolean> {
  const orders = await waitingOrdersWords(accountId);
  if (orders === undefined) return true;
  return askToConfirm({
    title: 'Orders may get out of your hands here',
    text: `An order can be changed or cancelled here only under the client id that has placed it. Under another one, ${orders} would stay also when you press “Sell all”, and a stop could then sell what you no longer hold. Cancel first, and place again what you need afterwards.`,
    yes: 'Change it all the same',
  });
}

export type JsonPosition = JsonForm<Position>;

export const positionsQuery = (accountId: string) => ({
  queryKey: ['trading', 'positions', accountId],
  queryFn: () => get<{ positions: JsonPosition[] }>(`${accountPath(accountId)}/positions`),
});
export const usePositions = (accountId: string) => useQuery(positionsQuery(accountId));

/** What was bought and sold, the newest first; of older ones than `before`, which is a time. */
export async function readTrades(accountId: string, limit: number, before?: string): Promise<ListPart<TradeHistoryEntry>> {
  const path = `${accountPath(accountId)}/trade-history?limit=${limit + 1}${before === undefined ? '' : `&before=${before}`}`;
  const { trades } = await get<{ trades: TradeHistoryEntry[] }>(path);
  const oldest = trades.at(-1);
  if (trades.length <= limit || oldest === undefined) return { items: trades };
  // What happened in one moment stays together.
  const items = trades.filter(({ timestamp }) => timestamp !== oldest.timestamp);
  return items.length === 0 ? readTrades(accountId, 10 * limit, before) : { items, before: items.at(-1)?.timestamp };
}

/** When it was filled: the ledger may have learned of it hours later, such as after a night without this computer. */
export const tradeTime = ({ timestamp, filledAt = timestamp }: TradeHistoryEntry): number => Date.parse(filledAt);
/** Of what has filled while the computer was off, a broker may have forgotten the time with the price. */
export const tradeTimeWords = (trade: TradeHistoryEntry): string =>
  `${trade.source === 'reconcile' || trade.price || trade.filledAt ? '' : 'known since '}${moment(tradeTime(trade))}${trade.isLatest ? ' at the latest' : ''}`;

/** Of a position that was turned round elsewhere, what has gone and what has come differ in nothing but their direction. */
export const tradeKey = ({ timestamp, commitHash, orderId, side, contract, quantity, isShort }: TradeHistoryEntry): string =>
  [timestamp, commitHash, orderId, side, contract.nerithId, quantity, isShort].join(' ');

export const countTrades = async (accountId: string, since: number): Promise<number> =>
  (await get<{ count: number }>(`${accountPath(accountId)}/trade-history/count?since=${new Date(since).toISOString()}`)).count;

async function readEquity(): Promise<JsonForm<AggregatedEquity>> {
  const equity = await get<JsonForm<AggregatedEquity>>('/trading/equity');
  // Why an account is missing in the sum shall appear in the same moment.
  if (equity.accounts.some(({ health }) => health !== 'healthy')) await queryClient.refetchQueries({ queryKey: accountsKey });
  return equity;
}

export const equityQuery = { queryKey: equityKey, queryFn: readEquity };
