// What accounts are worth, by what exchanges answer.
import { pause } from '@corvask/base/clock.ts';
import { generateKeyPairSync } from 'node:crypto';
import type { PeerRequest } from '@corvask/testing/peer-fetch.ts';
import { expect, test } from 'vitest';
import { bybitAnswer, hyperliquidAnswer } from './exchange-answers-fixture.ts';
import { openExchange, unopenedExchange } from './opened-exchange-fixture.ts';
import { binanceAnswers } from './stand-ins/binance-fixture.ts';
import { bitvavoAnswers } from './stand-ins/bitvavo-fixture.ts';
import { coinbaseAnswers } from './stand-ins/coinbase-fixture.ts';
import { cryptocomAnswers } from './stand-ins/cryptocom-fixture.ts';
import { gateAnswers } from './stand-ins/gate-fixture.ts';
import { krakenAnswers } from './stand-ins/kraken-fixture.ts';
import { ExchangeBook } from './stand-ins/exchange-book-fixture.ts';

const keys = { apiKey: 'an-api-key', secret: 'c2VjcmV0' };
/** As Coinbase gives it to download, with the line breaks written out. */
const keyFile = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  .privateKey.export({ type: 'sec1', format: 'pem' })
  .toString()
  .replaceAll('\n', String.raw`\n`);
const inDollars = { 'BTC/USD': '60000', 'SOL/USD': '100' };
const inTether = { 'BTC/USDT': '60000', 'SOL/USDT': '100' };

const textResponse = (text: string, status: number) => new Response(text, { status });
const isRequestTo = (path: string) => (request: PeerRequest) => request.url.pathname.endsWith(path);

const open = (exchange: string, answer: (request: PeerRequest) => unknown, settings: object = keys) =>
  openExchange({ exchange, keys: settings, answer });

const isForManyTickers = ({ url }: PeerRequest) => url.pathname.endsWith('Ticker') && !/=[^,%]+$/.test(url.search);
const bookWith = (prices: Record<string, string | undefined>, balances: Record<string, string>) => new ExchangeBook({ prices, balances });
const wallets = Object.fromEntries(Array.from({ length: 150 }, (_, index) => [`COIN${index}`, '0']));
const coinbaseBook = bookWith({ 'BTC/USDC': '60000', 'SOL/USDC': '100' }, { ...wallets, USDC: '1000', BTC: '0.5', SOL: '30' });
coinbaseBook.place({ side: 'buy', price: '50', quantity: '2' });

test.for<[name: string, exchange: string, answer: (request: PeerRequest) => unknown, worth: string, free: string]>([
  ['what earns interest', 'kraken', krakenAnswers(bookWith(inDollars, { 'USD.F': '1000', 'XBT.F': '0.5' })), '31000', '1000'],
  ['what is staked', 'kraken', krakenAnswers(bookWith(inDollars, { ZUSD: '1000', 'SOL03.S': '10', 'XBT.M': '0.1' })), '8000', '1000'],
  [
    'a coin whose market is suspended',
    'kraken',
    krakenAnswers(bookWith({ ...inDollars, 'DOT/USD': '5' }, { ZUSD: '1', DOT: '10' }), ['DOT/USD']),
    '51',
    '1',
  ],
  ['two coins', 'cryptocom', cryptocomAnswers(bookWith(inTether, { USDT: '500', BTC: '0.5', SOL: '5' })), '31000', '500'],
  [
    'flexible savings',
    'binance',
    binanceAnswers(bookWith({ ...inTether, 'LDO/USDT': '1' }, { LDBTC: '0.2', LDUSDT: '500', LDO: '7' })),
    '12507',
    '0',
  ],
  ['money behind a hundred wallets', 'coinbase', coinbaseAnswers(coinbaseBook), '34000', '900'],
  ['what a perpetual has won', 'bybit', bybitAnswer, '1230', '1030'],
  ['a unified account', 'gate', gateAnswers(bookWith(inTether, { USDT: '1100', BTC: '0.5' }), { isUnified: true }), '31100', '1100'],
  [
    'coins that are sold for euros',
    'bitvavo',
    bitvavoAnswers(bookWith({ 'SOL/EUR': '80', 'USDC/EUR': '0.8' }, { EUR: '80', SOL: '2' })),
    '300',
    '0',
  ],
])('%s at %s', async ([, exchange, answer, worth, free]) => {
  const { broker } = await open(exchange, answer);
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: worth, buyingPower: free });
});

