/*
 * Measures how the system behaves on a home filled with years of use, and throws when a limit is
 * passed. For each age a temporary home is filled and the runtime started on it twice. Then a set
 * of API paths is timed, one agent run is started and polled, and paper orders are pushed through
 * a separate trading service on the same home. The figures are printed per home, and start time
 * and memory are judged by their difference from a home of zero years, so that one is measured
 * first.
 */
import { chmod, readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { startRuntime, startUTA } from '../servers.ts';
import { BUSY, writePaperAccount, writeYears } from './old-home.ts';

/** What ten years of busy use may cost beside a fresh home. */
const LIMITS = { startMs: 1000, memoryMB: 300, answerMs: 100, answerKB: 200 };
/**
 * The middle time is taken as index 1 of the sorted times, which is the median for three rounds
 * only. Change both together.
 */
const rounds = 3;
/**
 * Odd, so that one time stands in the middle: of 21 sorted times it is index 10.
 */
const approvals = 21;
/** A long ledger's file follows a while after the answer. */
const settledMs = 3000;

/** An agent of eight steps. */
const agent = `#!/bin/sh
echo '{"type":"system","subtype":"init","session_id":"00000000-0000-4000-8000-999999999999"}'
for step in 1 2 3 4 5 6 7 8; do
  echo '{"type":"assistant","message":{"content":[{"type":"tool_use","id":"t'$step'","name":"Bash","input":{}}]}}'
  echo '{"type":"user","message":{"content":[{"type":"tool_result","tool_use_id":"t'$step'","content":"done"}]}}'
  sleep 1.1
done
echo '{"type":"result","result":"All is well."}'
`;

/** What the open pages ask for; those of the first line again and again. */
const requests = `
  /workspaces /agent-runtime?pageSize=1 /inbox/history?brief=1&limit=100 /inbox/history?brief=1&limit=100&unread=1 /workspaces/agent-requests /issues/${BUSY.wsId}/${BUSY.id}?brief=1 /issues?open=1 /office/floor?brief=1 /office/day
  /schedule /agent-runtime?page=1&pageSize=50 /agent-conversations?page=1&pageSize=50 /agent-status?page=1&pageSize=50
  /news /workspaces/manager?brief=1 /workspaces/departed /workspaces/agents /workspaces/session-takeovers /workspaces/project-setup
  /workspaces/${BUSY.wsId}/git/status /workspaces/${BUSY.wsId}/offboarding?brief=1 /workspaces/${BUSY.wsId}/files?path= /entities /config /tools
`
  .trim()
  .split(/\s+/);

/**
 * Takes all figures for one home. The runtime is declared after the home, so on leaving, also by
 * an error, it is stopped before the home is disposed of.
 */
async function measured(years: number) {
  await using home = await tempHome({ 'bin/claude': agent, 'data/config/trading.json': { mode: 'pro' } });
  await chmod(home.path('bin/claude'), 0o755);
  const written = performance.now();
  writeYears(home.root, years);
  const account = await writePaperAccount(home.root, years);
  const generatedMs = performance.now() - written;
  // The home's own `bin` comes first, so `claude` resolves to the scripted agent before any that
  // is installed.
  const env = { PATH: `${home.path('bin')}:${process.env['PATH']}` };
  const start = async () => {
    const began = performance.now();
    const runtime = await startRuntime(home.root, { env });
    if (runtime.child.exitCode !== null) throw new Error(runtime.output());
    return { runtime, ms: performance.now() - began };
  };
  // The first start on the written home is timed apart, as the takeover. `startMs` comes from the
  // second, which finds what the first left behind.
  const first = await start();
  await first.runtime.stop();
  const { runtime, ms: startMs } = await start();
  await using _ = runtime;
  const memoryMB = await residentMB(runtime.pid);

  const answers: { path: string; ms: number; kB: number }[] = [];
  for (const path of requests) {
    const times: number[] = [];
    let kB = 0;
    for (let round = 0; round < rounds; round += 1) {
      const began = performance.now();
      const answer = await fetch(`${runtime.url}/api${path}`);
      // The body is read before the clock stops, so the time covers the whole transfer and not
      // just the headers.
      kB = (await answer.arrayBuffer()).byteLength / 1000;
      times.push(performance.now() - began);
      if (!answer.ok) throw new Error(`GET ${path}: ${answer.status}`);
    }
    answers.push({ path, ms: times.toSorted((a, b) => a - b)[1]!, kB });
  }

  // The kernel's count only grows from the start of the process, so what the run writes is the
  // difference of two readings.
  const before = await writtenMB(runtime.pid);
  const began = performance.now();
  const started = await fetch(`${runtime.url}/api/workspaces/${BUSY.wsId}/headless`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ prompt: 'What has changed?', agent: 'claude' }),
  });
  const acceptedMs = performance.now() - began;
  const { taskId } = (await started.json()) as { taskId?: string };
  if (taskId === undefined) throw new Error(`The run was refused: ${started.status}`);
  let status = 'running';
  // The scripted agent sleeps eight times 1.1 s, so a run lasts at least 8.8 s. An answer without
  // a status becomes an empty string and ends the loop too.
  while (status === 'running') {
    await delay(500);
    ({ status = '' } = (await (await fetch(`${runtime.url}/api/headless/${taskId}`)).json()) as { status?: string });
  }
  const runMB = (await writtenMB(runtime.pid)) - before;
  // The fields are evaluated in order: `afterMB` is read once the approvals are over, while the
  // runtime is still up.
  return {
    years,
    generatedMs,
    firstMs: first.ms,
    startMs,
    memoryMB,
    answers,
    acceptedMs,
    status,
    runMB,
    approval: await measuredApproval(home.root, account),
    afterMB: await residentMB(runtime.pid),
  };
}

