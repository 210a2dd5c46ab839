import { readFile, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { resetOwnedTomlConfig, writeOwnedTomlConfig } from './owned-toml.ts';
import { tomlString } from './toml.ts';

const configPath = 'agent/config.toml';
const statePath = 'agent/owned.json';

const value = (text: string | undefined) => (text === undefined ? undefined : tomlString(text));

async function workspace(files: Record<string, string>) {
  const home = await tempHome(files);
  const file = { cwd: home.root, configPath, statePath, legacyOwnedKeys: ['model', 'effort'] };
  return {
    ...home,
    write: ({ model, effort }: { model?: string; effort?: string }) =>
      writeOwnedTomlConfig({
        ...file,
        legacyOwnedKeys: [],
        entries: [
          { key: 'model', value: value(model) },
          { key: 'effort', value: value(effort) },
        ],
      }),
    /** For a workspace of an older version, whose keys have no state yet. */
    writeOverLegacy: (model: string) => writeOwnedTomlConfig({ ...file, entries: [{ key: 'model', value: tomlString(model) }] }),
    reset: () => resetOwnedTomlConfig(file),
    text: (path = configPath) => readFile(home.path(path), 'utf8').catch(() => undefined),
  };
}

test.for([
  [
    'comments, odd blanks and tables',
    '# mine\n  model   = "own"   # why\nother = 1 \n\n[mcp]  # tools\nmodel = "not this"\n[[list]]\nx = 1',
  ],
  ['line ends of Windows', 'model = "own"\r\nother = 1\r\n'],
  ['a key that only looks owned', '# model = "x"\nmodel_provider = "own"\nmodels = ["model = 1"]\n'],
  ['an inline table and a large number', 'effort = "own"\nnumber = 9223372036854775807\ntable = { model = "x" }\n'],
  ['nothing but a comment', '# mine'],
] as const)('a reset gives back byte for byte: %s', async ([, original]) => {
  await using ws = await workspace({ [configPath]: original });
  await ws.write({ model: 'one', effort: 'high' });
  await ws.write({ effort: 'low' });
  expect(await ws.text()).toContain('effort = "low"\n');
  await ws.reset();
  expect(await ws.text()).toBe(original);
  expect(await ws.text(statePath)).toBeUndefined();
});

test('a new key goes before the first table, and a line that the owner changed stays', async () => {
  await using ws = await workspace({ [configPath]: 'effort = "own"\n[table]\nx = 1\n' });
  await ws.write({ model: 'one' });
  expect(await ws.text()).toBe('model = "one"\n[table]\nx = 1\n');
  await writeFile(ws.path(configPath), 'model = "edited"\n[table]\nx = 1\n');
  await ws.reset();
  expect(await ws.text()).toBe('model = "edited"\neffort = "own"\n[table]\nx = 1\n');
});

test('a file that the system made is gone after the reset', async () => {
  await using ws = await workspace({});
  await ws.write({ model: 'one' });
  await ws.reset();
  expect(await ws.text()).toBeUndefined();
});

test('keys of older versions count as the system’s own', async () => {
  await using ws = await workspace({ [configPath]: 'model = "old"\nother = 1\n' });
  await ws.writeOverLegacy('new');
  await ws.reset();
  expect(await ws.text()).toBe('other = 1\n');
});

test.for([
  ['an owned key twice', 'model = "a"\nmodel = "b"\n', 'TOML config contains duplicate top-level model assignments'],
  ['a quoted owned key', '"model" = "a"\n', 'cannot be changed'],
  ['a text over several lines that holds the key', 'text = """\nmodel = "a"\n"""\n', 'cannot be changed'],
  ['a value over several lines', 'model = """\na"""\n', 'cannot be changed'],
  ['a list whose lines look like tables', 'list = [\n  [1],\n]\n', 'cannot be changed'],
  ['no TOML at all', 'mine: yes\n', 'cannot be changed'],
] as const)('refused, and nothing changes: %s', async ([, original, message]) => {
  await using ws = await workspace({ [configPath]: original });
  await expect(ws.write({ model: 'one' })).rejects.toThrow(message);
  expect([await ws.text(), await ws.text(statePath)]).toEqual([original, undefined]);
});
