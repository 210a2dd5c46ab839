// Trading must feel the same after years of it: what an order costs may not grow with the ledger.
import { systemClock } from '@corvask/base/clock.ts';
import { JsonLinesWriter } from '@corvask/base/json-lines.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { accountDir } from '#src/core/account-dir.ts';
import { MockBroker } from '../brokers/mock/mock-broker.ts';
import { UnifiedTradingAccount } from '../unified-trading-account.ts';
import { openLedgerFile } from './ledger-file.ts';
import { placeOperation, pushAll, simulatedLedger } from './simulated-ledger-fixture.ts';

const sizes = [10, 1000, 5000] as const;
const rounds = 200;
const maxPauseMs = 10;
/** Another process can slow this one down for a while. What the code itself causes is there every time. */
const attempts = 5;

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

/** The longest time in milliseconds for which the work kept the event loop; time that other processes took does not count. */
async function longestPause(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = process.threadCpuUsage();
  let working = true;
  const look = () => {
    const { user, system } = process.threadCpuUsage(last);
    last = process.threadCpuUsage();
    longest = Math.max(longest, (user + system) / 1000);
    if (working) setImmediate(look);
  };
  look();
  await work();
  working = false;
  return longest;
}

async function openAccount(home: string, commits: number) {
  const id = `after-${commits}`;
  const past = simulatedLedger(new MockBroker());
  while (past.commitCount < commits) await pushAll(past, placeOperation('BUY', 1));
  await writeJson(`${accountDir(id, home)}/commit.json`, past.exportState());

  const ledger = await openLedgerFile(id, home);
  let elapsed = 0;
  const clock = { ...systemClock, elapsed: () => (elapsed += 10_000) }; // equal questions share an answer for some seconds
  const account = new UnifiedTradingAccount(new MockBroker({ id }), { ledger, clock, log: { info: () => undefined, warn: console.warn } });
  await account.connection.connect();
  const order = async () => {
    account.stagePlaceOrder({ nerithId: `${id}|AAPL`, action: 'BUY', orderType: 'MKT', totalQuantity: '1' });
    await account.push(account.commit('Buy one more').hash);
  };
  return { commits, account, order };
}

type Account = Awaited<ReturnType<typeof openAccount>>;

async function measure({ commits, account, order }: Account, flushLine: () => Promise<void>) {
  const [push = 0, flushedLine = 0] = await medians(order, flushLine);
  const pause = await longestPause(() => medians(order));
  const [status = 0, positions = 0, log = 0] = await medians(
    () => account.git.status(),
    () => account.reader.getPositions(),
    () => account.git.log(),
  );
  return { commits, push, flushedLine, pause, status, positions, log };
}

type Measured = Awaited<ReturnType<typeof measure>>;

function failuresOf(results: Measured[]): string[] {
  const [short, , long] = results;
  if (short === undefined || long === undefined) return ['nothing was measured'];
  return [
    long.push > 2 * short.push && `an order costs ${(long.push / short.push).toFixed(1)} times as much in a long ledger (at most 2)`,
    ...results.flatMap(({ commits, push, flushedLine, pause }) => [
      push > 5 * flushedLine && `an order at ${commits} commits costs ${(push / flushedLine).toFixed(1)} flushed lines (at most 5)`,
      pause > maxPauseMs && `at ${commits} commits the process stood still for ${pause.toFixed(1)} ms (at most ${maxPauseMs})`,
    ]),
    // Below a twentieth of a millisecond the clock says more than the code.
    ...(['status', 'positions', 'log'] as const).map(
      (read) => long[read] > Math.max(0.05, 2 * short[read]) && `reading the ${read} takes longer in a long ledger`,
    ),
  ].filter((failure) => failure !== false);
}

export default async function ledgerBench(): Promise<void> {
  await using home = await tempHome();
  const line = new JsonLinesWriter(home.path('line.jsonl'), { sync: true });
  const flushLine = () => line.append({ text: 'x'.repeat(1000) });
  const accounts: Account[] = [];
  for (const commits of sizes) accounts.push(await openAccount(home.root, commits));
  await medians(...accounts.map(({ order }) => order), flushLine); // warms up

  let failures: string[] = [];
  for (let attempt = 0; attempt === 0 || (attempt < attempts && failures.length > 0); attempt += 1) {
    const results: Measured[] = [];
    for (const account of accounts) results.push(await measure(account, flushLine));
    console.table(results.map((row) => Object.fromEntries(Object.entries(row).map(([name, value]) => [name, Number(value.toFixed(3))]))));
    failures = failuresOf(results);
  }
  for (const { account } of accounts) await account.close();
  if (failures.length > 0) throw new Error(failures.join('; '));
}
