import { chmod, readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { startRuntime } from '../servers.ts';
import { BUSY, writeYears } from './old-home.ts';

/** What ten years of busy use may cost beside a fresh home. */
const LIMITS = { startMs: 1000, memoryMB: 300, answerMs: 100, answerKB: 200 };
const rounds = 3;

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
  /workspaces /agent-runtime?pageSize=1 /inbox/history?brief=1&limit=100 /inbox/history?brief=1&limit=100&unread=1 /workspaces/agent-requests /issues/${BUSY.wsId}/${BUSY.id} /issues?open=1 /office/floor /office/day
  /schedule /agent-runtime?page=1&pageSize=50 /agent-conversations?page=1&pageSize=50 /agent-status?page=1&pageSize=50
  /news /workspaces/manager /workspaces/departed /workspaces/agents /workspaces/session-takeovers /workspaces/project-setup
  /workspaces/${BUSY.wsId}/git/status /workspaces/${BUSY.wsId}/offboarding /workspaces/${BUSY.wsId}/files?path= /entities /config /tools
`
  .trim()
  .split(/\s+/);

async function measured(years: number) {
  await using home = await tempHome({ 'bin/claude': agent });
  await chmod(home.path('bin/claude'), 0o755);
  const written = performance.now();
  writeYears(home.root, years);
  const generatedMs = performance.now() - written;
  const env = { PATH: `${home.path('bin')}:${process.env['PATH']}` };
  const start = async () => {
    const began = performance.now();
    const runtime = await startRuntime(home.root, { env });
    if (runtime.child.exitCode !== null) throw new Error(runtime.output());
    return { runtime, ms: performance.now() - began };
  };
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
      kB = (await answer.arrayBuffer()).byteLength / 1000;
      times.push(performance.now() - began);
      if (!answer.ok) throw new Error(`GET ${path}: ${answer.status}`);
    }
    answers.push({ path, ms: times.toSorted((a, b) => a - b)[1]!, kB });
  }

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
  while (status === 'running') {
    await delay(500);
    ({ status = '' } = (await (await fetch(`${runtime.url}/api/headless/${taskId}`)).json()) as { status?: string });
  }
  const runMB = (await writtenMB(runtime.pid)) - before;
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
    afterMB: await residentMB(runtime.pid),
  };
}

const residentMB = async (pid: number) => Number(/VmRSS:\s+(\d+)/.exec(await readFile(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1000;
const writtenMB = async (pid: number) => Number(/^write_bytes: (\d+)/m.exec(await readFile(`/proc/${pid}/io`, 'utf8'))?.[1]) / 1e6;

/** Years of busy use beside a fresh home; `BENCH_YEARS=3` measures those alone. */
export default async function benchYears(): Promise<void> {
  const asked = process.env['BENCH_YEARS'];
  const fresh = await measured(0);
  const homes = [fresh];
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
    console.log(`    slowest: ${shown(slowest)}`);
    console.log(`    largest: ${shown(largest)}`);
    if (home.startMs - fresh.startMs > LIMITS.startMs)
      failures.push(`${home.years} years start ${(home.startMs - fresh.startMs).toFixed(0)} ms later`);
    if (home.afterMB - fresh.afterMB > LIMITS.memoryMB)
      failures.push(`${home.years} years take ${(home.afterMB - fresh.afterMB).toFixed(0)} MB more`);
    for (const { path, ms, kB } of home.answers) {
      if (ms > LIMITS.answerMs || kB > LIMITS.answerKB)
        failures.push(`${home.years} years: GET ${path} takes ${ms.toFixed(0)} ms, ${kB.toFixed(0)} kB`);
    }
  }
  if (failures.length > 0) throw new Error(failures.join('\n  '));
}
