// Places, changes, cancels and closes small orders, also with exits, on every broker whose demo keys the environment names: where there is
// a network, it shows whether an engine fits the real one. The exit status is 1 when something failed. Real money is never touched: an
// account that is no demo account is refused.
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { errorMessage } from '@corvask/base/error-code.ts';
import { copyOrder, type Order } from '@corvask/ibkr/order.ts';
import { UNSET_DECIMAL } from '@corvask/ibkr/unset.ts';
import type { IBroker, PlaceOrderResult, Tpsl } from '@corvask/uta-protocol/broker.ts';
import { abilityProblem } from '@corvask/uta-protocol/order-abilities.ts';
import { newClientId } from '@corvask/uta-protocol/order-sending.ts';
import { floorToStep } from '@corvask/uta-protocol/order-steps.ts';
import { getBrokerPreset } from '@corvask/uta-protocol/presets.ts';
import { Decimal } from 'decimal.js';
import { createBroker } from '#uta/domain/trading/brokers/create-broker.ts';
import { brokerEngineLoader } from '#uta/domain/trading/brokers/engine-loader.ts';
import { connectToExchange, exchangeAccounts, printAccount, printAnswers, type Questions } from './try-balances.ts';
import { tryPriceUnits } from './try-price-units.ts';
import { tryRememberedAtAlpaca, tryRememberedAtBitget, tryRememberedAtGateway, tryRememberedAtOkx } from './try-remembered.ts';

/**
 * The flags say where a broker departs from the common course of `tryBroker`; one that is left out
 * means the common course.
 */
interface Trial {
  preset: string;
  /** What makes it a demo account. */
  demo: Record<string, string | boolean>;
  /** The form's other fields, and the variables that hold them. */
  keys: Record<string, string>;
  /** Something to trade for about 20 dollars. */
  instrument: string;
  /** A share that is traded whole and while its exchange is open. Exits need that at Alpaca. */
  isShare?: true;
  /** Market orders name the money, not the quantity. */
  buysForMoney?: true;
  /** A waiting order can't be changed. */
  keepsOrders?: true;
  /** A position is added to before it is closed. */
  addsToPosition?: true;
  /** Prices of some instruments are told in cents, pence or percent. */
  hasPriceUnits?: true;
  /** Asks what its stand-in holds from memory only. */
  tryRemembered?: typeof tryRememberedAtAlpaca;
  /** A stop is placed and found again. The exchange itself is asked these meanwhile. */
  questionsWithStop?: Questions;
}

const alpaca = {
  preset: 'alpaca',
  demo: { mode: 'paper' },
  keys: { apiKey: 'ALPACA_PAPER_KEY', apiSecret: 'ALPACA_PAPER_SECRET' },
};

/** An exchange that is known by its name. */
const exchangeTrial = (exchange: string, keys: Record<string, string>) => ({
  preset: 'ccxt-custom',
  demo: { exchange, demoTrading: true },
  keys,
  instrument: 'BTC/USDT',
  keepsOrders: true as const,
});

/**
 * Shared by two trials, so one set of keys starts both the one for coins and the one for
 * perpetuals.
 */
const okx = {
  preset: 'okx',
  demo: { mode: 'demo' },
  keys: { apiKey: 'OKX_DEMO_KEY', secret: 'OKX_DEMO_SECRET', password: 'OKX_DEMO_PASSPHRASE' },
};

const bitget = {
  preset: 'bitget',
  demo: { mode: 'demo' },
  keys: { apiKey: 'BITGET_DEMO_KEY', secret: 'BITGET_DEMO_SECRET', password: 'BITGET_DEMO_PASSPHRASE' },
};

/**
 * Tried in this order, one after the other. An empty `questionsWithStop` isn't the same as none:
 * the stop is still placed, found and cancelled, and only the questions to the exchange fall away.
 */
