import { median, startMeasured } from './measured-server.ts';

const rounds = 21;
const bare = {
  script: "import { createServer } from 'node:http'; createServer((_, answer) => answer.end('{}')).listen(process.env.PORT, '127.0.0.1');",
};
const servers = [
  { name: 'bare node:http server', what: bare, path: '/', limit: 1 },
  { name: 'runtime', what: 'nerith', path: '/api/version', limit: 5.5 },
  { name: 'account service', what: 'uta', path: '/__uta/health', limit: 3 },
  { name: 'connector service', what: 'connector', path: '/__connector/health', limit: 2.5 },
] as const;

/**
 * From the start of a process to its first answer, on an empty home. What its main thread works until then is judged: how long it waits
 * for a processor and the disk says more of what else the machine does.
 */
export default async function benchStart(): Promise<void> {
  const times = servers.map((): { startMs: number; workMs: number }[] => []);
  // They take turns, so that whatever else the machine does meets all. The first two rounds let the platform keep compiled code.
  for (let round = -2; round < rounds; round += 1) {
    for (const [index, { what, path }] of servers.entries()) {
      await using server = await startMeasured(what, path);
      if (round >= 0) times[index]?.push(server);
    }
  }
  const work = times.map((starts) => median(starts.map(({ workMs }) => workMs)));
  const failures: string[] = [];
  for (const [index, { name, limit }] of servers.entries()) {
    const ms = median((times[index] ?? []).map(({ startMs }) => startMs));
    const workMs = work[index] ?? Number.NaN;
    const factor = workMs / (work[0] ?? Number.NaN);
    console.log(
      `  ${name}: ${ms.toFixed(0)} ms to the first answer, ${workMs.toFixed(0)} of them work, factor ${factor.toFixed(2)} (at most ${limit})`,
    );
    if (factor > limit)
      failures.push(`the ${name} works ${factor.toFixed(2)} times as long for its start as a bare server (at most ${limit})`);
  }
  if (failures.length > 0) throw new Error(failures.join('; '));
}
