import { once } from 'node:events';
import { processStartedAt } from '@corvask/base/process-identity.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { expect, test } from 'vitest';
import { sessionProcessStop } from './process-stop.ts';

test.skipIf(process.platform === 'win32')('ends what an agent left behind when it ended by itself', async () => {
  const agent = spawnChild('sh', ['-c', 'sleep 60 & echo $!; read line'], { detached: true, stdio: ['pipe', 'pipe', 'inherit'] });
  const left = Number(String((await once(agent.stdout, 'data'))[0]));
  const stop = sessionProcessStop(agent.pid!, 500);
  agent.stdin.end('\n');
  await once(agent, 'exit');
  expect(processStartedAt(left)).toBeDefined();
  const first = stop();
  expect(stop()).toBe(first);
  await first;
  expect(processStartedAt(left)).toBeUndefined();
  await stop();
});
