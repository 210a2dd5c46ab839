import { execFile } from 'node:child_process';
import { resolve } from 'node:path';
import { Writable } from 'node:stream';
import { promisify } from 'node:util';
import { median, megabytesOf, requestsPerSecond, startMeasured, type MeasuredServer } from './measured-server.ts';

const rounds = 11;
const leastShare = 0.9;
const maxGrowth = 100;
const maxStatus = 2.5;

/** What the owner waits for beside the system itself: the page for all of his systems, and the question whether one runs. */
export default async function benchLauncher(): Promise<void> {
  const failures: string[] = [];
  const check = (holds: boolean, text: string) => {
    console.log(`  ${text}`);
    if (!holds) failures.push(text);
  };

  await using system = await startMeasured({ script: systemScript }, '/');
  await using relay = await startMeasured({ script: relayScript(system) }, '/relay/v1/status');
  await using surface = await startMeasured({ script: surfaceScript(system) }, '/');
  const origin = `http://127.0.0.1:${relay.port}`;
  const body = JSON.stringify({ machine: 'local', project: 'a' });
  const connected = await fetch(`${origin}/relay/v1/connect`, { method: 'POST', headers: { origin }, body });
  if (!connected.ok) throw new Error(await connected.text());

  const compare = async (measure: (server: MeasuredServer) => Promise<number>) => {
    const turns: [relay: number, surface: number][] = [];
    for (let round = -2; round < rounds; round += 1) {
      const turn: [number, number] = [await measure(relay), await measure(surface)];
      if (round >= 0) turns.push(turn);
    }
    const [ours, other] = [median(turns.map(([first]) => first)), median(turns.map(([, second]) => second))];
    const share = median(turns.map(([first, second]) => first / second));
    return { share, text: `${ours.toFixed(0)}, the proxy of agents' pages ${other.toFixed(0)}: ${(100 * share).toFixed(0)} %` };
  };
  const requests = await compare((server) => requestsPerSecond(server, '/api/small'));
  check(requests.share >= leastShare, `requests a second of work through the relay: ${requests.text} (at least ${100 * leastShare} %)`);
  const before = megabytesOf(relay);
  const download = await compare(megabytesPerSecond);
  check(download.share >= leastShare, `MB a second of a 1 GB answer: ${download.text} (at least ${100 * leastShare} %)`);
  const growth = megabytesOf(relay) - before;
  check(growth <= maxGrowth, `they leave ${growth.toFixed(0)} MB more in the relay's memory (at most ${maxGrowth})`);

  const factors: number[] = [];
  for (let round = -2; round < rounds; round += 1) {
    const ours = await timeOf(resolve('bin/brivora'), ['server', 'status', '--json']);
    const bare = await timeOf(process.execPath, ['-e', '0']);
    if (round >= 0) factors.push(ours / bare);
  }
  const factor = median(factors);
  check(factor <= maxStatus, `server status takes ${factor.toFixed(2)} times as long as an empty program (at most ${maxStatus})`);
  if (failures.length > 0) throw new Error(failures.join('; '));
}

async function timeOf(file: string, args: readonly string[]): Promise<number> {
  const began = performance.now();
  await promisify(execFile)(file, args);
  return performance.now() - began;
}

async function megabytesPerSecond({ port }: MeasuredServer): Promise<number> {
  const began = performance.now();
  const { body } = await fetch(`http://127.0.0.1:${port}/api/large`);
  let length = 0;
  const count = new Writable({
    write(data: Buffer, _, done) {
      length += data.length;
      done();
    },
  });
  await body?.pipeTo(Writable.toWeb(count));
  if (length !== 1e9) throw new Error(`the answer had ${length} bytes`);
  return length / 1000 / (performance.now() - began);
}

const systemScript = `
  import { createServer } from 'node:http';
  import { Readable } from 'node:stream';
  const piece = Buffer.alloc(100_000);
  const answers = { '/api/auth/status': { authed: true, tokenConfigured: false }, '/api/nerith-project': { project: { id: 'id' } } };
  createServer((incoming, outgoing) => {
    if (incoming.url === '/api/large') {
      outgoing.writeHead(200, { 'content-length': 1e9 });
      Readable.from(Array.from({ length: 10_000 }, () => piece)).pipe(outgoing);
    } else {
      const text = JSON.stringify(answers[incoming.url] ?? {});
      outgoing.writeHead(200, { 'content-length': text.length }).end(text);
    }
  }).listen(process.env.PORT, '127.0.0.1');`;

const relayScript = ({ port }: MeasuredServer) => `
  import { WebRelay } from './packages/cli/src/web-relay.ts';
  const runtime = { class: 'running', webEndpoint: 'http://127.0.0.1:${port}', components: {} };
  const projects = [{ key: 'a', id: 'id', displayName: 'A', home: '/a', port: ${port}, available: true, runtime }];
  const machine = { key: 'local', displayName: 'Here', projects, capabilities: {}, connection: 'local', issue: null };
  await new WebRelay({ env: {}, port: Number(process.env.PORT), inspectLocal: async () => ({ machine }) }).listen();`;

const surfaceScript = ({ port }: MeasuredServer) => `
  import { createServer } from 'node:http';
  import { proxyHarnessSurface } from './src/webui/surface-proxy.ts';
  const target = { host: '127.0.0.1', port: ${port} };
  createServer((incoming, outgoing) => void proxyHarnessSurface(incoming, outgoing, target)).listen(process.env.PORT, '127.0.0.1');`;
