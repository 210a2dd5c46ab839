// For the bench: asks a server every 20 ms from a thread of its own, and tells how long it waited at most.
import { parentPort, workerData } from 'node:worker_threads';
import { requestLoopback } from '@corvask/base/loopback-client.ts';

export interface ProbeReport {
  longestMs: number;
  /** When the one that waits longest has been asked. */
  waitingMs: number;
}

const EVERY_MS = 20;

const url = workerData as string;
const waiting = new Set<number>();
let longestMs = 0;

const waitedSince = (asked: number) => (longestMs = Math.max(longestMs, performance.now() - asked));

setInterval(() => {
  const asked = performance.now();
  waiting.add(asked);
  const ended = () => {
    waiting.delete(asked);
    waitedSince(asked);
  };
  requestLoopback(url).then((answer) => answer.resume().once('close', ended), ended);
}, EVERY_MS);

parentPort?.on('message', () => {
  const [oldest] = waiting;
  const waitingMs = oldest === undefined ? 0 : performance.now() - oldest;
  parentPort?.postMessage({ longestMs: Math.max(longestMs, waitingMs), waitingMs } satisfies ProbeReport, []);
});
