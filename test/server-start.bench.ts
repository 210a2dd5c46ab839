import { median, startMeasured } from './measured-server.ts';

const rounds = 21;
const bare = {
  script: "import { createServer } from 'node:http'; createServer((_, answer) => answer.end('{}')).listen(process.env.PORT, '127.0.0.1');",
};
const servers = [
  { name: 'bare node:http server', what: bare, path: '/', limit: 1 },
  { name: 'runtime', what: 'nerith', path: '/api/version', limit: 4 },
  { name: 'account service', what: 'uta', path: '/__uta/health', limit: 2.5 },
  { name: 'connector service', what: 'connector', path: '/__connector/health', limit: 2.5 },
] as const;

/** From the start of a process to its first answer, on an empty home. */
export default async function benchStart(): Promise<void> {
  const times = servers.map((): number[] => []);
  // They take turns, so that whatever else the machine does meets all. The first two rounds let the platform keep compiled code.
  for (let round = -2; round < rounds; round += 1) {
    for (const [index, { what, path }] of servers.entries()) {
      await using server = await startMeasured(what, path);
      if (round >= 0) times[index]?.push(server.startMs);
    }
  }
  const [base = Number.NaN] = times.map(median);
  const failures: string[] = [];
  for (const [index, { name, limit }] of servers.entries()) {
    const ms = median(times[index] ?? []);
    const factor = ms / base;
    console.log(`  ${name}: ${ms.toFixed(0)} ms to the first answer, factor ${factor.toFixed(2)} (at most ${limit})`);
    if (factor > limit) failures.push(`the ${name} takes ${factor.toFixed(2)} times as long to start as a bare server (at most ${limit})`);
  }
  if (failures.length > 0) throw new Error(failures.join('; '));
}
