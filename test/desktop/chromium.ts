// One headless Chromium for all windows of a shell, driven over a pipe: it ends with the process that started it, however that ends.
import { spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable, type Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { StringDecoder } from 'node:string_decoder';
import { answerPage, protocol } from './sessions.ts';

const switches = [
  '--headless',
  '--no-sandbox',
  '--no-first-run',
  '--no-startup-window',
  '--disable-gpu',
  '--force-device-scale-factor=1',
  '--remote-debugging-pipe',
  '--autoplay-policy=no-user-gesture-required',
  '--allow-file-access-from-files', // the toolkit's pages of files may read one another
  // Hidden windows run at full speed, like those that the owner looks at.
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-extensions',
  '--disable-sync',
];

export type Chromium = Awaited<ReturnType<typeof startChromium>>;

/** With a port of its own (0 for any) tests can join in: see `DevToolsActivePort` in the profile. */
export async function startChromium(profile: string) {
  const port = await listenForPages();
  const args = [
    ...switches,
    '--remote-debugging-port=0',
    `--user-data-dir=${profile}`,
    `--host-resolver-rules=MAP *.localhost:80 127.0.0.1:${port}`,
  ];
  const child = spawn(process.env['CHROMIUM_PATH'] ?? '/usr/bin/chromium', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  const [input, output] = child.stdio.slice(3) as [Writable, Readable];
  const calls = new Map<number, PromiseWithResolvers<unknown>>();
  const targets = new Map<string, EventEmitter>();
  let called = 0;

  const text = new StringDecoder();
  let begun: string[] = [];
  output.on('data', (chunk: Buffer) => {
    const [rest = '', ...following] = text.write(chunk).split('\0');
    begun.push(rest);
    for (const next of following) {
      take(JSON.parse(begun.join('')) as Heard);
      begun = [next];
    }
  });
  function take({ id, sessionId = '', method = '', params, result, error }: Heard): void {
    if (id === undefined) {
      targets.get(sessionId)?.emit(method, params);
      return;
    }
    const call = calls.get(id);
    calls.delete(id);
    if (error) call?.reject(new Error(error.message));
    else call?.resolve(result);
  }
  input.on('error', () => undefined);
  child.on('exit', () => {
    for (const { reject } of calls.values()) reject(new Error('Chromium has ended'));
  });

  function ask<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    const answer = Promise.withResolvers<unknown>();
    calls.set(++called, answer);
    input.write(`${JSON.stringify({ id: called, method, params, sessionId })}\0`);
    return answer.promise as Promise<Result>;
  }

  /** A new window. It tells its events under the names of the debugging protocol. */
  async function openWindow(size: { width: number; height: number }) {
    const { targetId } = await ask<{ targetId: string }>('Target.createTarget', { url: 'about:blank', newWindow: true, ...size });
    const { sessionId } = await ask<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true });
    const events = new EventEmitter();
    targets.set(sessionId, events);
    return {
      id: targetId,
      events,
      call: <Answer = unknown>(command: string, given?: object) => ask<Answer>(command, given, sessionId),
      close() {
        targets.delete(sessionId);
        ask('Target.closeTarget', { targetId }).catch(() => undefined);
      },
    };
  }
  await ask('Target.setDiscoverTargets', { discover: true });
  return { pid: child.pid, ask, openWindow, browserEvents: targets.set('', new EventEmitter()).get('') as EventEmitter };
}
interface Heard {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** Chromium knows no schemes of ours. It has each page and request of app://brivora at http://brivora.localhost instead. */
export const toChromium = (url: string) => url.replace(/^app:\/\/([a-z]+)(?=[/?#]|$)/, 'http://$1.localhost');
export const fromChromium = (url: string) => url.replace(/^http:\/\/([a-z]+)\.localhost(?=[/?#]|$)/, 'app://$1');

async function listenForPages(): Promise<number> {
  const server = createServer((request, response) => {
    const answer = async () => {
      const headers = new Headers();
      for (const [name, value] of Object.entries(request.headersDistinct)) {
        // Requests to such a scheme pass by the part of the browser that says whose they are.
        if (name.startsWith('sec-') || ['host', 'origin', 'connection', 'content-length', 'transfer-encoding'].includes(name)) continue;
        for (const one of value ?? []) headers.append(name, name === 'referer' ? fromChromium(one) : one);
      }
      const url = fromChromium(`http://${request.headers.host}${request.url}`);
      // Of what other pages ask, only that is stopped whose answer they want to read.
      const isForeign = request.headers['sec-fetch-site'] === 'cross-site';
      if (isForeign && (request.headers['sec-fetch-mode'] === 'cors' || request.method === 'OPTIONS')) {
        const scheme = protocol.privileged.find((one) => url.startsWith(`${one.scheme}:`));
        if (!scheme?.privileges?.corsEnabled) throw new Error('Cross origin requests are only supported for other schemes');
      }
      const hasBody = request.method !== 'GET' && request.method !== 'HEAD';
      const body = hasBody ? Buffer.concat(await request.toArray()) : null;
      const {
        status,
        statusText,
        headers: answered,
        body: content,
      } = await answerPage(new Request(url, { method: request.method ?? '', headers, body }));
      response.statusMessage = statusText;
      response.writeHead(
        status,
        [...answered, ...(isForeign ? [['access-control-allow-origin', '*'] as const] : [])].flatMap(([name, value]) => [
          name,
          name === 'location' ? toChromium(value) : value,
        ]),
      );
      if (content === null) response.end();
      else await pipeline(Readable.fromWeb(content), response);
    };
    answer().catch(() => response.destroy());
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}