test.for<[exchange: string, path: string, half: object, answer: (request: PeerRequest) => unknown]>([
  ['kraken', 'BalanceEx', { error: [] }, krakenAnswers(bookWith(inDollars, {}))],
  ['binance', 'v3/account', {}, binanceAnswers(bookWith(inTether, {}))],
  ['coinbase', 'accounts', {}, coinbaseAnswers(bookWith(inDollars, {}))],
  ['gate', 'spot/accounts', {}, gateAnswers(bookWith(inTether, {}))],
  ['gate', 'unified/accounts', {}, gateAnswers(bookWith(inTether, {}), { isUnified: true })],
  ['cryptocom', 'user-balance', { code: 0, result: {} }, cryptocomAnswers(bookWith(inTether, {}))],
])('half an answer of %s to %s is no empty account', async ([exchange, path, half, answer]) => {
  let isHalf = true;
  const { broker } = await open(exchange, (request) => (isHalf && isRequestTo(path)(request) ? half : answer(request)));
  await expect(broker.getAccount()).rejects.toMatchObject({ code: 'NETWORK' });
  isHalf = false;
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '0' });
});

test.for(['binance', 'coinbase'] as const)(
  'an account with hundreds of coins can be read at %s, which refuses long addresses',
  async (exchange) => {
    const money = exchange === 'binance' ? 'USDT' : 'USDC';
    const coins = Array.from({ length: 500 }, (_, index) => `AIRDROP${index}`);
    const book = bookWith(
      Object.fromEntries(coins.map((coin) => [`${coin}/${money}`, '2'])),
      Object.fromEntries(coins.map((coin) => [coin, '1'])),
    );
    const answer = exchange === 'binance' ? binanceAnswers(book) : coinbaseAnswers(book);
    const settings = exchange === 'binance' ? keys : { apiKey: 'organizations/a/apiKeys/b', secret: keyFile };
    const { broker } = await open(
      exchange,
      (request) => (request.url.href.length > 8000 ? textResponse('', 414) : answer(request)),
      settings,
    );
    expect((await broker.getAccount()).netLiquidation).toBe('1000');
  },
);

test('what was borrowed at Bybit is not the owner’s, and a coin that was sold short is owed', async () => {
  const coin = [
    { coin: 'USDT', walletBalance: '1200', spotBorrow: '200', equity: '1000' },
    { coin: 'SOL', walletBalance: '0', spotBorrow: '2', equity: '-2' },
  ];
  const { broker } = await open('bybit', (request) => {
    const answer = bybitAnswer(request);
    if (isRequestTo('position/list')(request)) return { ...answer, result: { list: [] } };
    return isRequestTo('wallet-balance')(request) ? { ...answer, result: { list: [{ accountType: 'UNIFIED', coin }] } } : answer;
  });
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '800', totalCashValue: '1000' });
  expect(await broker.getPositions()).toEqual([]);
});

test('what a perpetual that is settled in a coin has lost takes no dollars', async () => {
  const terms = { symbol: 'SOLUSD', baseCoin: 'SOL', quoteCoin: 'USD', settleCoin: 'SOL', status: 'Trading', deliveryTime: '0' };
  const market = { ...terms, contractType: 'InversePerpetual', priceFilter: { tickSize: '0.01' }, leverageFilter: {}, lotSizeFilter: {} };
  const position = { symbol: 'SOLUSD', side: 'Sell', size: '900', avgPrice: '80', markPrice: '90', unrealisedPnl: '-5', positionIdx: 0 };
  const { broker } = await open('bybit', (request) => {
    const answer = bybitAnswer(request);
    if (request.url.searchParams.get('category') !== 'inverse') return answer;
    return { ...answer, result: { category: 'inverse', list: [isRequestTo('position/list')(request) ? position : market] } };
  });
  expect(await broker.getAccount()).toMatchObject({ unrealizedPnL: '-420', buyingPower: '1030' });
});

