/*
 * Runs the Inbox bridge on a temporary home with a real store, while a local HTTP server answers
 * the health probe and a scripted client takes the pushes. One entry arrives with the switch off,
 * one with it on, and one after the bridge has stopped. The second needs three pushes, so it
 * passes through the retry path too.
 */
import { writeFile } from 'node:fs/promises';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createInboxStore } from '#src/core/inbox-store.ts';
import { readWorkspaceBytes } from '#src/workspaces/workspace-files.ts';
import { startInboxConnectorBridge } from './inbox-bridge.ts';

test('each new entry is told of as soon as the service runs, and how that went can be seen', async () => {
  await using home = await tempHome({ 'data/config/connector-service.json': { enabled: false }, 'w/a.md': 'report' });
  const answer = { status: 'degraded', startedAt: '2030-01-01T00:00:00Z', adapters: [], project: 'own' };
  await using service = await httpPeer((_, response) => response.end(JSON.stringify(answer)));
  const inboxStore = await createInboxStore({ home: home.root, log: { warn: () => undefined, tellOwner: () => undefined } });
  const pushed: InboxNotification[] = [];
  const asked: (readonly string[] | undefined)[] = [];
  let calls = 0;
  const bridge = startInboxConnectorBridge({
    home: home.root,
    inboxStore,
    workspaces: { directoryOf: () => home.path('w'), readFile: readWorkspaceBytes },
    address: { baseUrl: service.url, project: 'own' },
    client: {
      async pushInbox(notification, { remainingConnectors } = {}) {
        calls += 1;
        asked.push(remainingConnectors);
        // A plain error isn't a refusal, so the entry keeps waiting and the pump sends it again.
        if (calls === 1) throw new Error('no answer');
        // One chat is still to be served, which also keeps the entry waiting; the third call must
        // name just that chat.
        if (calls === 2) return ['telegram'];
        pushed.push(notification);
        return undefined;
      },
    },
    publicUrl: 'https://me.example',
    warn: () => undefined,
  });
  // The switch is read when an entry arrives, so this one is dropped, not held until the service
  // is on.
  await inboxStore.append({ workspaceId: 'w', body: 'nobody hears of it' });
  expect(await bridge.health()).toMatchObject({ enabled: false, status: 'disabled' });
  await writeFile(home.path('data/config/connector-service.json'), '{"enabled":true}');
  const entry = await inboxStore.append({
    workspaceId: 'w',
    workspaceLabel: 'Desk',
    body: 'See [[a.md]]',
    origin: { kind: 'headless', agent: 'pi' },
  });
  // Arrays must match in length, so this also shows that the earlier entry wasn't pushed.
  await expect
    .poll(() => pushed)
    .toMatchObject([
      {
        id: entry.id,
        title: 'Inbox update from Desk',
        href: 'https://me.example/inbox',
        provenance: { actorLabel: 'pi' },
        attachments: [{ filename: 'a.md' }],
      },
    ]);
  expect(asked).toEqual([undefined, undefined, ['telegram']]); // the others have it
  // The successful push had set the status to healthy; the probe's answer replaces it. With no
  // adapters to name, `lastError` falls back to the general sentence.
  expect(await bridge.health()).toMatchObject({
    enabled: true,
    status: 'degraded',
    lastError: 'One or more connectors are degraded.',
    lastSuccessAt: expect.any(String),
  });
  bridge.stop();
  await inboxStore.append({ workspaceId: 'w', body: 'after the end' });
  expect(pushed).toHaveLength(1);
});
