import { mkdir } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { readNerithProjectProduct, resolveNerithProjectIdentity, type ProjectIdentityOptions } from './project-identity.ts';

const home = '/home/owner/.brivora';
const id = 'nerith-project-ec62eaf7fa13ef0d184d0c18';

test.for<[given: Partial<ProjectIdentityOptions>, expected: object]>([
  [{}, { id, key: 'default', displayName: 'Default NerithProject', home, appRoot: null }],
  [
    { home: '/home/owner/./.brivora/', appRoot: '/opt//app/' },
    { id, home, appRoot: '/opt/app' },
  ],
  [{ key: 'my-desk_2' }, { key: 'my-desk_2', displayName: 'My Desk 2' }],
  [
    { appRoot: '/opt/app', env: { BRIVORA_PROJECT_APP_ROOT: '', BRIVORA_PROJECT_ID: '  ' } },
    { id, appRoot: null },
  ],
  [
    { key: 'one', env: { BRIVORA_PROJECT_ID: 'nerith-project-abcdefgh', BRIVORA_PROJECT_KEY: 'two' } },
    { id: 'nerith-project-abcdefgh', key: 'two' },
  ],
])('identity of %o', ([given, expected]) => {
  expect(resolveNerithProjectIdentity({ home, env: {}, ...given })).toMatchObject(expected);
});

test.for([
  { BRIVORA_PROJECT_ID: 'nerith-project-abc' },
  { BRIVORA_PROJECT_KEY: '' },
  { BRIVORA_PROJECT_KEY: 'Desk' },
  { BRIVORA_PROJECT_NAME: '' },
  { BRIVORA_PROJECT_NAME: 'x'.repeat(81) },
])('refuses %o', (env) => {
  expect(() => resolveNerithProjectIdentity({ home, env })).toThrow(/NerithProject/);
});

test.for([
  ['{"version":1,"product":"nano","more":true}', 'nano'],
  [undefined, 'trader'],
  ['{"version":2,"product":"nano"}', /^Invalid/],
  ['[]', /^Invalid/],
  ['{', /^Invalid/],
  ['directory', /^Invalid/],
] as const)('product stamp %s', async ([stamp, expected]) => {
  const file = 'data/config/nerith-project.json';
  await using temporary = await tempHome(stamp === undefined || stamp === 'directory' ? {} : { [file]: stamp });
  if (stamp === 'directory') await mkdir(temporary.path(file), { recursive: true });
  const product = readNerithProjectProduct(temporary.root);
  if (typeof expected === 'string') expect(await product).toBe(expected);
  else await expect(product).rejects.toThrow(expected);
});
