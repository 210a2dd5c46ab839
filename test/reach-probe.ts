// For the bench: asks a server every 20 ms from a thread of its own, and tells how long it waited at most.
import { Agent, get } from 'node:http';
import { parentPort, workerData } from 'node:worker_threads';

export interface ProbeReport {
  longestMs: number;
  /** When the one that waits longest has been asked. */
  waitingMs: number;
}

const EVERY_MS = 20;
/** As the page that the owner has open: browsers keep up to six connections. */
const CONNECTIONS = 6;
const agent = new Agent({ keepAlive: true, maxSockets: CONNECTIONS });

const url = workerData as string;
const waiting = new Set<number>();
let longestMs = 0;

const ask = () => new Promise<void>((ended) => get(url, { agent }, (answer) => answer.resume().once('close', ended)).on('error', ended));

async function askAndWait(): Promise<void> {
  const asked = performance.now();
  waiting.add(asked);
  await ask();
  waiting.delete(asked);
  longestMs = Math.max(longestMs, performance.now() - asked);
}

await Promise.all(Array.from({ length: CONNECTIONS }, ask));
setInterval(() => void askAndWait(), EVERY_MS);

parentPort?.on('message', () => {
  const [oldest] = waiting;
  const waitingMs = oldest === undefined ? 0 : performance.now() - oldest;
  parentPort?.postMessage({ longestMs: Math.max(longestMs, waitingMs), waitingMs } satisfies ProbeReport, []);
});
