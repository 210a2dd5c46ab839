import { readFile, stat } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { mcpSchema, portsSchema } from '../core/config-sections.ts';
import { publishCliEndpoint } from './cli-endpoint.ts';
import { chooseToolAddresses } from './tool-addresses.ts';
import { rootsIn } from '#test/roots.ts';

const mcpUrl = { mcpBaseUrl: 'http://127.0.0.1:3001/mcp' };

test.for<[enabled: boolean, env: Record<string, string>, expected: object]>([
  [false, {}, { localCliOnWeb: false, toolBaseUrl: 'http://127.0.0.1:3001/cli' }],
  [true, { BRIVORA_MCP_ENABLED: '' }, { localCliOnWeb: false, toolBaseUrl: 'http://127.0.0.1:3001/cli', ...mcpUrl }],
  [true, { BRIVORA_MCP_ENABLED: 'true' }, { localCliOnWeb: false, toolBaseUrl: 'http://127.0.0.1:3001/cli' }],
  [
    false,
    { BRIVORA_MCP_ENABLED: '1', BRIVORA_LOCAL_CLI_ON_WEB: '1' },
    { localCliOnWeb: true, toolBaseUrl: 'http://127.0.0.1:47331/cli', ...mcpUrl },
  ],
  [false, { BRIVORA_TOOL_BASE_URL: '/cli' }, { localCliOnWeb: false, toolBaseUrl: '/cli' }],
])('tool addresses with MCP %s and %o', ([enabled, env, expected]) => {
  expect(chooseToolAddresses({ mcp: mcpSchema.parse({ enabled }), ports: portsSchema.parse({}) }, env)).toEqual(expected);
});

test('a runtime removes only its own endpoint file', async () => {
  await using home = await tempHome();
  const path = home.path('state/cli-endpoint.json');
  const removeFirst = await publishCliEndpoint(rootsIn(home.root), 'own', 'http://127.0.0.1:3001/cli');
  const removeSecond = await publishCliEndpoint(rootsIn(home.root), 'own', '/cli', '/tmp/tools.sock');
  await removeFirst();
  const text = await readFile(path, 'utf8');
  const endpoint = JSON.parse(text) as object;
  expect(text).toBe(JSON.stringify(endpoint));
  expect(endpoint).toMatchObject({ schemaVersion: 1, home: home.root, pid: process.pid, url: '/cli', socket: '/tmp/tools.sock' });
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  await removeSecond();
  await expect(stat(path)).rejects.toThrow('ENOENT');
  await removeSecond();
});
