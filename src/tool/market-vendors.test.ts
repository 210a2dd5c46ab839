import { createExecutor } from '@corvask/mercalto/executor.ts';
import type { Provider } from '@corvask/mercalto/provider.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { wrapToolExecute } from '#src/core/tool-execution.ts';
import { readEquityVendors } from '#src/domain/market-data/vendors.ts';
import { createVendorTools } from './market-vendors.ts';

const vendor = (name: string, more: Partial<Provider> = {}): Provider => ({
  name,
  website: 'w',
  vendorMeta: { coverage: 'c', howToUse: 'h' },
  models: {},
  ...more,
});

test('a vendor is switched on for the next search, whatever the case of its name, and the primary one never off', async () => {
  await using home = await tempHome({ 'data/config/market-data.json': { providers: { equity: 'main' }, extraVendors: ['unknown'] } });
  const homes = { home: home.root, sharedHome: home.root };
  const { vendorMeta: _, ...plain } = vendor('plain');
  const providers = [vendor('Taiwan', { keys: { key: 'k' } }), vendor('china'), plain, vendor('main')];
  const executor = createExecutor({ fetch, providers });
  const { listMarketVendors, setMarketVendor } = createVendorTools({ ...homes, executor });
  const set = async (name: string, enabled: boolean) => {
    const { content } = await wrapToolExecute(setMarketVendor)({ vendor: name, enabled });
    return content[0]?.type === 'text' ? content[0].text : '';
  };

  const note = { coverage: 'c', howToUse: 'h', website: 'w' };
  expect(JSON.parse(await set(' taiwan ', true))).toEqual({
    id: 'Taiwan',
    enabled: true,
    vendors: [
      { id: 'main', name: 'main', alwaysOn: true, enabled: true, keyless: true, ...note },
      { id: 'Taiwan', name: 'Taiwan', alwaysOn: false, enabled: true, keyless: false, ...note },
      { id: 'china', name: 'china', alwaysOn: false, enabled: false, keyless: true, ...note },
    ],
  });
  await Promise.all([set('china', true), set('TAIWAN', true)]);
  expect(await readEquityVendors(homes)).toEqual(['main', 'unknown', 'Taiwan', 'china']);
  await set('Taiwan', false);
  expect(await readEquityVendors(homes)).toEqual(['main', 'unknown', 'china']);

  expect(await set('MAIN', false)).toBe('Error: "main" is the always-on primary equity vendor and cannot be toggled.');
  expect(await set('plain ', true)).toBe('Error: Unknown market vendor "plain ". Available vendors: Taiwan, china, main.');
  expect(await wrapToolExecute(listMarketVendors)({})).not.toHaveProperty('isError');
});
