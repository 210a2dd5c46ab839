// Runs one small order to its end on every broker whose demo keys the environment names: whoever has a network can see whether an
// engine fits the real one. The exit status is 1 when something failed. Real money is never touched: an account that is no demo
// account is refused.
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { errorMessage } from '@corvask/base/error-code.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { UNSET_DECIMAL } from '@corvask/ibkr/unset.ts';
import type { IBroker, PlaceOrderResult } from '@corvask/uta-protocol/broker.ts';
import { getBrokerPreset } from '@corvask/uta-protocol/presets.ts';
import { Decimal } from 'decimal.js';
import { createBroker } from '#uta/domain/trading/brokers/create-broker.ts';
import { brokerEngineLoader } from '#uta/domain/trading/brokers/engine-loader.ts';

interface Trial {
  preset: string;
  /** What makes it a demo account. */
  demo: Record<string, string>;
  /** The form's other fields, and the variables that hold them. */
  keys: Record<string, string>;
  /** Something to trade for about 20 dollars. */
  instrument: string;
  /** Market orders name the money, not the quantity. */
  buysForMoney?: true;
}

const trials: Trial[] = [
  {
    preset: 'okx',
    demo: { mode: 'demo' },
    keys: { apiKey: 'OKX_DEMO_KEY', secret: 'OKX_DEMO_SECRET', password: 'OKX_DEMO_PASSPHRASE' },
    instrument: 'BTC/USDT',
  },
  { preset: 'bybit', demo: { mode: 'demo' }, keys: { apiKey: 'BYBIT_DEMO_KEY', secret: 'BYBIT_DEMO_SECRET' }, instrument: 'BTC/USDT' },
  {
    preset: 'bitget',
    demo: { mode: 'demo' },
    keys: { apiKey: 'BITGET_DEMO_KEY', secret: 'BITGET_DEMO_SECRET', password: 'BITGET_DEMO_PASSPHRASE' },
    instrument: 'BTC/USDT',
    buysForMoney: true,
  },
  {
    preset: 'hyperliquid',
    demo: { mode: 'testnet' },
    keys: { walletAddress: 'HYPERLIQUID_TESTNET_WALLET', privateKey: 'HYPERLIQUID_TESTNET_KEY' },
    instrument: 'BTC/USDC:USDC',
  },
  // A coin, since shares are filled on working days only.
  {
    preset: 'alpaca',
    demo: { mode: 'paper' },
    keys: { apiKey: 'ALPACA_PAPER_KEY', apiSecret: 'ALPACA_PAPER_SECRET' },
    instrument: 'BTC/USD',
  },
  { preset: 'ibkr-tws', demo: {}, keys: { port: 'IBKR_PAPER_PORT', accountId: 'IBKR_PAPER_ACCOUNT' }, instrument: '265598' },
];

const { env } = process;
const appHome = fileURLToPath(new URL('..', import.meta.url));
const loadBrokerEngine = brokerEngineLoader({
  home: appHome,
  resourcesHome: appHome,
  env: { BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '1' },
});

async function open({ preset: presetId, demo, keys }: Trial): Promise<IBroker> {
  const presetConfig = { ...Object.fromEntries(Object.entries(keys).map(([field, name]) => [field, env[name]])), ...demo };
  const { sandbox, demoTrading, paper, accountId } = getBrokerPreset(presetId).toEngineConfig(presetConfig);
  // The gateway's paper accounts are known by their first letter.
  if (!sandbox && !demoTrading && !paper && !/^D/i.test(String(accountId))) throw new Error('This is no demo account');
  return createBroker({ id: presetId, presetId, presetConfig }, { loadBrokerEngine });
}

function accepted(step: string, { success, error, orderId = '', orderState }: PlaceOrderResult): string {
  if (!success) throw new Error(`${step}: ${error}`);
  console.log(`       ${step}: ${orderState?.status} ${orderId}`);
  return orderId;
}

const up = (amount: Decimal, step: unknown) => amount.div(String(step)).ceil().mul(String(step));

async function run(trial: Trial): Promise<void> {
  const broker = await open(trial);
  try {
    await broker.init();
    const { netLiquidation, baseCurrency } = await broker.getAccount();
    console.log(`       account: ${netLiquidation} ${baseCurrency}, ${(await broker.getPositions()).length} positions`);
    const contract = broker.resolveNativeKey(trial.instrument);
    const { last } = await broker.getQuote(contract);
    const details = await broker.getContractDetails(contract);
    const totalQuantity = up(new Decimal(20).div(last), details?.['sizeIncrement'] ?? 1);
    const place = (step: string, fields: Partial<Order>) =>
      broker
        .placeOrder(contract, copyOrder({ action: 'BUY', tif: 'GTC', totalQuantity, ...fields }))
        .then((result) => accepted(step, result));

    const lmtPrice = up(new Decimal(last).mul('0.9'), details?.['minTick'] ?? '0.01');
    const waiting = await place('limit order', { orderType: 'LMT', lmtPrice });
    accepted('cancelled', await broker.cancelOrder(waiting));
    const forMoney = { totalQuantity: UNSET_DECIMAL, cashQty: new Decimal(20) };
    const bought = await place('market order', { orderType: 'MKT', ...(trial.buysForMoney && forMoney) });
    for (let tries = 0; tries < 20 && (await broker.getOrder(bought))?.orderState.status !== 'Filled'; tries += 1) await pause(500);
    const filled = await broker.getOrder(bought);
    if (filled?.orderState.status !== 'Filled') throw new Error(`The market order is ${filled?.orderState.status}`);
    console.log(`       filled: ${filled.order.filledQuantity.toFixed()} at ${filled.avgFillPrice}`);
    accepted('closed', await broker.closePosition(contract));
  } finally {
    await broker.close();
  }
}

const ready = trials.filter(({ keys }) => Object.values(keys).every((name) => env[name]));
for (const { preset, keys } of trials.filter((trial) => !ready.includes(trial))) {
  console.log(`left out ${preset}: set ${Object.values(keys).join(', ')}`);
}
// Engines wait with timers that keep no process alive.
const alive = setInterval(() => undefined, 1000);
for (const trial of ready) {
  try {
    console.log(`trying ${trial.preset}`);
    await run(trial);
    console.log(`ok     ${trial.preset}`);
  } catch (error) {
    process.exitCode = 1;
    console.log(`FAILED ${trial.preset}: ${errorMessage(error)}`);
  }
}
clearInterval(alive);
