// The demonstration's paper account, as the trading service would tell of it.
import { Contract } from '@corvask/ibkr/contract.ts';
import type { AccountInfo, Position } from '@corvask/uta-protocol/broker.ts';
import type { UTASummary } from '@corvask/uta-protocol/account-summary.ts';
import type { AggregatedEquity } from '@corvask/uta-protocol/aggregated-equity.ts';
import type { CommitLogEntry, TradeHistoryEntry } from '@corvask/uta-protocol/history.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import type { UTAConfig } from '#src/core/accounts.ts';
import type { SimulatorState } from '#uta/domain/trading/brokers/mock/mock-venue.ts';

const DAY = 86_400_000;
const now = Date.now();
const daysAgo = (days: number) => new Date(now - days * DAY).toISOString();

export const ACCOUNT = 'paper';
const LABEL = 'Paper';
const CASH = 38_240;

const contract = (symbol: string): JsonForm<Contract> =>
  Object.assign(new Contract(), { nerithId: `${ACCOUNT}|${symbol}`, symbol, localSymbol: symbol, secType: 'STK', currency: 'USD' });

/** Symbol, quantity, price paid, price now, and how many days ago it was bought. */
const holdings = [
  ['NWTB', 180, 92.4, 108.15, 61],
  ['HMGR', 260, 47.1, 45.85, 48],
  ['CWSY', 120, 151.2, 163.9, 33],
  ['GLBX', 90, 118.75, 121.3, 20],
] as const;

const text = (amount: number) => amount.toFixed(2);
const sum = (amounts: number[]) => amounts.reduce((total, amount) => total + amount, 0);
const worth = CASH + sum(holdings.map(([, quantity, , price]) => quantity * price));
const gain = sum(holdings.map(([, quantity, paid, price]) => quantity * (price - paid)));

export const POSITIONS: JsonForm<Position>[] = holdings.map(([symbol, quantity, paid, price]) => ({
  contract: contract(symbol),
  currency: 'USD',
  side: 'long',
  quantity: String(quantity),
  avgCost: text(paid),
  marketPrice: text(price),
  marketValue: text(quantity * price),
  unrealizedPnL: text(quantity * (price - paid)),
  realizedPnL: '0',
  multiplier: '',
}));

/** The paper account's own market. */
export const VENUE: Pick<SimulatorState, 'cash' | 'markPrices'> = {
  cash: text(CASH),
  markPrices: holdings.map(([symbol, , , price]) => ({ nativeKey: symbol, price: text(price) })),
};

export const ACCOUNTS: JsonForm<UTASummary>[] = [
  {
    id: ACCOUNT,
    label: LABEL,
    asVendor: false,
    simulated: true,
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
  },
];

export const STORED_ACCOUNTS: UTAConfig[] = [
  {
    id: ACCOUNT,
    label: LABEL,
    presetId: 'mock-simulator',
    enabled: true,
    guards: [],
    presetConfig: {},
    keyless: false,
    readOnly: false,
    asVendor: false,
    editable: true,
  },
];

export const ACCOUNT_INFO: AccountInfo = {
  baseCurrency: 'USD',
  netLiquidation: text(worth),
  totalCashValue: text(CASH),
  unrealizedPnL: text(gain),
};

export const EQUITY: AggregatedEquity = {
  totalEquity: text(worth),
  totalCash: text(CASH),
  totalUnrealizedPnL: text(gain),
  totalRealizedPnL: '0',
  accounts: [
    { id: ACCOUNT, label: LABEL, baseCurrency: 'USD', equity: text(worth), cash: text(CASH), unrealizedPnL: text(gain), health: 'healthy' },
  ],
};

const DAYS = 90;
/** From what the account began with to what it is worth now, with the ups and downs of a market. */
export const EQUITY_CURVE = Array.from({ length: DAYS + 1 }, (_, day) => {
  const wave = Math.sin(day / 5) * 620 + Math.sin(day / 2.3) * 240;
  const equity = text(worth - (gain * (DAYS - day)) / DAYS + (wave * (DAYS - day)) / DAYS);
  return { timestamp: daysAgo(DAYS - day), equity, accounts: { [ACCOUNT]: equity } };
});

const purchases = holdings.map(([symbol, quantity, paid, , age], index) => ({
  symbol,
  quantity: String(quantity),
  price: text(paid),
  value: text(quantity * paid),
  timestamp: daysAgo(age),
  hash: (0x3c1f9a7b2e48 + index * 0x10e5d3c4b1).toString(16),
}));

/** The newest first, like the trades. */
export const LEDGER: CommitLogEntry[] = purchases
  .map(({ symbol, quantity, timestamp, hash }, index) => ({
    hash,
    parentHash: purchases[index - 1]?.hash ?? null,
    message: `Buy a first part of ${symbol}`,
    timestamp,
    operations: [
      {
        symbol,
        action: 'placeOrder' as const,
        status: 'filled' as const,
        order: { side: 'BUY', orderType: 'MKT', totalQuantity: quantity, timeInForce: 'DAY' },
      },
    ],
  }))
  .toReversed();

export const TRADES: TradeHistoryEntry[] = purchases
  .map(({ symbol, quantity, price, value, timestamp, hash }) => ({
    timestamp,
    contract: { symbol, localSymbol: symbol, currency: 'USD' },
    side: 'BUY' as const,
    quantity,
    price,
    value,
    source: 'order' as const,
    commitHash: hash,
  }))
  .toReversed();

/** What the agent has prepared waits for the owner's word. */
export const WALLET: JsonForm<WalletStatus> = {
  staged: [
    {
      action: 'placeOrder',
      contract: contract('AMBE'),
      order: {
        orderId: 0,
        parentId: 0,
        action: 'BUY',
        orderType: 'LMT',
        tif: 'DAY',
        totalQuantity: '60',
        lmtPrice: '84.50',
        goodTillDate: '',
        ocaGroup: '',
        outsideRth: false,
      },
    },
  ],
  pendingMessage: 'Amberfield: a first third, as the report on power for AI proposes',
  pendingHash: '8d02c6e41f7a',
  head: LEDGER[0]?.hash ?? null,
  commitCount: LEDGER.length,
};
