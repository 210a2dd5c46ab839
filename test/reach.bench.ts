// Whether anything that agents, pages, files or feeds bring holds up the owner. Each row of a hostile collection runs on a system
// of its own, which is asked for its version all the while.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { chmod, readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { hostileRows, type HostileRow } from './hostile-rows.ts';
import { hostileAgent } from './hostile-agent.ts';
import type { ProbeReport } from './reach-probe.ts';
import { startRuntime, startUTA } from './servers.ts';

const maxWaitMs = 250;
const maxMegabytes = 1024;
const maxStartMs = 5000;
/** After such a wait the owner takes the system for lost. */
const givenUpMs = 15_000;
/** What is asked for may go on after its answer. */
const afterMs = 1000;

export default async function benchReach(): Promise<void> {
  const wanted = process.argv.slice(2).filter((word) => word !== 'reach');
  const failures: string[] = [];
  for (const row of hostileRows) {
    if (wanted.length > 0 && !wanted.some((word) => `${row.name} `.startsWith(`${word} `))) continue;
    const { waitMs, megabytes, busyMs, outcome } = await measure(row);
    const isBad = waitMs > maxWaitMs || megabytes > maxMegabytes;
    if (isBad) failures.push(row.name);
    const wait = waitMs > givenUpMs ? `> ${givenUpMs}` : waitMs.toFixed(0);
    console.log(
      `  ${isBad ? '✗' : '✓'} ${wait.padStart(7)} ms ${megabytes.toFixed(0).padStart(5)} MB ${busyMs.toFixed(0).padStart(6)} ms busy  ${row.name}: ${outcome}`,
    );
  }
  if (failures.length > 0)
    throw new Error(`others waited more than ${maxWaitMs} ms, or memory passed ${maxMegabytes} MB: ${failures.join('; ')}`);
}

async function measure({ prepare, attack, trades = false, request = '/api/version?currentOnly=1' }: HostileRow) {
  const desk = 'workspaces/workspaces/desk';
  await using home = await tempHome({
    [`${desk}/README.md`]: 'A desk',
    [`workspaces/workspaces/lab/README.md`]: 'A lab',
    'bin/claude': hostileAgent,
  });
  await chmod(home.path('bin/claude'), 0o755);
  const workspaces = ['desk', 'lab'].map((id) => ({
    id,
    tag: id,
    template: 'chat',
    dir: home.path('workspaces/workspaces', id),
    createdAt: new Date(0).toISOString(),
  }));
  for (const { dir } of workspaces) execFileSync('git', ['init', '--quiet', dir]);
  await writeJson(home.path('workspaces/workspaces.json'), { version: 1, workspaces });
  await prepare?.({ home: home.path(), desk: home.path(desk) });
  await using accounts = trades ? await startUTA(home.root) : undefined;
  const began = performance.now();
  await using runtime = await startRuntime(home.root, {
    env: { PATH: `${home.path('bin')}:${process.env['PATH']}`, ...(accounts && { BRIVORA_UTA_URL: accounts.url }) },
  });
  const startMs = performance.now() - began;
  const busyBefore = await msWithoutProcessor(runtime.pid);
  const probe = new Worker(new URL('./reach-probe.ts', import.meta.url), { workerData: runtime.url + request });
  const ask = async () => {
    probe.postMessage('', []);
    const [report] = (await once(probe, 'message')) as [ProbeReport];
    return report;
  };
  const call = async (method: string, path: string, json?: unknown) => {
    const { status, body } = await callLoopback(runtime.url + path, { method, ...(json !== undefined && { json }) });
    return { status, body: body as Record<string, unknown> };
  };
  const stage = { ...runtime, desk: home.path(desk), call };
  const end: { outcome?: string } = {};
  let report = await ask(); // the page is open by then
  void attack(stage).then(
    (text) => delay(afterMs).then(() => (end.outcome = text)),
    (error: unknown) => (end.outcome = String(error)),
  );
  while (end.outcome === undefined && report.waitingMs < givenUpMs && runtime.child.exitCode === null) {
    await delay(50);
    report = await ask();
  }
  await probe.terminate();
  const busyMs = (await msWithoutProcessor(runtime.pid)) - busyBefore;
  const megabytes = Math.max(...(await Promise.all([runtime.pid, ...(accounts ? [accounts.pid] : [])].map(maxMegabytesOf))));
  // Who waits for the start waits as well.
  const waitMs = startMs > maxStartMs ? startMs : report.longestMs;
  return { waitMs, megabytes, busyMs, outcome: end.outcome ?? 'the system is lost' };
}

async function maxMegabytesOf(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
  return Number(/VmHWM:\s*(\d+)/.exec(status)?.[1]) / 1024;
}

/** How long the main thread could have gone on and got no processor: on a busy machine the longest wait holds some of that. */
async function msWithoutProcessor(pid: number): Promise<number> {
  const counted = await readFile(`/proc/${pid}/task/${pid}/schedstat`, 'utf8').catch(() => '');
  return Number(counted.split(' ')[1] ?? 0) / 1e6;
}