const trials: Trial[] = [
  { ...okx, instrument: 'BTC/USDT', questionsWithStop: {} },
  { ...okx, instrument: 'BTC/USDT:USDT', tryRemembered: tryRememberedAtOkx },
  {
    preset: 'bybit',
    demo: { mode: 'demo' },
    keys: { apiKey: 'BYBIT_DEMO_KEY', secret: 'BYBIT_DEMO_SECRET' },
    instrument: 'BTC/USDT',
    questionsWithStop: {
      'stops in the list of all orders (the engine asks for them as well)': async (exchange) => {
        // Counts the orders with a trigger price. A missing one becomes NaN, which isn't above 0,
        // so plain limit orders drop out.
        const orders = await exchange.fetchOpenOrders(undefined, undefined, undefined, { type: 'spot' });
        return orders.filter(({ triggerPrice }) => Number(triggerPrice) > 0).length;
      },
    },
  },
  { ...bitget, instrument: 'BTC/USDT', buysForMoney: true },
  { ...bitget, instrument: 'BTC/USDT:USDT', addsToPosition: true, tryRemembered: tryRememberedAtBitget },
  { ...exchangeTrial('binance', { apiKey: 'BINANCE_DEMO_KEY', secret: 'BINANCE_DEMO_SECRET' }), buysForMoney: true },
  { ...exchangeTrial('gate', { apiKey: 'GATE_TESTNET_KEY', secret: 'GATE_TESTNET_SECRET' }), buysForMoney: true },
  { ...exchangeTrial('gemini', { apiKey: 'GEMINI_SANDBOX_KEY', secret: 'GEMINI_SANDBOX_SECRET' }), instrument: 'BTC/USD' },
  exchangeTrial('cryptocom', { apiKey: 'CRYPTOCOM_SANDBOX_KEY', secret: 'CRYPTOCOM_SANDBOX_SECRET' }),
  {
    preset: 'hyperliquid',
    demo: { mode: 'testnet' },
    keys: { walletAddress: 'HYPERLIQUID_TESTNET_WALLET', privateKey: 'HYPERLIQUID_TESTNET_KEY' },
    instrument: 'BTC/USDC:USDC',
  },
  { ...alpaca, instrument: 'BTC/USD' },
  { ...alpaca, instrument: 'F', isShare: true, tryRemembered: tryRememberedAtAlpaca },
  {
    preset: 'ibkr-tws',
    demo: {},
    keys: { port: 'IBKR_PAPER_PORT', accountId: 'IBKR_PAPER_ACCOUNT' },
    instrument: '265598',
    hasPriceUnits: true,
    tryRemembered: tryRememberedAtGateway,
  },
];

const { env } = process;
const appHome = fileURLToPath(new URL('..', import.meta.url));
const loadBrokerEngine = brokerEngineLoader({
  home: appHome,
  resourcesHome: appHome,
  env: { BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '1' },
});

/**
 * Turns names into values: `{ port: 'IBKR_PAPER_PORT' }` becomes `{ port: '4002' }` if the
 * variable holds 4002. An unset variable would give `undefined`, which `runIfSet` rules out
 * beforehand.
 */
const valuesOf = (keys: Record<string, string>) => Object.fromEntries(Object.entries(keys).map(([field, name]) => [field, env[name]]));
/**
 * `demo` is spread last, so no value from the environment can replace what makes the account a
 * demo account.
 */
const configOf = ({ demo, keys }: Trial) => ({ ...valuesOf(keys), ...demo });
/**
 * What the engine itself is given, in place of the form's fields. The check for a demo account and
 * the second client for the questions both rest on it.
 */
const engineConfigOf = (trial: Trial) => getBrokerPreset(trial.preset).toEngineConfig(configOf(trial));

/**
 * Refuses before a broker is created, so nothing has been sent to an account that fails the check.
 */
async function createDemoBroker(trial: Trial): Promise<IBroker> {
  const { preset: presetId } = trial;
  // Read from the engine's settings, not from the trial, so a preset that dropped the demo mode
  // would be noticed. A missing `accountId` becomes the text "undefined", which doesn't begin with
  // D and is refused as well.
  const { sandbox, demoTrading, paper, accountId } = engineConfigOf(trial);
  // The gateway's paper accounts are known by their first letter.
  if (!sandbox && !demoTrading && !paper && !/^D/i.test(String(accountId))) throw new Error('This is no demo account');
  return createBroker({ id: presetId, presetId, presetConfig: configOf(trial) }, { loadBrokerEngine });
}

/**
 * Brokers report a refusal as a result and don't have to throw. Here it becomes an error that ends
 * the trial; otherwise the step is printed and the order's id handed on.
 */
function accepted(step: string, { success, error, orderId = '', orderState }: PlaceOrderResult): string {
  if (!success) throw new Error(`${step}: ${error}`);
  console.log(`       ${step}: ${orderState?.status} ${orderId}`);
  return orderId;
}

const roundDown = (amount: Decimal, step: unknown) => floorToStep(amount, String(step));
/**
 * At a price of 60000, 20 dollars buy 0.000333; with a step of 0.0001 that is 3.33 steps, rounded
 * up to 4, so 0.0004. Rounding down could fall below the 20 dollars, or to nothing for a dear
 * share.
 */
const roundUp = (amount: Decimal, step: unknown) => amount.div(String(step)).ceil().mul(String(step));

/**
 * Goes through the life of an order in a fixed sequence: a limit order that waits, is changed and
 * cancelled, then a purchase with its exits, a stop if asked for, and the closing. Later steps
 * need the position that the purchase opened. The first thing that isn't as expected throws, and
 * the remaining steps don't run.
 */
