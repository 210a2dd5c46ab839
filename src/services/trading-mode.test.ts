import { expect, test } from 'vitest';
import { tradingSchema } from '../core/config-sections.ts';
import { followTradingMode, resolveTradingModePolicy } from './trading-mode.ts';

const account = [{}];
const none: object[] = [];

test.for<[env: Record<string, string>, mode: string | undefined, accounts: object[], expected: string]>([
  [{ BRIVORA_TRADING_MODE: ' Readonly ' }, 'pro', account, 'readonly env'],
  [{ BRIVORA_TRADING_MODE: 'fast', BRIVORA_LITE_MODE: 'ON' }, 'pro', account, 'lite env'],
  [{ BRIVORA_UTA_DISABLED: '0', BRIVORA_LITE_MODE: ' 1' }, undefined, account, 'pro auto'],
  [{}, 'readonly', none, 'readonly config'],
  [{}, undefined, none, 'lite auto'],
])('%o and mode %s', async ([env, mode, accounts, expected]) => {
  const config = { trading: tradingSchema.parse({ mode }) };
  const initial = resolveTradingModePolicy(config, { env, accounts });
  const { currentTradingModePolicy: current, accountAdded } = followTradingMode(initial, async () => config.trading.mode);
  const first = await current();
  expect(`${first.mode} ${first.source}`).toBe(expected);
  expect(first).toMatchObject({ envLocked: expected.endsWith('env'), hasUTAConfig: accounts === account });

  config.trading = tradingSchema.parse({ mode: 'pro' });
  expect(await current()).toMatchObject(initial.envLocked ? initial : { mode: 'pro', source: 'config' });

  config.trading = tradingSchema.parse({});
  accountAdded();
  expect(await current()).toMatchObject({
    mode: initial.source === 'auto' ? 'pro' : initial.mode,
    source: initial.source,
    hasUTAConfig: true,
  });
});
