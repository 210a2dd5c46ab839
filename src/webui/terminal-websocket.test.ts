import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { WebSocket } from 'ws';
import { openLoginSessions } from '../services/auth/login-sessions.ts';
import { attachWorkspacesWS } from './terminal-websocket.ts';
import { answerUpgrades } from './websocket-upgrades.ts';
import { readWebSettings } from './web-settings.ts';

const terminals: Omit<Parameters<typeof attachWorkspacesWS>[0]['workspaces'], 'isShuttingDown'> = {
  config: { allowAnyOrigin: false, allowedOrigins: new Set(['http://localhost:5173']) },
  pool: {
    get: (id) => (id.length === 64 || ['live', 'gone', 'broken'].includes(id) ? { wsId: 'ws' } : undefined),
    attachById(id, client, ...attached) {
      if (id === 'gone') return { ok: false, reason: 'missing' };
      if (id === 'broken') throw new Error('no terminal');
      client.send(JSON.stringify(attached), { binary: false });
      return { ok: true };
    },
  },
};

/** A listener with terminals, and what a client gets from it: a refusal's status, a close code, or the first frame. */
async function openEndpoint({ env = {}, stopping = false } = {}) {
  const home = await tempHome();
  const sessions = await openLoginSessions(home.path('sessions.json'));
  const { logger, taken } = recordedLogger();
  const workspaces = { ...terminals, isShuttingDown: () => stopping };
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const runtime = [attachWorkspacesWS({ project: 'own', workspaces, settings: readWebSettings(env), sessions, log: logger })];
  answerUpgrades(server, { surfaces: [], runtime });
  const { port } = server.address() as AddressInfo;
  return {
    port,
    sessions,
    taken,
    connect: (query: string, headers: Record<string, string> = {}, path = '/api/workspaces/pty') =>
      new Promise<unknown>((settle) => {
        const client = new WebSocket(`ws://127.0.0.1:${port}${path}?${query}`, { headers });
        client.on('unexpected-response', (_request, { statusCode }) => settle(statusCode));
        client.on('close', (code, reason) => settle([code, reason.toString()]));
        client.on('message', (data: Buffer) => {
          settle(JSON.parse(data.toString()));
          client.terminate();
        });
      }),
    async [Symbol.asyncDispose]() {
      server.close();
      await home[Symbol.asyncDispose]();
    },
  };
}

const evil = 'http://evil.example';
const screen = [80, 24, null, null];

test.for<[what: string, headers: Record<string, string>, got: unknown, options?: object]>([
  ['a program', {}, screen],
  ['a request for another home', { 'x-brivora-project': 'other' }, 409],
  ['a listed page', { origin: 'http://localhost:5173' }, screen],
  ['another page of this machine', { origin: 'http://localhost:9999' }, 403],
  ['a surface', { origin: 'http://bv-surface-0.localhost' }, 403],
  ['a foreign page', { origin: evil }, 403],
  ['a sandboxed page', { origin: 'null' }, 403],
  ['a site that points its name here', { host: 'evil.example', origin: evil }, 401],
  ['an undeclared proxy', { 'x-forwarded-for': '1.2.3.4' }, 401],
  ['anybody behind a declared proxy', {}, 401, { env: { BRIVORA_TRUSTED_PROXIES: '10.0.0.1' } }],
  ['a broken cookie', { host: 'evil.example', cookie: 'nerith_session=%' }, 401],
  ['anybody where the login is off', { host: 'evil.example' }, screen, { env: { BRIVORA_DISABLE_AUTH: '1' } }],
  ['anybody while it stops', {}, 503, { stopping: true }],
])('%s with %o gets %o', async ([, headers, got, options]) => {
  await using endpoint = await openEndpoint(options);
  expect(await endpoint.connect('session=live', headers)).toEqual(got);
});

test('a login lets in from anywhere', async () => {
  await using endpoint = await openEndpoint({ env: { BRIVORA_TRUSTED_PROXIES: '10.0.0.1' } });
  const { sid } = await endpoint.sessions.createSession();
  const page = { host: 'brivora.example', origin: 'https://brivora.example' };
  expect(await endpoint.connect('session=live', { ...page, cookie: `nerith_session=${sid}` })).toEqual(screen);
  expect(await endpoint.connect('session=live', { ...page, cookie: 'nerith_session=other' })).toBe(401);
});

const claim = (controllerKind: string, takeover: boolean) => ({ controllerId: 'a', controllerKind, takeover });

test('the address says which terminal, and how it is shown', async () => {
  await using endpoint = await openEndpoint();
  const cases: [query: string, got: unknown][] = [
    ['', [4000, 'session id required']],
    ['session=none', [4404, 'session not found']],
    ['session=gone', [4404, 'session not found']],
    ['session=broken', [1011, 'attach failed']],
    [`session=${'x'.repeat(100)}`, screen],
    ['session=live&cols=0&rows=30.7&since=0', [1, 30, 0, null]],
    ['session=live&cols=5000&rows=abc&since=-5', [1000, 24, null, null]],
    ['session=live&client=%20a%20&kind=%20&takeover=true', [80, 24, null, claim('web', false)]],
    ['session=live&client=a&kind=phone&takeover=1&since=7x', [80, 24, 7, claim('phone', true)]],
  ];
  for (const [query, got] of cases) expect(await endpoint.connect(query), query).toEqual(got);
  expect(await endpoint.connect('session=live', {}, '/api/other')).toBe(404);
  expect(endpoint.taken().map(({ msg }) => msg)).toContain('pool.attach_failed');
});
