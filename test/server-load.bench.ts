import { median, megabytesOf, requestsPerSecond, startMeasured } from './measured-server.ts';

const rounds = 31;
const leastRate = 0.6;
/** Reading all settings from their files leaves garbage that is collected once it is quiet again. */
const maxMemory = { '/api/version': 2, '/api/config': 3 };

/** How many requests a second the runtime answers through everything that stands before its routes, and the memory that it has then. */
export default async function benchLoad(): Promise<void> {
  await using runtime = await startMeasured('nerith', '/api/version');
  const failures: string[] = [];
  for (const [path, least] of [
    ['/api/version', leastRate],
    ['/api/config', 0],
  ] as const) {
    const body = await (await fetch(`http://127.0.0.1:${runtime.port}${path}`)).text();
    await using bare = await startMeasured({ script: bareServer(path, body) }, path);
    const turns: { ours: number; plain: number }[] = [];
    // Both are asked in turns and each turn is compared, so that what else the machine does counts least. The first let the platform compile.
    for (let round = -5; round < rounds; round += 1) {
      const turn = { ours: await requestsPerSecond(runtime, path), plain: await requestsPerSecond(bare, path) };
      if (round >= 0) turns.push(turn);
    }
    const [ours, plain, share] = [
      median(turns.map((turn) => turn.ours)),
      median(turns.map((turn) => turn.plain)),
      median(turns.map((turn) => turn.ours / turn.plain)),
    ];
    const memory = megabytesOf(runtime) / megabytesOf(bare);
    console.log(
      `  GET ${path}: ${ours.toFixed(0)} requests a second of work, a bare server with the same answer ${plain.toFixed(0)}: ${(100 * share).toFixed(0)} % (at least ${100 * least} %)`,
    );
    console.log(
      `  memory then: ${megabytesOf(runtime).toFixed(0)} MB, the bare server ${megabytesOf(bare).toFixed(0)} MB, factor ${memory.toFixed(2)} (at most ${maxMemory[path]})`,
    );
    if (share < least) failures.push(`GET ${path} has ${(100 * share).toFixed(0)} % of a bare server's rate`);
    if (memory > maxMemory[path]) failures.push(`under GET ${path} the runtime has ${memory.toFixed(2)} times the memory of a bare server`);
  }
  if (failures.length > 0) throw new Error(failures.join('; '));
}

const bareServer = (path: string, body: string) => `
  import { createAdaptorServer } from '@hono/node-server';
  import { Hono } from 'hono';
  const body = ${body};
  createAdaptorServer({ fetch: new Hono().get('${path}', (c) => c.json(body)).fetch }).listen(process.env.PORT, '127.0.0.1');`;
