import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { proxyEnvFromRules } from './proxy-env.ts';

const both = (proxy: string) => ({ HTTP_PROXY: proxy, HTTPS_PROXY: proxy });

test.for<[rules: string, env: Record<string, string>, expected: Record<string, string | undefined> | undefined]>([
  ['', {}, undefined],
  ['DIRECT', {}, undefined],
  ['PROXY 10.0.0.1:8080; DIRECT', {}, both('http://10.0.0.1:8080')],
  ['SOCKS5 10.0.0.1:1080', {}, both('socks5://10.0.0.1:1080')],
  ['PROXY 10.0.0.1:8080', { https_proxy: 'http://own:1', no_proxy: '.lan' }, { HTTPS_PROXY: 'http://own:1' }],
  ['', { HTTPS_PROXY: '10.9.0.2:3128' }, { HTTPS_PROXY: 'http://10.9.0.2:3128' }],
  ['', { https_proxy: 'proxy.corp:8080', HTTPS_PROXY: 'http://other:1' }, { HTTPS_PROXY: 'http://proxy.corp:8080' }],
  ['', { HTTP_PROXY: 'http://CORP\\me:100%@a/b@proxy:1' }, { HTTP_PROXY: 'http://CORP%5Cme:100%25%40a%2Fb@proxy:1' }],
  ['', { ALL_PROXY: 'me:p%40ss@proxy:1' }, both('http://me:p%40ss@proxy:1')],
  ['', { all_proxy: 'socks5h://proxy:1', HTTPS_PROXY: 'socks4://me:secret@old:1' }, both('socks5://proxy:1')],
  ['', { HTTPS_PROXY: 'me:secret@proxy:port' }, {}],
])('proxy rules "%s" with %o', async ([rules, env, expected]) => {
  const warnings: string[] = [];
  const variables = proxyEnvFromRules(rules, env, (line) => warnings.push(line));
  expect(variables).toMatchObject(expected ?? {});
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY']) expect(variables[name.toLowerCase()]).toBe(variables[name]);
  const isUsed = Object.keys(expected ?? {}).length > 0;
  expect(variables['NO_PROXY']).toBe(isUsed ? [...(env['no_proxy'] ? ['.lan'] : []), 'localhost,127.0.0.1,::1'].join(',') : undefined);
  expect(warnings.join()).not.toContain('secret');
  expect(warnings).toHaveLength(Object.values(env).filter((value) => value.includes('secret')).length);
  // A Node that gets an address it does not take ends at its start.
  await promisify(execFile)(process.execPath, ['-e', ''], { env: { PATH: process.env['PATH'], ...env, ...variables } });
});
