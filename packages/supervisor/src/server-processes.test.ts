import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { mkdir, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test, vi } from 'vitest';
import { startFlagWatcher } from './restart-flags.ts';
import { ServerProcesses } from './server-processes.ts';

const healthy = `require('node:http').createServer((q, r) => r.end('{"project":"own"}')).listen(+process.argv[1], '127.0.0.1')`;

async function servers(program = healthy, node = process.execPath) {
  const [port] = await freePorts(1);
  const lines: string[] = [];
  const pids: number[] = [];
  const onRuntimeExit = vi.fn<(message: string) => void>();
  const start = () => {
    const child = spawn(node, ['-e', program, String(port)], { stdio: 'ignore' });
    pids.push(child.pid ?? 0);
    return child;
  };
  const clock = manualClock();
  const url = `http://127.0.0.1:${port}`;
  const processes = new ServerProcesses({
    spawn: { uta: start, connector: start, nerith: start },
    uta: { baseUrl: url, project: 'own' },
    connector: { baseUrl: url, project: 'own' },
    nerith: { baseUrl: url, project: 'own' },
    log: (line) => lines.push(line),
    onRuntimeExit,
    clock,
  });
  return { processes, clock, lines, pids, onRuntimeExit, url, [Symbol.asyncDispose]: () => processes.stopAll() };
}

test('flags bring the account service in line with the newest mode, one restart at a time', async () => {
  await using it = await servers();
  await it.processes.reconcileUTA('lite');
  expect(it.pids).toHaveLength(0);
  await it.processes.reconcileUTA('pro');
  expect(it.lines).toEqual(['[guardian] trading mode pro — starting UTA', '[guardian] UTA online']);
  await Promise.all([it.processes.reconcileUTA('pro'), it.processes.reconcileUTA('readonly'), it.processes.reconcileUTA('lite')]);
  expect(it.processes.isRunning('uta')).toBe(false);
  expect(it.lines.filter((line) => line.includes('exited unexpectedly'))).toEqual([]);
});

test('a connector service that is switched off does not stay on when it was about to start', async () => {
  await using it = await servers();
  const { processes } = it;
  await Promise.all([processes.reconcileConnector(true), processes.reconcileConnector(true), processes.reconcileConnector(false)]);
  expect([it.pids.length, processes.isRunning('connector')]).toEqual([1, false]);
  await processes.reconcileConnector(true);
  expect(processes.isRunning('connector')).toBe(true);
});

test('only an end that nobody asked for is told, and only the runtime takes the rest with it', async () => {
  await using it = await servers();
  const uta = it.processes.start('uta');
  uta.kill('SIGKILL');
  await eventually(() =>
    expect(it.lines).toContain('[guardian] UTA exited unexpectedly code=null signal=SIGKILL — trading offline, app stays up'),
  );
  expect(it.onRuntimeExit).not.toHaveBeenCalled();
  it.processes.start('nerith').kill('SIGKILL');
  await eventually(() => expect(it.onRuntimeExit).toHaveBeenCalledWith('Nerith exited unexpectedly code=null signal=SIGKILL'));
});

test('a runtime that tells what it is doing is waited for beyond any limit, and another one is given up', async () => {
  const ready = "globalThis.answers = (globalThis.answers ?? 0) + 1; if (answers > 35) return r.end('{}')";
  const busy = (body: string) =>
    `require('node:http').createServer((q, r) => { ${ready}; r.statusCode = 503; r.end('${body}') }).listen(+process.argv[1], '127.0.0.1')`;
  await using working = await servers(busy('{"starting":"Reading the runs"}'));
  working.processes.start('nerith');
  await eventually(() => callLoopback(working.url));
  expect(await working.processes.waitFor('nerith', 3000)).toBe(true);
  expect(working.lines).toEqual(['Reading the runs ...']);
  await using silent = await servers(busy('{}'));
  silent.processes.start('nerith');
  expect(await silent.processes.waitFor('nerith', 300)).toBe(false);
});

test('a runtime that is slow to answer each question is ready all the same', async () => {
  const slow = "require('node:http').createServer((q, r) => setTimeout(() => r.end('{}'), 1200)).listen(+process.argv[1], '127.0.0.1')";
  await using it = await servers(slow);
  it.processes.start('nerith');
  expect(await it.processes.waitFor('nerith', 20_000)).toBe(true);
});

test('a runtime that answers nobody is told of, and told of again when it does', async () => {
  await using it = await servers("require('node:http').createServer((q, r) => r.end()).listen(+process.argv[1], '127.0.0.1')");
  const { processes, lines } = it;
  const runtime = processes.start('nerith');
  expect(await processes.waitFor('nerith', 10_000)).toBe(true);
  void processes.watchNerith({ silenceMs: 300 });
  expect([processes.states().nerith, processes.detail()]).toEqual(['ready', undefined]);
  runtime.kill('SIGSTOP');
  await eventually(() => expect(processes.states().nerith).toBe('silent'));
  expect(processes.detail()).toContain('brivora server stop');
  runtime.kill('SIGCONT');
  await eventually(() => expect(lines.at(-1)).toMatch(/^Brivora answers again/));
  expect([lines.length, processes.states().nerith]).toEqual([2, 'ready']);
});

