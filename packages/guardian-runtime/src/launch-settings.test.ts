import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { proxyEnvFromRules } from './proxy-env.ts';
import { resolveGuardianTradingMode } from './trading-mode.ts';

const sealedList = (text: string) => ({ $sealed: 1, data: Buffer.from(text).toString('base64') });

test.for<[env: Record<string, string>, files: Record<string, unknown>, expected: string]>([
  [{ BRIVORA_TRADING_MODE: 'pro' }, { trading: { mode: 'lite' } }, 'pro env'],
  [{}, { trading: { mode: 'readonly' }, accounts: [{}] }, 'readonly config'],
  [{}, { trading: {}, accounts: sealedList('[{"id":"a"}]') }, 'pro auto'],
  [{}, { accounts: sealedList('[]') }, 'lite auto'],
  [{}, { accounts: '{' }, 'lite auto'],
  [{}, { accounts: sealedList('[]'), 'accounts.json.sealed-unreadable-1': '' }, 'pro auto'],
  [{}, {}, 'lite auto'],
])('trading mode of %o with %o', async ([env, files, expected]) => {
  await using home = await tempHome(
    Object.fromEntries(Object.entries(files).map(([name, value]) => [`data/config/${name}${name.includes('.') ? '' : '.json'}`, value])),
  );
  const { mode, source, envLocked } = await resolveGuardianTradingMode(env, home.root);
  expect(`${mode} ${source}`).toBe(expected);
  expect(envLocked).toBe(source === 'env');
});

test.for<[rules: string, env: Record<string, string>, expected: Record<string, string> | undefined]>([
  ['', {}, undefined],
  ['DIRECT', {}, undefined],
  ['PROXY 10.0.0.1:8080; DIRECT', {}, { HTTP_PROXY: 'http://10.0.0.1:8080', HTTPS_PROXY: 'http://10.0.0.1:8080' }],
  ['SOCKS5 10.0.0.1:1080', {}, { ALL_PROXY: 'socks5://10.0.0.1:1080' }],
  [
    'PROXY 10.0.0.1:8080',
    { https_proxy: 'http://own:1', no_proxy: '.lan' },
    { HTTPS_PROXY: 'http://own:1', NO_PROXY: '.lan,localhost,127.0.0.1,::1' },
  ],
])('proxy rules "%s" with %o', ([rules, env, expected]) => {
  const local = { NO_PROXY: 'localhost,127.0.0.1,::1', NODE_USE_ENV_PROXY: '1' };
  expect(proxyEnvFromRules(rules, env)).toEqual(expected === undefined ? {} : { ...local, ...expected });
});
