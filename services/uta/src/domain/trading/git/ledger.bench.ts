// Trading must feel the same after years of it: what an order costs may not grow with the ledger.
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { JsonLinesWriter } from '@corvask/base/json-lines.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { MockBroker } from '../brokers/mock/mock-broker.ts';
import { UnifiedTradingAccount } from '../unified-trading-account.ts';
import { openLedgerFile } from './ledger-file.ts';

const sizes = [10, 1000, 5000] as const;
const rounds = 200;
const longestPauseMs = 10;

/** The median time of each call in milliseconds. They take turns, so that a busy disk slows all of them. */
async function medians(...calls: (() => unknown)[]): Promise<number[]> {
  const times = calls.map((): number[] => []);
  for (let round = 0; round < rounds; round += 1) {
    for (const [index, call] of calls.entries()) {
      const started = performance.now();
      await call();
      times[index]?.push(performance.now() - started);
    }
  }
  return times.map((all) => all.toSorted((x, y) => x - y)[rounds / 2] ?? Number.NaN);
}

async function openAccount(id: string, home: string) {
  const ledger = await openLedgerFile(id, home);
  const account = new UnifiedTradingAccount(new MockBroker({ id }), { ledger, log: { info: () => undefined, warn: console.warn } });
  await account.waitForConnect();
  const order = async () => {
    account.stagePlaceOrder({ nerithId: `${id}|AAPL`, action: 'BUY', orderType: 'MKT', totalQuantity: '1' });
    await account.push(account.commit('Buy one more').hash);
  };
  return { account, order };
}

export default async function ledgerBench(): Promise<void> {
  await using home = await tempHome();
  const line = new JsonLinesWriter(home.path('line.jsonl'), { sync: true });
  const flushLine = () => line.append({ text: 'x'.repeat(1000) });
  const warmUp = await openAccount('warm-up', home.root);
  await medians(warmUp.order, flushLine);
  await warmUp.account.close();

  const { account, order } = await openAccount('bench', home.root);
  const loop = monitorEventLoopDelay({ resolution: 1 });
  const results = [];
  for (const commits of sizes) {
    while (account.git.commitCount < commits) await order();
    let [push = 0, flushedLine = 0, pause = Infinity] = [];
    // A busy machine can stop any process for a while. What the code itself causes is there every time.
    for (let attempt = 0; attempt < 3 && pause > longestPauseMs; attempt += 1) {
      loop.reset();
      loop.enable();
      [push = 0, flushedLine = 0] = await medians(order, flushLine);
      loop.disable();
      pause = loop.max / 1e6;
    }
    const [status = 0, positions = 0, log = 0] = await medians(
      () => account.status(),
      () => account.getPositions(),
      () => account.log(),
    );
    results.push({ commits, push, flushedLine, pause, status, positions, log });
  }
  await account.close();
  console.table(results.map((row) => Object.fromEntries(Object.entries(row).map(([name, value]) => [name, Number(value.toFixed(3))]))));

  const [short, , long] = results;
  if (short === undefined || long === undefined) throw new Error('nothing was measured');
  const failures = [
    long.push > 2 * short.push && `an order costs ${(long.push / short.push).toFixed(1)} times as much in a long ledger (at most 2)`,
    ...results.flatMap(({ commits, push, flushedLine, pause }) => [
      push > 5 * flushedLine && `an order at ${commits} commits costs ${(push / flushedLine).toFixed(1)} flushed lines (at most 5)`,
      pause > longestPauseMs && `at ${commits} commits the process stood still for ${pause.toFixed(1)} ms (at most ${longestPauseMs})`,
    ]),
    // Below a twentieth of a millisecond the clock says more than the code.
    ...(['status', 'positions', 'log'] as const).map(
      (read) => long[read] > Math.max(0.05, 2 * short[read]) && `reading the ${read} takes longer in a long ledger`,
    ),
  ].filter((failure) => failure !== false);
  if (failures.length > 0) throw new Error(failures.join('; '));
}