/** A paper order staged, committed and pushed: the median time of the push, and what all three write until its answer and in all. */
async function measuredApproval(home: string, account: string) {
  await using service = await startUTA(home);
  if (service.child.exitCode !== null) throw new Error(service.output());
  const wallet = `/api/trading/uta/${account}/wallet`;
  const order = { nerithId: `${account}|AAPL`, action: 'BUY', orderType: 'MKT', totalQuantity: '1' };
  // Stages, commits and pushes one order, but times the push alone. The hash read from the status
  // names the commit that the push expects to find pending. Anything but a filled order throws, so
  // refused pushes can't pass as quick ones.
  const approve = async () => {
    await service.post(`${wallet}/stage-place-order`, order);
    await service.post(`${wallet}/commit`, { message: 'Buy one more' });
    const { pendingHash } = (await service.get(`${wallet}/status`)).body;
    const began = performance.now();
    const { status, body } = await service.post(`${wallet}/push`, { expectedPendingHash: pendingHash });
    const ms = performance.now() - began;
    if (body.submitted?.[0]?.status !== 'filled') throw new Error(`The order was not filled: ${status} ${JSON.stringify(body)}`);
    return ms;
  };
  await approve(); // warms up
  // Lets the late writes of the warm-up end, or they would be counted with the next order.
  await delay(settledMs);
  const before = await writtenMB(service.pid);
  // This one approval serves twice: its time is the first of the 21, and its writes are read at
  // the answer and again after the wait. `settledKB` therefore includes `answeredKB`.
  const times = [await approve()];
  const answeredKB = ((await writtenMB(service.pid)) - before) * 1000;
  await delay(settledMs);
  const settledKB = ((await writtenMB(service.pid)) - before) * 1000;
  while (times.length < approvals) times.push(await approve());
  return { ms: times.toSorted((x, y) => x - y)[(approvals - 1) / 2]!, answeredKB, settledKB };
}

/**
 * Linux gives VmRSS in kB, so 250000 is shown as 250 MB. Without a match the result is NaN.
 */
const residentMB = async (pid: number) => Number(/VmRSS:\s+(\d+)/.exec(await readFile(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1000;
/**
 * The anchor with the `m` flag matters: the same file has a line `cancelled_write_bytes`, which
 * would match without it.
 */
const writtenMB = async (pid: number) => Number(/^write_bytes: (\d+)/m.exec(await readFile(`/proc/${pid}/io`, 'utf8'))?.[1]) / 1e6;

/** Years of busy use beside a fresh home; `BENCH_YEARS=3` measures those alone. */
export default async function benchYears(): Promise<void> {
  const asked = process.env['BENCH_YEARS'];
  const fresh = await measured(0);
  const homes = [fresh];
  // Unset or empty, the variable gives homes of 1 and 10 years.
  for (const years of asked ? [Number(asked)] : [1, 10]) homes.push(await measured(years));
  const failures: string[] = [];
  for (const home of homes) {
    const slowest = home.answers.toSorted((a, b) => b.ms - a.ms).slice(0, 5);
    const largest = home.answers.toSorted((a, b) => b.kB - a.kB).slice(0, 5);
    const shown = (answers: typeof slowest) =>
      answers.map(({ path, ms, kB }) => `${path} ${ms.toFixed(0)} ms ${kB.toFixed(0)} kB`).join(', ');
    console.log(
      `  ${home.years} years (made in ${(home.generatedMs / 1000).toFixed(0)} s, taken over in ${(home.firstMs / 1000).toFixed(1)} s):`,
    );
    console.log(`    start ${home.startMs.toFixed(0)} ms, memory ${home.memoryMB.toFixed(0)} MB, after use ${home.afterMB.toFixed(0)} MB`);
    console.log(`    a run: accepted after ${home.acceptedMs.toFixed(0)} ms, ${home.status}, ${home.runMB.toFixed(2)} MB written`);
    const { ms: pushMs, answeredKB, settledKB } = home.approval;
    console.log(
      `    an approval: pushed in ${pushMs.toFixed(1)} ms, ${answeredKB.toFixed(0)} kB written by then, ${settledKB.toFixed(0)} kB with what follows`,
    );
    console.log(`    slowest: ${shown(slowest)}`);
    console.log(`    largest: ${shown(largest)}`);
    // Start and memory count only as growth over the fresh home: with 900 ms there, 2100 ms is
    // 1200 ms later and fails the limit of 1000. The fresh home itself differs by 0. Answers below
    // are held to fixed limits, in the fresh home too.
    if (home.startMs - fresh.startMs > LIMITS.startMs)
      failures.push(`${home.years} years start ${(home.startMs - fresh.startMs).toFixed(0)} ms later`);
    if (home.afterMB - fresh.afterMB > LIMITS.memoryMB)
      failures.push(`${home.years} years take ${(home.afterMB - fresh.afterMB).toFixed(0)} MB more`);
    for (const { path, ms, kB } of home.answers) {
      if (ms > LIMITS.answerMs || kB > LIMITS.answerKB)
        failures.push(`${home.years} years: GET ${path} takes ${ms.toFixed(0)} ms, ${kB.toFixed(0)} kB`);
    }
  }
  // Thrown only after the loop, so the figures of all homes are printed and all failures are told
  // at once.
  if (failures.length > 0) throw new Error(failures.join('\n  '));
}
