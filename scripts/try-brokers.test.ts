import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { alpacaExchange, alpacaKeys } from '@corvask/testing/alpaca-exchange.ts';
import { ibkrGateway } from '@corvask/testing/ibkr-gateway.ts';
import { okxExchange, okxKeys } from '@corvask/testing/okx-exchange.ts';
import { outsideWorld } from '@corvask/testing/outside-world.ts';
import { krakenAnswers } from '@corvask/uta-broker-ccxt/stand-ins/kraken-fixture.ts';
import { ExchangeBook } from '@corvask/uta-broker-ccxt/stand-ins/exchange-book-fixture.ts';
import { expect, test } from 'vitest';

const script = fileURLToPath(new URL('try-brokers.ts', import.meta.url));
const { apiKey, secret, password } = okxKeys;
const keys = { OKX_DEMO_KEY: apiKey, OKX_DEMO_SECRET: secret, OKX_DEMO_PASSPHRASE: password };

/**
 * `env` replaces the whole environment, so keys set on the developer's machine don't reach the
 * script. An exit status other than 0 rejects, and the error is returned as the result because it
 * carries `stdout` and `code` too; a good run has no `code`.
 */
const run = (env: Record<string, string | undefined>) =>
  promisify(execFile)(process.execPath, [script], { env }).catch((error: { code: number; stdout: string }) => error);

// `ok` is expected twice because the script has two trials for this exchange, coins and
// perpetuals, with the same keys and name. `[^]*` crosses line ends, and `.*` stays within one.
test.for([
  [
    'a demo account sees an order for coins to its end, and what is remembered of perpetuals',
    true,
    undefined,
    /ok {5}okx\n[^]*only reduces: true\n.*once all is sold: Cancelled\n.*half was sold before: nothing\n.*made smaller, with its profit\nok {5}okx/,
    'canceled filled filled canceled filled filled filled filled filled filled filled filled filled',
  ],
  ['a live key is refused', false, 1, /FAILED okx: The exchange refuses the key/, ''],
] as const)('%s', async ([, demo, code, line, states]) => {
  const okx = okxExchange({ demo });
  await using world = await outsideWorld(async (request) => {
    const answer = await okx.answer(request);
    if (request.url.pathname.endsWith('amend-algos')) okx.setPrice('BTC-USDT-SWAP', 49_000); // the price comes to the stop
    return answer;
  });
  const env = { PATH: process.env['PATH'], ...world.env, ...keys };
  const ended = await run(env);
  expect(ended.stdout).toMatch(line);
  expect('code' in ended ? ended.code : undefined).toBe(code);
  expect(okx.orders.map(({ state }) => state).join(' ')).toBe(states);
});

test.for([
  [
    'a paper account sees a coin, and a share with exits, to their end',
    true,
    'ok     alpaca',
    // The last six: twice a purchase, one that waits and keeps the sale out, and the sale.
    'replaced canceled filled filled replaced canceled filled canceled canceled filled filled canceled filled filled canceled filled',
  ],
  ['a live key is refused', false, 'FAILED alpaca: Alpaca refuses the key', ''],
] as const)('at Alpaca %s', async ([, paper, line, states]) => {
  const alpaca = alpacaExchange({ paper });
  alpaca.assets.get('PENY')!.isHalted = true;
  await using world = await outsideWorld(alpaca.answer);
  const { apiKey: ALPACA_PAPER_KEY, apiSecret: ALPACA_PAPER_SECRET } = alpacaKeys;
  const { stdout } = await run({ PATH: process.env['PATH'], ...world.env, ALPACA_PAPER_KEY, ALPACA_PAPER_SECRET });
  expect(stdout).toContain(line);
  // Two trials report as alpaca, and the line above is content with one `ok`, so this one makes
  // sure that neither failed.
  expect(stdout.includes('FAILED')).toBe(!paper);
  expect(stdout).not.toContain('REMEMBERED OTHERWISE');
  // `match` gives null when nothing fits, hence the empty list for the live key, which is refused
  // before such lines are printed.
  expect(stdout.match(/^ {7}(a sale beside|an order for PENY).*(could trade with|not tradable)/gm) ?? []).toHaveLength(paper ? 3 : 0);
  expect(alpaca.orders.map(({ status }) => status).join(' ')).toBe(states);
});

// The script tells the accounts apart by their first letter: DU1234567 is traded with, and
// U1234567 is refused before an order is placed, so its list is empty.
test.for([
  [
    'DU1234567',
    /a corn future: quoted 435.25, paid 435.25, cost 435.25, price 435.25, .* 435.25\n[^]*program: .* not found.\n.*: EUR.USD -1\nok     ibkr-tws/,
    // Three instruments whose prices are told in units of their own are bought and sold.
    ['Cancelled', 'Filled', 'Cancelled', 'Cancelled', 'Filled', ...Array<string>(6).fill('Filled'), 'Cancelled', 'Filled', 'Filled'],
  ],
  ['U1234567', /FAILED ibkr-tws: This is no demo account/, []],
] as const)('with %s behind the gateway: %s', async ([account, line, states]) => {
  await using gateway = await ibkrGateway({ accounts: [account] });
  const { stdout } = await run({ PATH: process.env['PATH'], IBKR_PAPER_PORT: String(gateway.port), IBKR_PAPER_ACCOUNT: account });
  expect(stdout).toMatch(line);
  expect(gateway.orders.map(({ status }) => status)).toEqual(states);
});

test('an exchange without demo accounts is only read', async () => {
  const answer = krakenAnswers(new ExchangeBook({ prices: { 'BTC/USD': '60000' }, balances: { 'USD.F': '1000', 'XBT.F': '0.5' } }));
  await using world = await outsideWorld(async (request) => answer({ ...request, headers: new Headers(), signal: undefined }));
  const { stdout } = await run({ PATH: process.env['PATH'], ...world.env, KRAKEN_KEY: 'a-key', KRAKEN_SECRET: 'c2VjcmV0' });
  // 1000 USD and 0.5 BTC at 60000 make 31000.
  expect(stdout).toContain('account: 31000 USD; without a price: nothing');
  expect(stdout).toContain('balances: USD.F, BTC.F; counted as USD, BTC');
  expect(stdout).toContain('ok     kraken');
});
