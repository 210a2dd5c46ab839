import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { getBrokerPackLocalStatus } from './pack-status.ts';

test('an engine without a pack comes from the source tree only where its source is', async () => {
  await using home = await tempHome({ 'packages/uta-broker-ccxt/src/index.ts': '' });
  const status = (engine: 'mock' | 'ccxt' | 'ibkr', env: NodeJS.ProcessEnv) =>
    getBrokerPackLocalStatus(engine, { home: home.root, appHome: home.root, version: '1.0.0', env });
  const development = { BRIVORA_LAUNCHER: 'dev' };
  expect(await status('mock', {})).toEqual({ engine: 'mock', installed: true, source: 'builtin', version: '1.0.0' });
  expect(await status('ccxt', development)).toEqual({ engine: 'ccxt', installed: true, source: 'workspace', version: '1.0.0' });
  expect(await status('ccxt', {})).toEqual({ engine: 'ccxt', installed: false, source: 'missing' });
  expect(await status('ibkr', development)).toEqual({ engine: 'ibkr', installed: false, source: 'missing' });
});
