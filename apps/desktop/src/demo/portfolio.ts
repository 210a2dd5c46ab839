// The demonstration's accounts, as the trading service would tell of them. Everything in them is made up.
import { Contract } from '@corvask/ibkr/contract.ts';
import type { AccountInfo, Position, Quote } from '@corvask/uta-protocol/broker.ts';
import type { UTASummary } from '@corvask/uta-protocol/account-summary.ts';
import type { AggregatedEquity } from '@corvask/uta-protocol/aggregated-equity.ts';
import type { CommitLogEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import type { UTAConfig } from '#src/core/accounts.ts';
import type { SimulatorState } from '#uta/domain/trading/brokers/mock/mock-venue.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const now = Date.now();

/** Symbol, quantity, price paid, price now, and how many days ago it was bought. */
type Holding = readonly [symbol: string, quantity: number, paid: number, price: number, age: number];

interface Book {
  id: string;
  label: string;
  isPaper: boolean;
  cash: number;
  holdings: readonly Holding[];
  /** How much it moved in the last days. */
  swing: number;
  /** What an agent has prepared. */
  proposedOrder: { symbol: string; action: 'BUY' | 'SELL'; quantity: string; limit?: string; price: number; why: string };
}

const BOOKS: Book[] = [
  {
    id: 'long-term',
    label: 'Long term',
    isPaper: false,
    cash: 22_240,
    holdings: [
      ['NWTB', 180, 92.4, 108.15, 61],
      ['HMGR', 260, 47.1, 45.85, 48],
      ['CWSY', 120, 151.2, 163.9, 33],
      ['GLBX', 90, 121.1, 121.3, 0.3],
    ],
    swing: 900,
    proposedOrder: {
      symbol: 'AMBE',
      action: 'BUY',
      quantity: '60',
      limit: '84.50',
      price: 84.12,
      why: 'Amberfield: a first third, as the report on power for AI proposes',
    },
  },
  {
    id: 'practice',
    label: 'Practice',
    isPaper: true,
    cash: 68_145,
    holdings: [
      ['TRFO', 300, 61.2, 64.05, 0.9],
      ['LNSB', 150, 88, 84.2, 24],
    ],
    swing: 400,
    proposedOrder: {
      symbol: 'LNSB',
      action: 'SELL',
      quantity: '150',
      price: 84.2,
      why: 'Lensbury: the reason to hold it is gone, see the report',
    },
  },
];

const amountText = (amount: number) => amount.toFixed(2);
const sum = (amounts: number[]) => amounts.reduce((total, amount) => total + amount, 0);
const contractOf = (id: string, symbol: string): JsonForm<Contract> =>
  Object.assign(new Contract(), { nerithId: `${id}|${symbol}`, symbol, localSymbol: symbol, secType: 'STK', currency: 'USD' });
const worthOf = ({ cash, holdings }: Book) => cash + sum(holdings.map(([, quantity, , price]) => quantity * price));
const gainOf = ({ holdings }: Book) => sum(holdings.map(([, quantity, paid, price]) => quantity * (price - paid)));

const GUARDS = [{ type: 'max-position-size', options: { maxPercentOfEquity: 25 } }];

export const ACCOUNTS: JsonForm<UTASummary>[] = BOOKS.map(({ id, label, isPaper }) => ({
  id,
  label,
  asVendor: false,
  ...(isPaper && { simulated: true }),
  isReal: !isPaper,
  guards: GUARDS,
  capabilities: { supportedSecTypes: ['STK'], supportedOrderTypes: ['MKT', 'LMT', 'STP'] },
  health: {
    status: 'healthy',
    reach: 'readable',
    tier: 'trading',
    consecutiveFailures: 0,
    recovering: false,
    connecting: false,
    disabled: false,
  },
}));

export const STORED_ACCOUNTS: UTAConfig[] = BOOKS.map(({ id, label, isPaper }) => ({
  id,
  label,
  presetId: isPaper ? 'mock-simulator' : 'alpaca',
  enabled: true,
  guards: GUARDS,
  presetConfig: isPaper ? {} : { mode: 'live' },
  keyless: false,
  readOnly: false,
  asVendor: false,
  editable: true,
}));

const total = (of: (book: Book) => number) => amountText(sum(BOOKS.map(of)));
export const EQUITY: AggregatedEquity = {
  totalEquity: total(worthOf),
  totalCash: total(({ cash }) => cash),
  totalUnrealizedPnL: total(gainOf),
  totalRealizedPnL: '0',
  accounts: BOOKS.map((book) => ({
    id: book.id,
    label: book.label,
    baseCurrency: 'USD',
    equity: amountText(worthOf(book)),
    cash: amountText(book.cash),
    unrealizedPnL: amountText(gainOf(book)),
    health: 'healthy',
  })),
};

const POINTS = 200;
/** A small share of chance, the same each time. */
const noise = (index: number) => (Math.sin(index * 12.9898) * 43_758.5453) % 1;
/** Every quarter of an hour, up to what the accounts are worth now, with the ups and downs of a market. */
export const EQUITY_CURVE = Array.from({ length: POINTS }, (_, index) => {
  const left = POINTS - index;
  const accounts = Object.fromEntries(
    BOOKS.map((book, place) => {
      const way = (left / POINTS) * (1.6 - place * 2) + Math.sin(left / (17 + place * 6)) * 0.35 + noise(index + place * 7) * 0.12;
      return [book.id, amountText(worthOf(book) - way * book.swing)];
    }),
  );
  const equity = amountText(sum(Object.values(accounts).map(Number)));
  return { timestamp: new Date(now - left * (HOUR / 4)).toISOString(), equity, accounts };
});

const hashOf = (seed: number) => (0x3c1f9a7b2e48 + seed * 0x10e5d3c4b1).toString(16);

/** What is asked of one account. */
export const BOOK_ANSWERS = BOOKS.map((book) => {
  const { id, cash, holdings, proposedOrder, isPaper } = book;
  const account: AccountInfo = {
    baseCurrency: 'USD',
    netLiquidation: amountText(worthOf(book)),
    totalCashValue: amountText(cash),
    unrealizedPnL: amountText(gainOf(book)),
  };
  const positions: JsonForm<Position>[] = holdings.map(([symbol, quantity, paid, price]) => ({
    contract: contractOf(id, symbol),
    currency: 'USD',
    side: 'long',
    quantity: String(quantity),
    avgCost: amountText(paid),
    marketPrice: amountText(price),
    marketValue: amountText(quantity * price),
    unrealizedPnL: amountText(quantity * (price - paid)),
    realizedPnL: '0',
    multiplier: '',
  }));
  /** The newest first. */
  const purchases = holdings
    .map(([symbol, quantity, paid, , age], index) => ({
      symbol,
      quantity: String(quantity),
      price: amountText(paid),
      value: amountText(quantity * paid),
      timestamp: new Date(now - age * DAY).toISOString(),
      hash: hashOf(index + id.length),
    }))
    .toSorted((a, b) => (a.timestamp < b.timestamp ? 1 : -1));
  const commits: CommitLogEntry[] = purchases.map(({ symbol, quantity, price, timestamp, hash }, index) => ({
    hash,
    parentHash: purchases[index + 1]?.hash ?? null,
    message: `Buy a first part of ${symbol}`,
    timestamp,
    operations: [
      {
        symbol,
        action: 'placeOrder',
        change: `Bought ${quantity} ${symbol} at ${price}`,
        status: 'filled',
        order: { side: 'BUY', orderType: 'MKT', totalQuantity: quantity, timeInForce: 'DAY' },
      },
    ],
  }));
  const trades: TradeHistoryEntry[] = purchases.map(({ symbol, hash, ...purchase }) => ({
    ...purchase,
    contract: { symbol, localSymbol: symbol, currency: 'USD' },
    side: 'BUY',
    source: 'order',
    commitHash: hash,
  }));
  const wallet: JsonForm<WalletStatus> = {
    staged: [
      {
        action: 'placeOrder',
        contract: contractOf(id, proposedOrder.symbol),
        order: {
          orderId: 0,
          parentId: 0,
          action: proposedOrder.action,
          orderType: proposedOrder.limit === undefined ? 'MKT' : 'LMT',
          tif: 'DAY',
          totalQuantity: proposedOrder.quantity,
          ...(proposedOrder.limit !== undefined && { lmtPrice: proposedOrder.limit }),
          goodTillDate: '',
          ocaGroup: '',
          outsideRth: false,
        },
        ...(proposedOrder.action === 'BUY' && { tpsl: { stopLoss: { price: '72.00' } } }),
      },
    ],
    pendingMessage: proposedOrder.why,
    pendingHash: hashOf(99 + id.length),
    head: purchases[0]?.hash ?? null,
    commitCount: purchases.length,
  };
  /** A paper account's own market. */
  const venue: Pick<SimulatorState, 'cash' | 'markPrices'> | undefined = isPaper
    ? { cash: amountText(cash), markPrices: holdings.map(([symbol, , , price]) => ({ nativeKey: symbol, price: amountText(price) })) }
    : undefined;
  const last = amountText(proposedOrder.price);
  const contract = contractOf(id, proposedOrder.symbol);
  const quote: JsonForm<Quote> = { contract, last, bid: last, ask: last, volume: '0', timestamp: new Date().toISOString() };
  return { id, account, positions, commits, trades, wallet, venue, quote };
});