async function tryBroker(trial: Trial): Promise<void> {
  const broker = await createDemoBroker(trial);
  try {
    await broker.init();
    const { netLiquidation, baseCurrency } = await broker.getAccount();
    console.log(
      `       account: ${netLiquidation} ${baseCurrency}, ${(await broker.getPositions()).length} positions; trading ${trial.instrument}`,
    );
    // Returning here isn't a failure: the trial ends as `ok`, and the broker is still closed.
    if (trial.isShare && !(await broker.getMarketClock()).isOpen) {
      console.log(`       ${trial.instrument} is left out: its exchange is closed`);
      return;
    }
    const details = await broker.getContractDetails(broker.resolveNativeKey(trial.instrument));
    const contract = broker.resolveNativeKey(trial.instrument);
    const last = new Decimal((await broker.getQuote(contract)).last);
    const totalQuantity = roundUp(new Decimal(20).div(last), trial.isShare ? 1 : (details?.['sizeIncrement'] ?? 1));
    // The part is given as text so that the decimal is exact. With a last price of 12.34, '0.9'
    // gives 11.106, which a tick of 0.01 rounds up to 11.11.
    const priceAt = (part: string) => roundUp(last.mul(part), details?.['minTick'] ?? '0.01');
    // `fields` come after the defaults and can replace them, as the stop does with its side and
    // quantity. Besides placing the order, this checks that it can be found again by the id we
    // gave it.
    const place = async (step: string, fields: Partial<Order>, exits?: Tpsl) => {
      const order = copyOrder({ action: 'BUY', tif: 'GTC', totalQuantity, ...fields });
      const clientOrderId = newClientId();
      const result = await broker.placeOrder(contract, order, exits, clientOrderId);
      const orderId = accepted(step, result);
      // A broker without this method gives `undefined`, and the check is skipped. An empty list is
      // no such case: it fails, because the order and each of its exits must be among the ids
      // found.
      const sentIds = await broker.findSentOrder?.(clientOrderId, contract, order);
      const ids = [orderId, ...(result.legs ?? []).map((leg) => leg.orderId)];
      if (sentIds && ids.some((id) => !sentIds.includes(id)))
        throw new Error(`By our own id only ${sentIds.join(', ') || 'nothing'} is found`);
      return orderId;
    };
    // A broker that can't list its orders looks like one with none, and the trial then fails at
    // the first order that should be waiting.
    const readOpen = async () => (await broker.getOpenOrders?.(contract)) ?? [];
    const listOpen = async () => (await readOpen()).map(({ orderId }) => orderId);
    // The account may hold orders from elsewhere. They are noted before the first one is placed,
    // so that they don't count as left over later.
    const openBefore = new Set(await listOpen());

    // A purchase at a tenth below the last price isn't filled at once, so there is something to
    // change and cancel.
    const waiting = await place('limit order', { orderType: 'LMT', lmtPrice: priceAt('0.9') });
    const lmtPrice = trial.keepsOrders ? priceAt('0.9') : priceAt('0.85');
    // A change may give the order a new id, so the steps below use `changed` and no longer
    // `waiting`.
    const changed = trial.keepsOrders ? waiting : accepted('changed', await broker.modifyOrder(waiting, { lmtPrice }));
    // Read back from the broker, since an accepted change doesn't prove the new price. An order
    // that isn't found has no price and fails as well.
    const price = (await broker.getOrder(changed))?.order.lmtPrice;
    if (!price?.eq(lmtPrice)) throw new Error(`The limit price is ${price?.toFixed()}, and should be ${lmtPrice.toFixed()}`);
    if (!(await listOpen()).includes(changed)) throw new Error('The order is not among the open ones');
    accepted('cancelled', await broker.cancelOrder(changed));

    // When the money is named, the quantity has to be marked as unset, or the default in `place`
    // would send both.
    const amount = trial.buysForMoney ? { totalQuantity: UNSET_DECIMAL, cashQty: new Decimal(20) } : { totalQuantity };
    const order = copyOrder({ action: 'BUY', orderType: 'MKT', tif: 'GTC', ...amount });
    const exits = { takeProfit: { price: priceAt('1.2').toFixed() }, stopLoss: { price: priceAt('0.8').toFixed() } };
    // Undefined means that the broker takes the exits with this order. Any text means that it is
    // bought without them, and that no exits are expected afterwards.
    const refusal = trial.addsToPosition
      ? 'this trial is about the position'
      : abilityProblem(broker.orderAbilities?.(contract) ?? [], { contract, order, tpsl: exits });
    if (refusal !== undefined) console.log(`       without exits: ${refusal}`);
    const bought = await place('market order', order, refusal === undefined ? exits : undefined);
    // Asks up to 20 times with half a second between, so about ten seconds and the time of the
    // requests. The state is read once more below, and anything but Filled ends the trial.
    for (let tries = 0; tries < 20 && (await broker.getOrder(bought))?.orderState.status !== 'Filled'; tries += 1) await pause(500);
    const filled = await broker.getOrder(bought);
    if (filled?.orderState.status !== 'Filled') throw new Error(`The market order is ${filled?.orderState.status}`);
    console.log(`       filled: ${filled.order.filledQuantity.toFixed()} at ${filled.avgFillPrice}`);

    // Reads the list anew at each call, so it shows what is open at that moment.
    const left = async () => (await listOpen()).filter((orderId) => !openBefore.has(orderId));
    const waitingExits = (await readOpen()).filter(({ orderId }) => !openBefore.has(orderId));
    if (refusal === undefined && waitingExits.length === 0) throw new Error('No exit waits at the broker');
    const [firstExit] = waitingExits;
    // Only remembered of exchanges: for all that was bought, also where the fee is taken in the coin.
    if (firstExit)
      console.log(`       exits for ${firstExit.order.totalQuantity.toFixed()}, after a fee of ${filled.coinFee ?? '0'} coins`);
    for (const [index, { orderId }] of waitingExits.entries()) {
      accepted('exit cancelled', await broker.cancelOrder(orderId));
      if (index > 0) continue;
      // Checked after the first cancellation only. If the second of two exits names the first in
      // `cancelledWith`, none should be left; if it doesn't, one should. The number is compared,
      // not the ids.
      const expected = waitingExits.filter((exit) => exit.orderId !== orderId && !exit.cancelledWith?.includes(orderId));
      if ((await left()).length !== expected.length) throw new Error('Other exits end with it than the engine says');
    }
    if (trial.questionsWithStop !== undefined) {
      const { filledQuantity } = filled.order;
      // A fee taken in the coin can leave less than was ordered, so this starts from what was
      // filled and rounds down: 0.00039 with a step of 0.0001 gives 0.0003. Rounding up could
      // offer more than is held.
      const quantity = roundDown(filledQuantity, details?.['sizeIncrement'] ?? 1);
      const stop = await place('stop', { action: 'SELL', orderType: 'STP', auxPrice: priceAt('0.8'), totalQuantity: quantity });
      if (!(await listOpen()).includes(stop)) throw new Error('The stop is not among the open orders');
      // Asked through a client of its own while the stop still waits; after the cancellation there
      // would be nothing to find.
      await printAnswers(await connectToExchange(engineConfigOf(trial)), trial.questionsWithStop);
      accepted('stop cancelled', await broker.cancelOrder(stop));
    }
    if (trial.addsToPosition) await place('added to the position', order);
    accepted('closed', await broker.closePosition(contract));
    // Covers the whole trial: what was placed since `openBefore` was read must have ended by now,
    // the exits and the stop included.
    if ((await left()).length > 0) throw new Error(`Orders are left: ${(await left()).join(', ')}`);
    if (trial.hasPriceUnits) await tryPriceUnits(broker);
    await trial.tryRemembered?.({ broker, contract, priceAt, totalQuantity }, engineConfigOf(trial));
  } finally {
    // Reached after an error, after the early return for a closed exchange, and when `init` itself
    // fails.
    await broker.close();
  }
}