test('a runtime that goes on answering nobody is killed, as nobody may be there to do so', async () => {
  await using it = await servers();
  const runtime = it.processes.start('nerith');
  expect(await it.processes.waitFor('nerith', 10_000)).toBe(true);
  void it.processes.watchNerith({ silenceMs: 300, maxSilences: 3 });
  runtime.kill('SIGSTOP');
  await eventually(() => expect(it.onRuntimeExit).toHaveBeenCalledWith('Nerith exited unexpectedly code=null signal=SIGKILL'));
});

test('a service that has died is started again as the owner wants it, also when it dies while it starts', async () => {
  await using it = await servers('process.exit(1)');
  const [uta, connector] = [vi.fn<() => void>(), vi.fn<() => void>()];
  it.processes.setReconcilers({ uta, connector });
  await it.processes.reconcileUTA('pro');
  it.processes.start('connector');
  await eventually(() => expect(it.clock.waiting()).toHaveLength(2));
  await it.clock.advance(5000);
  expect([uta.mock.calls.length, connector.mock.calls.length]).toEqual([1, 1]);
  await it.processes.reconcileUTA('pro');
  await eventually(() => expect(it.clock.waiting()).toEqual([10_000]));
  await it.processes.reconcileUTA('lite');
  expect(it.clock.waiting()).toEqual([]);
});

test('a service that cannot even be started is tried again', async () => {
  await using it = await servers(healthy, '/nowhere/node');
  it.processes.start('uta');
  await eventually(() => expect(it.clock.waiting()).toEqual([5000]));
});

test('a service that was ended cleanly stays away', async () => {
  await using it = await servers(`process.on('SIGTERM', () => process.exit(0)); ${healthy}`);
  const child = it.processes.start('uta');
  await eventually(() => callLoopback(it.url));
  child.kill('SIGTERM');
  await eventually(() => expect(it.processes.isRunning('uta')).toBe(false));
  await delay(20);
  expect(it.clock.waiting()).toEqual([]);
});

test('a stop during a restart starts nothing more', async () => {
  await using it = await servers();
  await it.processes.reconcileUTA('pro');
  const restart = it.processes.reconcileUTA('pro');
  await it.processes.stopAll();
  await restart;
  expect(it.pids).toHaveLength(1);
});

test('restart flags settle before they count, each on its own, and other names do not', async () => {
  await using home = await tempHome({ 'data/control/x': '' });
  const end = new AbortController();
  const uta = vi.fn<() => void>();
  const connector = vi.fn<() => void>();
  startFlagWatcher(home.root, { uta, connector }, end.signal);
  writeFileSync(home.path('data/control/restart-connector.flag.tmp'), '');
  for (let n = 0; n < 10; n += 1) {
    writeFileSync(home.path('data/control/restart-uta.flag'), String(n));
    await delay(60);
  }
  await eventually(() => expect(uta).toHaveBeenCalledTimes(1));
  await writeFile(home.path('data/control/restart-uta.flag'), 'late');
  end.abort();
  await delay(150);
  expect(uta).toHaveBeenCalledTimes(1);
  expect(connector).not.toHaveBeenCalled();
});

test('a restart flag that is written twice within one step of the disk’s clock counts twice', async () => {
  await using home = await tempHome({ 'data/control/x': '' });
  const end = new AbortController();
  const uta = vi.fn<() => void>();
  startFlagWatcher(home.root, { uta, connector: () => undefined }, end.signal);
  const [written, flag] = [home.path('data/control/written'), home.path('data/control/restart-uta.flag')];
  for (let call = 1; call <= 2; call += 1) {
    await writeFile(written, String(call));
    await utimes(written, 1000, 1000);
    await rename(written, flag);
    await eventually(() => expect(uta).toHaveBeenCalledTimes(call));
  }
  end.abort();
});

test.for<[what: string, take: (data: string) => Promise<void>]>([
  ['removed', (data) => rm(data, { recursive: true })],
  ['moved away', (data) => rename(data, `${data}-before`)],
])('restart flags count again after their folder was %s', async ([, take]) => {
  await using home = await tempHome({ 'data/control/x': '' });
  const end = new AbortController();
  const uta = vi.fn<() => void>();
  startFlagWatcher(home.root, { uta, connector: () => undefined }, end.signal);
  await take(home.path('data'));
  await mkdir(home.path('data/control'), { recursive: true });
  for (let call = 1; call <= 2; call += 1) {
    await writeFile(home.path('data/control/restart-uta.flag'), String(call));
    await eventually(() => expect(uta).toHaveBeenCalledTimes(call));
  }
  end.abort();
});
