import { expect, test } from 'vitest';
import { tradingSchema } from '../core/config-sections.ts';
import { followTradingMode, resolveTradingModePolicy } from './trading-mode.ts';

const account = async () => [{}];
const none = async () => [];
const damaged = () => Promise.reject(new Error('damaged'));

test.for<[env: Record<string, string>, mode: string | undefined, readAccounts: () => Promise<object[]>, expected: string]>([
  [{ BRIVORA_TRADING_MODE: ' Readonly ' }, 'pro', account, 'readonly env'],
  [{ BRIVORA_TRADING_MODE: 'fast', BRIVORA_LITE_MODE: 'ON' }, 'pro', account, 'lite env'],
  [{ BRIVORA_UTA_DISABLED: '0', BRIVORA_LITE_MODE: ' 1' }, undefined, account, 'pro auto'],
  [{}, 'readonly', none, 'readonly config'],
  [{}, undefined, none, 'lite auto'],
  [{}, undefined, damaged, 'lite auto'],
])('%o and mode %s', async ([env, mode, readAccounts, expected]) => {
  const config = { trading: tradingSchema.parse({ mode }) };
  const initial = await resolveTradingModePolicy(config, { env, readAccounts });
  const { current, accountAdded } = followTradingMode(initial, config);
  expect(`${current().mode} ${current().source}`).toBe(expected);
  expect(current()).toMatchObject({ envLocked: expected.endsWith('env'), hasUTAConfig: readAccounts === account });

  config.trading = tradingSchema.parse({ mode: 'pro' });
  expect(current()).toMatchObject(initial.envLocked ? initial : { mode: 'pro', source: 'config' });

  config.trading = tradingSchema.parse({});
  accountAdded();
  expect(current()).toMatchObject({ mode: initial.source === 'auto' ? 'pro' : initial.mode, source: initial.source, hasUTAConfig: true });
});
