// How much of which money and coins an account has.
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { Balances, Exchange } from 'ccxt';
import { Decimal } from 'decimal.js';
import type { ExchangeClient } from './exchange-client.ts';
import type { Wallet } from './exchange-family.ts';
import { decimalOf } from './instruments.ts';

const zero = new Decimal(0);

type CoinBalances = Map<string, { total: Decimal; free: Decimal }>;

/** The wallet with this id, or all of them without one. Throws when there is none. */
export async function selectWallets(client: ExchangeClient, walletId: string | undefined): Promise<Wallet[]> {
  const wallets = (await client.wallets()).filter(({ id }) => walletId === undefined || id === walletId);
  if (wallets.length === 0) throw new BrokerError('CONFIG', `${client.exchange.name} has no wallet "${walletId}"`);
  return wallets;
}

/** Needs no prices. What was borrowed isn't the owner's. */
export async function readBalances(client: ExchangeClient, walletId?: string): Promise<CoinBalances> {
  const balances = (await selectWallets(client, walletId))
    .flatMap((wallet) => wallet.balanceParams)
    .map((params) => client.readWithKey(`balance ${JSON.stringify(params)}`, (library) => library.fetchBalance(params)));
  const answers = await Promise.all(balances);
  client.noteBalances(answers);
  return sumOfBalances(client, answers);
}

function sumOfBalances({ exchange, family }: ExchangeClient, balances: Balances[]): CoinBalances {
  const amounts: CoinBalances = new Map();
  const addCoin = (coin: string, total: Decimal, free: Decimal) => {
    const before = amounts.get(coin) ?? { total: zero, free: zero };
    amounts.set(coin, { total: before.total.add(total), free: before.free.add(free) });
  };
  for (const balance of balances) {
    const { total, free } = balance as unknown as Record<'total' | 'free', Record<string, unknown>>;
    for (const [name, given] of Object.entries(total)) {
      const amount = decimalOf(given) ?? zero;
      const { coin, isFree } = family.balanceOf(name, (code) => isCoin(exchange, code));
      addCoin(coin, amount, isFree ? (decimalOf(free[name]) ?? amount) : zero);
    }
    for (const [coin, debt] of Object.entries(family.debtsByCoin?.(balance) ?? {})) {
      addCoin(exchange.safeCurrencyCode(coin) ?? coin, (decimalOf(debt) ?? zero).neg(), zero);
    }
  }
  return amounts;
}

const isCoin = ({ baseCurrencies, quoteCurrencies }: Exchange, code: string): boolean =>
  [baseCurrencies, quoteCurrencies].some((coins) => Object.hasOwn(coins ?? {}, code));
