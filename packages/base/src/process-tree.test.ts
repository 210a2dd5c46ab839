/*
 * Starts real shell process trees, ends them through `terminateProcessTree`, and looks up start
 * times before and after to see which processes still run.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { processStartedAt } from './process-identity.ts';
import { terminateProcessTree } from './process-tree.ts';

/** Starts a shell script that prints ids of processes, one a line, and gives its own id followed by those. */
async function start(script: string, lines: number): Promise<number[]> {
  // Detached, the shell leads its own group and session, by which children that outlived it are
  // still found.
  const child = spawn('bash', ['-c', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  let output = '';
  // A chunk may hold part of a line: for two ids it reads until "12\n34\n" splits into three
  // pieces.
  while (output.split('\n').length <= lines) output += String((await once(child.stdout, 'data'))[0]);
  return [child.pid!, ...output.trim().split('\n').map(Number)];
}

const running = (pids: number[]) => pids.filter((pid) => processStartedAt(pid) !== undefined);

test.skipIf(process.platform === 'win32').for([
  ['a child and its child', 'sleep 60 & echo $!; (sleep 60 & echo $!; wait) & wait', 2],
  ['a process that ignores the request', 'trap "" TERM; bash -c \'trap "" TERM; echo $$; while :; do sleep 0.05; done\' & wait; wait', 1],
  ['a child that moved to a session of its own', "setsid bash -c 'echo $$; exec sleep 60' & wait", 1],
  ['children whose parent has ended', 'sleep 60 & echo $!; exit', 1],
] as const)('ends %s', async ([, script, lines]) => {
  const pids = await start(script, lines);
  // Not all need to run here: in the last case the shell itself exits after its echo.
  expect(running(pids).length).toBeGreaterThan(0);
  await terminateProcessTree(pids[0]!, { graceMs: 150, forceMs: 2000 });
  expect(running(pids)).toEqual([]);
});

test.skipIf(process.platform === 'win32')('leaves a process alone that was given the id of one found before', async () => {
  const pids = await start('sleep 60 & echo $!; wait', 1);
  // The recorded start time 1 differs from the real one, so neither the shell nor its child is
  // signalled.
  await terminateProcessTree(pids[0]!, { startTimes: new Map([[pids[0]!, 1]]) });
  // A signal sent by mistake would need a moment to show.
  await delay(20);
  expect(running(pids)).toEqual(pids);
  await terminateProcessTree(pids[0]!);
});
