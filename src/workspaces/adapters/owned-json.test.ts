import { lstat, readFile, stat, symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { describe, expect, test } from 'vitest';
import { UNFINISHED_FILES } from '../git-exclude.ts';
import { resetOwnedJsonConfig, writeOwnedJsonConfig } from './owned-json.ts';

const configPath = 'agent/settings.json';
const statePath = 'agent/owned.json';
const label = 'Agent settings';
const url = ['env', 'URL'];
const model = ['model'];

/** A workspace with the owner's settings, and what the system does to them. */
async function workspace(files: Record<string, unknown>) {
  const home = await tempHome(files);
  const file = { cwd: home.root, configPath, statePath, label };
  return {
    ...home,
    write: (values: { url?: string; model?: string }) =>
      writeOwnedJsonConfig({
        ...file,
        entries: [
          { path: url, value: values.url },
          { path: model, value: values.model },
        ],
      }),
    reset: () => resetOwnedJsonConfig({ ...file, legacyOwnedPaths: [url, model] }),
    text: (path = configPath) => readFile(home.path(path), 'utf8').catch(() => undefined),
    json: async (path = configPath) => JSON.parse(await readFile(home.path(path), 'utf8')) as Record<string, unknown>,
  };
}

describe('a reset gives back the owner’s file byte for byte', () => {
  test.for([
    ['odd spacing and order', '{"z":1,   "model":"mine",\r\n\t"env":{"URL":"https:\\/\\/own","A":1.0}}'],
    ['an empty object that the writes go through', '{ "env": {} }'],
    ['an empty file of settings', '{}'],
    ['other keys alone', '{"permissions": {"allow": ["*"]}}\n\n'],
  ])('%s', async ([, original]) => {
    await using ws = await workspace({ [configPath]: original });
    await ws.write({ url: 'https://one', model: 'one' });
    await ws.write({ model: 'two' });
    await ws.write({ url: 'https://three' });
    expect(await ws.json()).toMatchObject({ env: { URL: 'https://three' } });
    await ws.reset();
    expect(await ws.text()).toBe(original);
    expect(await ws.text(statePath)).toBeUndefined();
  });

  test('also when the file was a link, which is then a link again', async () => {
    await using ws = await workspace({ 'shared.json': '{"model":  "mine"}', 'agent/other': '' });
    await symlink('../shared.json', ws.path(configPath));
    await ws.write({ model: 'one' });
    expect((await ws.json())['model']).toBe('one');
    expect(await ws.text('shared.json')).toBe('{"model":  "mine"}');
    await ws.reset();
    expect((await lstat(ws.path(configPath))).isSymbolicLink()).toBe(true);
    expect(await ws.text()).toBe('{"model":  "mine"}');
  });
});

test('what the owner changed or added since stays', async () => {
  await using ws = await workspace({ [configPath]: { model: 'mine', env: { URL: 'own' } } });
  await ws.write({ url: 'https://one', model: 'one' });
  await writeFile(ws.path(configPath), '{"model":"edited","env":{"URL":"https://one"},"new":true}');
  await ws.reset();
  expect(await ws.json()).toEqual({ model: 'edited', env: { URL: 'own' }, new: true });
});

test('a file that the system made is gone after the reset', async () => {
  await using ws = await workspace({});
  await ws.write({ url: 'https://one' });
  expect((await stat(ws.path(configPath))).mode & 0o777).toBe(0o600);
  expect((await stat(ws.path(statePath))).mode & 0o777).toBe(0o600);
  await ws.reset();
  expect([await ws.text(), await ws.text(statePath)]).toEqual([undefined, undefined]);
});

test('without a state only the keys of older versions are removed', async () => {
  await using ws = await workspace({ [configPath]: { model: 'old', env: { URL: 'old', KEEP: '1' } } });
  await ws.reset();
  expect(await ws.text()).toBe('{\n  "env": {\n    "KEEP": "1"\n  }\n}\n');
});

test('a text where an object is needed is replaced, and only then', async () => {
  await using ws = await workspace({ [configPath]: { env: 'text', other: 1 } });
  await ws.write({ model: 'one' });
  expect(await ws.json()).toEqual({ env: 'text', other: 1, model: 'one' });
  await ws.write({ url: 'https://one' });
  expect(await ws.json()).toEqual({ env: { URL: 'https://one' }, other: 1 });
  await ws.reset();
  expect(await ws.json()).toEqual({ other: 1 });
});

test('after a crash between the state and the configuration a reset still finds the owner’s value', async () => {
  await using ws = await workspace({ [configPath]: { model: 'mine' } });
  await ws.write({ model: 'one' });
  const written = await readFile(ws.path(configPath));
  // The state of a second write that got no further: it knows the value that still stands in the file.
  const state = await ws.json(statePath);
  const interrupted = (state['entries'] as { path: string[]; injected: unknown }[]).map((entry) =>
    entry.path[0] === 'model' ? { ...entry, injected: { present: true, value: 'two' }, replaced: entry.injected } : entry,
  );
  await writeFile(ws.path(statePath), JSON.stringify({ ...state, entries: interrupted }));
  await writeFile(ws.path(configPath), written);
  await ws.reset();
  expect(await ws.json()).toEqual({ model: 'mine' });
});

test('after writes at once, one reset gives back the owner’s file', async () => {
  const original = '{"model": "mine"}';
  await using ws = await workspace({ [configPath]: original });
  await Promise.all(Array.from({ length: 20 }, (_, index) => ws.write({ model: `m${index}` })));
  await ws.reset();
  expect(await ws.text()).toBe(original);
});

test.for([
  ['settings that are no JSON', { [configPath]: '// mine\n{}' }, /^Agent settings is not valid JSON: \/.*settings\.json$/],
  ['settings that are no object', { [configPath]: '[]' }, /^Agent settings must contain a JSON object: /],
  ['a state that is no JSON', { [statePath]: '{' }, /^Brivora JSON ownership state is not valid JSON: /],
  ['a state of another version', { [statePath]: { version: 2, entries: [] } }, /^Unsupported Brivora JSON ownership state: /],
  [
    'a state with an unsafe path',
    { [statePath]: { version: 1, entries: [{ path: ['__proto__'], previous: { present: false }, injected: { present: false } }] } },
    /^Unsupported/,
  ],
] as const)('%s: refused, and nothing changes', async ([, files, message]) => {
  await using ws = await workspace(files);
  await expect(ws.write({ model: 'one' })).rejects.toThrow(message);
  await expect(ws.reset()).rejects.toThrow(message);
  for (const path of [configPath, statePath]) {
    const before = (files as Record<string, unknown>)[path];
    expect(await ws.text(path)).toBe(typeof before === 'object' ? JSON.stringify(before, null, 2) : before);
  }
});

test('both files stay out of the git history, until a reset', async () => {
  await using ws = await workspace({ '.git/info/exclude': '# mine' });
  await ws.write({ url: 'https://one' });
  await ws.write({ url: 'https://two' });
  expect(await ws.text('.git/info/exclude')).toBe(`# mine\n/${statePath}\n/${configPath}\n${UNFINISHED_FILES}\n`);
  await ws.reset();
  expect(await ws.text('.git/info/exclude')).toBe(`# mine\n${UNFINISHED_FILES}\n`);
});
