import { expect, test } from 'vitest';
import { BUILTIN_BROKER_PRESETS, deriveUtaId, getBrokerPreset, mintInstanceId } from './presets.ts';

test.for([
  ['mock-simulator', { cash: '500', _instanceId: 'x' }, { cash: 500 }],
  [
    'okx',
    { mode: 'demo', apiKey: 'k', secret: 's', password: 'p' },
    { exchange: 'okx', sandbox: true, demoTrading: true, apiKey: 'k', secret: 's', password: 'p' },
  ],
  [
    'bybit',
    { mode: 'testnet', apiKey: ' k', secret: 's\n' },
    { exchange: 'bybit', sandbox: true, demoTrading: false, apiKey: 'k', secret: 's' },
  ],
  ['alpaca', { apiKey: 'k', apiSecret: 's' }, { paper: true, apiKey: 'k', apiSecret: 's' }],
  ['alpaca', { mode: 'live', apiKey: 'k', apiSecret: 's' }, { paper: false, apiKey: 'k', apiSecret: 's' }],
  ['ccxt-custom', { exchange: 'binance' }, { exchange: 'binance', sandbox: false, demoTrading: false }],
  ['ccxt-custom', { exchange: ' Crypto.com ' }, { exchange: 'cryptocom', sandbox: false, demoTrading: false }],
  ['ccxt-custom', { exchange: 'Gate.io' }, { exchange: 'gate', sandbox: false, demoTrading: false }],
  ['ibkr-tws', { host: 'localhost', port: 7497 }, { host: 'localhost', port: 7497 }],
] as const)('the form of %s %o becomes the settings of its engine', ([id, form, engineConfig]) => {
  const preset = getBrokerPreset(id);
  expect(preset.toEngineConfig(preset.configSchema.parse(form))).toEqual(engineConfig);
});

const publicFields = new Set('cash _instanceId mode exchange sandbox demoTrading walletAddress host port clientId accountId'.split(' '));

test('every listed preset can be found, travels as JSON, and hides its secrets behind the names that are masked', () => {
  for (const listed of BUILTIN_BROKER_PRESETS) {
    expect(getBrokerPreset(listed.id).engine).toBe(listed.engine);
    expect(JSON.parse(JSON.stringify(listed))).toEqual(listed);
    const shown = Object.keys(listed.schema.properties ?? {}).filter((name) => !/key|secret|password|token/i.test(name));
    expect(shown.filter((name) => !publicFields.has(name))).toEqual([]);
  }
  expect(() => getBrokerPreset('nobody')).toThrow('Unknown broker preset: nobody');
});

test('an account id follows the broker identity, not the rest of the form', () => {
  const alpaca = getBrokerPreset('alpaca');
  const paper = deriveUtaId(alpaca, { apiKey: 'k', apiSecret: 's' });
  expect(paper).toMatch(/^alpaca-[0-9a-f]{8}$/);
  expect(deriveUtaId(alpaca, { mode: 'paper', apiKey: 'k ', apiSecret: 'renewed' })).toBe(paper);
  expect(deriveUtaId(alpaca, { mode: 'live', apiKey: 'k', apiSecret: 's' })).not.toBe(paper);
  const simulator = getBrokerPreset('mock-simulator');
  const ids = [1, 2].map(() => deriveUtaId(simulator, { _instanceId: mintInstanceId() }));
  expect(new Set(ids).size).toBe(2);
});
