import { spawn } from 'node:child_process';
import { cp } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { noteHomePlace } from './home-place.ts';
import { writeJson } from './json-file.ts';
import { processStartedAt } from './process-identity.ts';
import { agentRecordsPath, endAgentsOf } from './started-for-home.ts';

const startSleeper = (env = {}) => spawn('sleep', ['600'], { detached: true, stdio: 'ignore', env: { ...process.env, ...env } }).pid!;

test('agents that a runtime has left are ended, but no process that was given the id of one, and none by a copy of their home', async () => {
  await using home = await tempHome();
  await using copy = await tempHome();
  const [agent, other] = [startSleeper({ BRIVORA_HOME: home.root, BRIVORA_RESUME_ID: 'amber-fox' }), startSleeper()];
  const now = Date.now();
  const records = [
    { pid: agent, requestedAt: now },
    { pid: other, requestedAt: now - 3_600_000, startedAt: now - 3_599_000 },
    { pid: other, requestedAt: now, finishedAt: now },
    { requestedAt: now },
  ];
  await writeJson(agentRecordsPath(home.root), { version: 1, records });
  await noteHomePlace(home.root);
  await cp(home.root, copy.root, { recursive: true });
  const areRunning = () => [agent, other].map((pid) => processStartedAt(pid) !== undefined);
  await endAgentsOf(copy.root, copy.root);
  expect(areRunning()).toEqual([true, true]);
  await endAgentsOf(home.root, home.root);
  expect(areRunning()).toEqual([false, true]);
  process.kill(other);
});
