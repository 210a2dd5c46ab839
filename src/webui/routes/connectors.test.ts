import { access, copyFile, mkdir, rm } from 'node:fs/promises';
import { updateConnectorAdapterSettings } from '#src/core/connector-config.ts';
import { openWorkspaceLists } from '#src/workspaces/lifecycle/workspace-lists.ts';
import { createConnectorDesks } from '#src/workspaces/service/desks.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { routeClient } from '#test/route-client.ts';
import { createConnectorRoutes } from './connectors.ts';

/** The connector service answers with what a test puts into `answer`, or not at all. */
async function settingsPage() {
  const home = await tempHome();
  await mkdir(home.path('w1'));
  const asked: string[] = [];
  const answer = { status: 200, body: { ok: true, probeId: 'p' } as object };
  const peer = await httpPeer((request, response) => {
    asked.push(`${request.method} ${request.url}`);
    if (answer.status === 0) request.socket.destroy();
    else response.writeHead(answer.status).end(JSON.stringify(answer.body));
  });
  const lists = await openWorkspaceLists({ launcherRoot: home.root, hasSessions: () => false, log: recordedLogger().logger });
  await lists.catalog.recordCreated({ id: 'w1', tag: 'w1', dir: home.path('w1'), createdAt: '' });
  const call = routeClient(
    createConnectorRoutes({
      home: home.root,
      address: { baseUrl: peer.url, project: 'own' },
      bridge: { health: async () => ({ enabled: false, status: 'disabled' }) },
      noteOwnerAtPage: () => undefined,
      service: createConnectorDesks({ ...lists, resumeRegistry: { get: () => undefined } }),
    }),
  );
  const flag = home.path('data/control/restart-connector.flag');
  return {
    home,
    call,
    asked,
    answer,
    /** Whether the supervisor was asked to restart the service since the last look. */
    restarted: async () => {
      const found = await access(flag).then(
        () => true,
        () => false,
      );
      await rm(flag, { force: true });
      return found;
    },
    async [Symbol.asyncDispose]() {
      await peer[Symbol.asyncDispose]();
      await home[Symbol.asyncDispose]();
    },
  };
}

const token = '123456789:AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA';

test('a change reaches the running bots, and the service is started where it does not answer', async () => {
  await using page = await settingsPage();
  const { call, answer, asked, restarted } = page;
  const change = (body: object) => call('PATCH', '/telegram', body);
  const starting = { runtime: { scope: 'service', status: 'starting' } };
  expect(await change({ enabled: true, setSecrets: { botToken: token } })).toMatchObject([202, { serviceChanged: true, ...starting }]);
  expect([await restarted(), asked]).toEqual([true, []]);
  expect(await change({ enabled: true })).toMatchObject([
    200,
    { adapterChanged: false, runtime: { scope: 'adapter', status: 'unchanged' } },
  ]);
  expect(await change({ set: { inboxPush: false } })).toMatchObject([200, { runtime: { scope: 'adapter', status: 'reconciled' } }]);
  expect(asked).toEqual(['POST /v1/connectors/telegram/reconcile']);
  Object.assign(answer, { status: 400, body: { error: 'Unauthorized' } });
  expect(await change({ set: { inboxPush: true } })).toMatchObject([200, { runtime: { status: 'degraded', message: 'Unauthorized' } }]);
  expect(await call('POST', '/telegram/reconnect')).toEqual([503, { error: 'adapter_reconnect_failed', message: 'Unauthorized' }]);
  expect(await restarted()).toBe(false);
  answer.status = 0;
  expect(await change({ set: { inboxPush: false } })).toMatchObject([202, starting]);
  expect(await restarted()).toBe(true);
  expect(await call('POST', '/telegram/reconnect')).toEqual([202, { ok: true, scope: 'service', adapterId: 'telegram' }]);
  expect(await restarted()).toBe(true);
  expect((await call('POST', '/telegram/test'))[0]).toBe(503);
  expect(await call('PATCH', '/service', { enabled: false })).toEqual([200, { serviceEnabled: false, serviceChanged: true }]);
  expect(await restarted()).toBe(true);
  expect(await call('PATCH', '/service', { enabled: false })).toMatchObject([200, { serviceChanged: false }]);
  expect(await restarted()).toBe(false);
  const [, shown] = await call('GET', '/');
  expect(shown).toMatchObject({ config: { adapters: { telegram: { configuredSecrets: ['botToken'] } } }, health: { status: 'disabled' } });
  expect(JSON.stringify(shown)).not.toContain(token);
});

test('a test of a connector that nobody knows is left to the service', async () => {
  await using page = await settingsPage();
  expect(await page.call('POST', '/matrix/test')).toEqual([200, { ok: true, probeId: 'p' }]);
  expect((await page.call('PATCH', '/matrix', {}))[0]).toBe(404);
  expect((await page.call('PATCH', '/service', 'no JSON'))[0]).toBe(400);
  expect(await page.call('PATCH', '/telegram', {})).toEqual([400, { error: 'Connector adapter mutation is empty.' }]);
});

test('the owner turns the chat on once he is linked, changes it, and turns it off', async () => {
  await using page = await settingsPage();
  const { call, home } = page;
  await call('PATCH', '/telegram', { setSecrets: { botToken: token } });
  const turnOn = (wsId: unknown) => call('POST', '/telegram/desk', { wsId });
  expect(await turnOn(' ')).toMatchObject([400, { error: 'invalid' }]);
  expect(await turnOn('w1')).toMatchObject([409, { error: 'not_linked' }]);
  await updateConnectorAdapterSettings('telegram', { ownerUserId: '1', chatId: '1' }, home.root);
  expect(await turnOn('gone')).toMatchObject([404, { error: 'not_found' }]);
  expect(await turnOn(' w1 ')).toMatchObject([201, { desk: { wsId: 'w1', issue: { id: 'telegram-phone-desk' } } }]);
  expect(await turnOn('w1')).toMatchObject([409, { error: 'conflict' }]);
  const edit = (body: object) => call('PATCH', '/telegram/desk', body);
  expect(await edit({ when: { kind: 'every', every: '3h' } })).toMatchObject([400, { message: 'when must use a supported heartbeat' }]);
  expect(await edit({ what: 7 })).toMatchObject([400, { message: 'what or when is required' }]);
  expect(await edit({ what: 'Be brief.', when: { kind: 'every', every: '8h', more: 1 } })).toMatchObject([
    200,
    { desk: { issue: { what: 'Be brief.' } } },
  ]);
  const issues = page.home.path('w1/.nerith/issues');
  await copyFile(`${issues}/telegram-phone-desk.md`, `${issues}/btc-watch.md`); // by an agent
  expect((await call('DELETE', '/telegram/desk'))[1]).toMatchObject({ desk: { wsId: 'w1', issue: { id: 'telegram-phone-desk' } } });
  expect(await call('GET', '/telegram/desk')).toEqual([200, { desk: null }]);
  expect(await edit({ what: 'x' })).toMatchObject([404, { error: 'not_found' }]);
});