test('a portfolio at Hyperliquid is one wallet, in which bets on outcomes have no known price', async () => {
  const wallet = { walletAddress: `0x${'1'.repeat(40)}`, privateKey: `0x${'2'.repeat(64)}` };
  const balances = [
    { coin: 'USDC', token: 0, total: '500', hold: '0' },
    { coin: '+10', total: '3', hold: '0' },
  ];
  const answers: Record<string, unknown> = { userAbstraction: 'portfolioMargin', spotClearinghouseState: { balances } };
  const { broker } = await open(
    'hyperliquid',
    (request) => answers[(JSON.parse(request.body) as { type: string }).type] ?? hyperliquidAnswer(request),
    wallet,
  );
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '500' });
  const bet = { contract: { localSymbol: '+10/USDT' }, priceStatus: 'unknown', notTradedHere: true };
  expect((await broker.getPositions())[0]).toMatchObject(bet);
});

test('euros can’t be sold where they are what coins are paid with', async () => {
  const answer = bitvavoAnswers(bookWith({ 'SOL/EUR': '80', 'USDC/EUR': '0.8' }, { EUR: '80', SOL: '2' }));
  const positions = await (await open('bitvavo', answer)).broker.getPositions();
  expect(positions.map(({ contract, notTradedHere }) => [contract.symbol, notTradedHere])).toEqual([
    ['EUR', true],
    ['SOL', undefined],
  ]);
});

test.for<[string, object, string | undefined]>([
  ['kraken', { secret: 'c2VjcmV0c2' }, 'The secret is not complete'],
  ['coinbase', { secret: keyFile }, undefined],
  ['coinbase', { secret: undefined, privateKey: keyFile }, undefined],
])('the keys of %s %o', async ([exchange, given, problem]) => {
  const answer = exchange === 'kraken' ? krakenAnswers(bookWith(inDollars, {})) : coinbaseAnswers(bookWith(inDollars, {}));
  const { broker, requests } = await open(exchange, answer, { ...keys, ...given });
  if (problem === undefined) {
    await broker.getAccount();
    expect(requests.at(-1)?.headers.get('authorization')).toMatch(/^Bearer \w+\.\w+\.[\w-]+$/);
  } else await expect(broker.getAccount()).rejects.toMatchObject({ code: 'CONFIG', message: problem });
});

test('an address that Bybit refuses is no wrong key', async () => {
  const refusal = { retCode: 10010, retMsg: 'Unmatched IP, please check your API key’s bound IP addresses.', result: {} };
  const { broker } = await open('bybit', (request) => (isRequestTo('wallet-balance')(request) ? refusal : bybitAnswer(request)));
  await expect(broker.getAccount()).rejects.toMatchObject({
    code: 'NETWORK',
    message: expect.stringMatching(/^Bybit does not take this key/),
  });
});

test('a key that is refused is wrong, unless it has worked before', async () => {
  let isRefused = true;
  const answer = coinbaseAnswers(bookWith(inDollars, { USD: '5' }));
  const refusing = (request: PeerRequest) =>
    isRefused && isRequestTo('accounts')(request) ? textResponse('Unauthorized', 401) : answer(request);
  const { broker, clock } = await open('coinbase', refusing, { ...keys, secret: keyFile });
  // The first such answer may be that of a proxy.
  for (const code of ['NETWORK', 'CONFIG']) {
    await expect(broker.getAccount()).rejects.toMatchObject({ code, message: expect.stringMatching(/refuses the key.*401/) });
    await pause(60_000, clock);
  }
  isRefused = false;
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '5' });
  isRefused = true;
  await expect(broker.getAccount()).rejects.toMatchObject({ code: 'NETWORK', permanent: false });
});

test.for<[string, Response]>([
  ['502', textResponse('<html>', 502)],
  ['a key that may not read the account', Response.json({ label: 'FORBIDDEN', message: 'No account permission' }, { status: 403 })],
  ['half an answer', Response.json({ user_id: 1 })],
])('the kind of an account at Gate that could not be read is asked for again: %s', async ([, trouble]) => {
  let isTroubled = true;
  const answer = gateAnswers(bookWith(inTether, { USDT: '1100', BTC: '0.5' }), { isUnified: true });
  const { broker } = unopenedExchange({
    exchange: 'gate',
    keys,
    answer: (request) => (isTroubled && isRequestTo('account/detail')(request) ? trouble.clone() : answer(request)),
  });
  await expect(broker.init()).rejects.toThrow();
  isTroubled = false;
  await broker.init();
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '31100' });
});