/**
 * A variable that is empty counts as not set. An error ends only this trial: it is printed and the
 * exit status becomes 1 through `exitCode`, which lets the next ones run, where `process.exit`
 * would stop them.
 */
async function runIfSet(name: string, keys: Record<string, string>, run: () => Promise<void>): Promise<void> {
  const variables = Object.values(keys);
  if (!variables.every((variable) => env[variable])) {
    console.log(`left out ${name}: set ${variables.join(', ')}`);
    return;
  }
  console.log(`trying ${name}`);
  try {
    await run();
    console.log(`ok     ${name}`);
  } catch (error) {
    process.exitCode = 1;
    console.log(`FAILED ${name}: ${errorMessage(error)}`);
  }
}

// Engines wait with timers that keep no process alive.
const alive = setInterval(() => undefined, 1000);
for (const trial of trials) await runIfSet(String(trial.demo['exchange'] ?? trial.preset), trial.keys, () => tryBroker(trial));
// These accounts have no demo check because they are only read; they go through `printAccount` and
// not `tryBroker`.
for (const { exchange, keys, questions } of exchangeAccounts) {
  await runIfSet(exchange, keys, () => printAccount({ exchange, ...valuesOf(keys) }, questions));
}
// The timer would otherwise keep the process running after the last trial.
clearInterval(alive);
