import { once } from 'node:events';
import { watch } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { waitForOptionalCarrier } from './optional-carrier.ts';
import { decodeUTAHealth, resolveUTAUrl, triggerUTARestart, waitForUTAReady } from './uta-supervision.ts';

const [first, second] = ['2020-01-01T00:00:00.000Z', '2100-01-01T00:00:00.000Z'];

/** A trading service as its supervisor runs it: a new process, with a new start time, some moments after each request. */
async function supervisedService(control: string, { ok = true, answersFirst = true, restarts = true, unanswered = 0 } = {}) {
  await mkdir(control, { recursive: true });
  let startedAt = answersFirst ? first : undefined;
  const watcher = watch(control, (_event, name) => {
    if (name === 'restart-uta.flag' && restarts) setTimeout(() => (startedAt = second), 100);
  });
  let answers = 0;
  const server = createServer((request, response) => {
    answers += 1;
    if (answers <= unanswered) return;
    response.statusCode = request.url === '/__uta/health' && startedAt !== undefined ? 200 : 503;
    response.end(JSON.stringify({ ok, project: 'own', startedAt, utas: 0 }));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    [Symbol.dispose]() {
      watcher.close();
      server.close();
    },
  };
}

test.for<[env: Record<string, string>, behaviour: Parameters<typeof supervisedService>[1], expected: object]>([
  [{}, {}, { triggered: true, ready: true, oldStartedAt: first, newStartedAt: second }],
  [{}, { answersFirst: false }, { triggered: true, ready: true, newStartedAt: second }],
  [{}, { unanswered: 2 }, { triggered: true, ready: true, newStartedAt: second }],
  [{}, { restarts: false }, { triggered: true, ready: false, oldStartedAt: first, error: 'UTA did not come back within timeout' }],
  [{ BRIVORA_LITE_MODE: 'yes' }, {}, { triggered: false, ready: false, error: 'UTA disabled by BRIVORA_LITE_MODE' }],
])('two restarts at once under %o of a service %o', async ([env, behaviour, expected]) => {
  await using home = await tempHome();
  using service = await supervisedService(home.path('data/control'), behaviour);
  const timeoutMs = behaviour?.restarts === false ? 500 : 60_000;
  const options = {
    home: home.root,
    env,
    address: { baseUrl: service.url, project: 'own' },
    timeoutMs,
    intervalMs: 5,
    probeMs: behaviour?.unanswered ? 50 : 60_000,
  };
  expect(await Promise.all([triggerUTARestart(options), triggerUTARestart(options)])).toEqual([expected, expected]);
});

test('only a well-formed health answer means ready', async () => {
  await using home = await tempHome();
  using healthy = await supervisedService(home.path('one'));
  using ill = await supervisedService(home.path('two'), { ok: false });
  expect(await waitForUTAReady({ baseUrl: healthy.url, project: 'own' }, 60_000)).toEqual({ ok: true, startedAt: first, utas: 0 });
  expect(await waitForUTAReady({ baseUrl: ill.url, project: 'own' }, 20, 5)).toBeUndefined();
});

test('one question without an answer ends with the time that is there for all', async () => {
  await using home = await tempHome();
  using silent = await supervisedService(home.path('data/control'), { unanswered: Infinity });
  const carrier = { address: { baseUrl: silent.url, project: 'own' }, healthPath: '/', decode: decodeUTAHealth };
  const answer = await waitForOptionalCarrier({ ...carrier, timeoutMs: 60_000, waitTimeoutMs: 300 });
  expect(answer).toMatchObject({ phase: 'degraded', reason: 'timeout' });
});

test.for([
  [{ BRIVORA_UTA_PORT: ' 5000 ' }, 'http://127.0.0.1:5000'],
  [{ BRIVORA_UTA_URL: ' ' }, 'http://127.0.0.1:47333'],
  [{ BRIVORA_UTA_URL: ' http://other:1 ', BRIVORA_UTA_PORT: '5000' }, 'http://other:1'],
] as const)('%o is reached at %s', ([env, url]) => {
  expect(resolveUTAUrl(env)).toBe(url);
});