test('a clock that is wrong at Gate is measured anew, and no wrong key', async () => {
  let asked = 0;
  const answer = gateAnswers(bookWith(inTether, { USDT: '5' }));
  const gap = { label: 'REQUEST_EXPIRED', message: 'gap between request Timestamp and server time exceeds 60' };
  const { broker, requests } = await open('gate', (request) =>
    isRequestTo('spot/accounts')(request) && (asked += 1) === 1 ? Response.json(gap, { status: 403 }) : answer(request),
  );
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '5' });
  expect(requests.filter(isRequestTo('spot/time'))).toHaveLength(2);
});

test('the prices of euros and of what is sold for them are asked for at once', async () => {
  const answer = bitvavoAnswers(bookWith({ 'SOL/EUR': '80', 'USDC/EUR': '0.8' }, { EUR: '80', SOL: '2' }));
  const { broker, requests } = await open('bitvavo', answer);
  await broker.getPositions();
  expect(requests.filter(isRequestTo('ticker/24h'))).toHaveLength(1);
});

test('prices that only their own markets tell are asked for once in a while, and told as old ones in between', async () => {
  const coins = Array.from({ length: 40 }, (_, index) => `Q${String.fromCodePoint(65 + (index % 20), 65 + Math.floor(index / 20))}`);
  const markets = Object.fromEntries(coins.map((coin) => [`${coin}/USD`, '5']));
  const account = bookWith({ ...inDollars, ...markets }, Object.fromEntries(coins.map((coin) => [coin, '10'])));
  const answer = krakenAnswers(account);
  const { broker, requests, clock } = await open('kraken', (request) =>
    isForManyTickers(request) ? { error: [], result: {} } : answer(request),
  );
  const look = async () => {
    const before = requests.length;
    const [position] = await broker.getPositions();
    return [position?.marketPrice, position?.priceStatus, requests.length - before > 9];
  };
  expect(await look()).toEqual(['5', undefined, true]);
  account.account!.prices['QAA/USD'] = '6';
  expect(await look()).toEqual(['5', undefined, false]);
  await pause(50_000, clock);
  expect(await look()).toEqual(['5', 'old', false]);
  await pause(60_000, clock);
  expect(await look()).toEqual(['5', 'old', true]); // nobody waits for the new ones
  await pause(60_000, clock);
  expect(await look()).toEqual(['6', undefined, false]);
});

test('a price is as old as what it is made of, and not as what other markets told once', async () => {
  const prices: Record<string, string | undefined> = { ...inDollars, 'EUR/USD': '1.25', 'DOT/EUR': '4', 'DOT/USD': undefined };
  const answer = krakenAnswers(bookWith(prices, { DOT: '10' }));
  let areToldTogether = false;
  const { broker, clock } = await open('kraken', (request) =>
    isForManyTickers(request) && !areToldTogether ? { error: [], result: {} } : answer(request),
  );
  const look = async () => {
    const [position] = await broker.getPositions();
    return [position?.marketPrice, position?.priceStatus];
  };
  expect(await look()).toEqual(['5', undefined]);
  await pause(70_000, clock);
  expect(await look()).toEqual(['5', 'old']);
  areToldTogether = true;
  prices['DOT/USD'] = '6';
  await pause(70_000, clock);
  expect(await look()).toEqual(['6', undefined]);
});

test('a coin without a price hides nothing else, and says so', async () => {
  const markets: Record<string, string | undefined> = { 'BTC/USDT': '60000', 'SOL/USDT': '100', 'LUNA/USDT': undefined };
  const { broker } = await open('gate', gateAnswers(bookWith(markets, { USDT: '1000', SOL: '2', LUNA: '3' })));
  const row = async (coin: string) => (await broker.getPositions()).find(({ contract }) => contract.symbol === coin);
  expect(await row('LUNA')).toMatchObject({ marketValue: '0', priceStatus: 'unknown' });
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '1200' });
  expect((await row('SOL'))?.priceStatus).toBeUndefined();
  markets['SOL/USDT'] = undefined;
  expect(await row('SOL')).toMatchObject({ marketPrice: '100', priceStatus: 'old' });
  expect(await broker.getAccount()).toMatchObject({ netLiquidation: '1200' });
  markets['BTC/USDT'] = undefined;
  await expect(broker.getAccount()).rejects.toMatchObject({ code: 'NETWORK' });
});
