import { deriveNerithProjectId } from '@corvask/guardian-runtime/project-identity.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { startConnector } from '#test/servers.ts';

test('serves its home alone, names what it cannot run, and ends when told to', async () => {
  await using home = await tempHome({ 'data/config/connectors.json': { adapters: { matrix: { enabled: true } } } });
  await using service = await startConnector(home.root);
  expect((await service.get('/__connector/health')).body).toMatchObject({
    project: deriveNerithProjectId(home.root),
    status: 'degraded',
    adapters: [{ id: 'matrix', detail: 'Adapter is configured but not running.' }],
  });
  await using second = await startConnector(home.root);
  expect(await second.ended).toEqual([1, null]);
  expect(second.output()).toMatch(/\[connector\] fatal:.*connector\.lock is in use: held by standalone/);
  expect(await service.stop()).toEqual([0, null]);
  expect(service.output()).toContain('[connector] SIGTERM → shutdown');
});

test('settings that cannot be read are no reason not to start', async () => {
  await using home = await tempHome({ 'data/config/connectors.json': '{' });
  await using service = await startConnector(home.root);
  expect((await service.get('/__connector/health')).status).toBe(200);
});
