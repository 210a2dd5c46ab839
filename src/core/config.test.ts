/*
 * Loads and writes the owner's settings in temporary homes on the real disk, and checks both what
 * callers get and what the files hold afterwards. Most tests seed a home, load it, then damage,
 * remove or roll back a file and load again. `loadConfig` is used in two ways: without a reader as
 * at a start, where an unusable file is set aside, and with `readSection` as in a running system,
 * where such a file makes the load fail. Each home is removed with its test, so no test depends on
 * another.
 */
import { execFileSync } from 'node:child_process';
import { readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { REGISTRY } from '#src/migrations/registry.ts';
import { loadConfig, readConfig, readMarketDataConfig, readToolsConfig, updateExtraVendors, writeConfigSection } from './config.ts';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { maskSecrets } from './secret-fields.ts';
import { defaultSection, readSection } from './section-file.ts';
import { rootsIn } from '#test/roots.ts';

/** A home that needs no migration. */
const currentHome = (files: Record<string, unknown> = {}) =>
  tempHome({ 'data/config/_meta.json': { appliedMigrations: REGISTRY }, ...files });
const json = async (path: string): Promise<unknown> => JSON.parse(await readFile(path, 'utf8'));
/**
 * Gives the texts of the notices that contain `word`. Tests count them to see that later starts do
 * not tell the owner the same thing again.
 */
const noticesOf = async (home: { root: string }, word: string) =>
  (await ownerNotices(home.root).list()).flatMap(({ text }) => (text.includes(word) ? text : []));
const section = (name: string) => `data/config/${name}.json`;

test('a new home gets a file with every default for each section but the ports', async () => {
  await using home = await tempHome();
  const config = await loadConfig(rootsIn(home.root), {});
  const files = (await readdir(home.path('data/config'))).filter((name) => name !== '_meta.json');
  expect(files.toSorted()).toEqual([
    'agent.json',
    'ai-provider-manager.json',
    'crypto.json',
    'engine.json',
    'market-data.json',
    'mcp.json',
    'news.json',
    'securities.json',
    'snapshot.json',
    'tools.json',
    'trading.json',
  ]);
  // Compared as text, which also fixes the indentation by two spaces and the newline at the end.
  expect(await readFile(home.path(section('mcp')), 'utf8')).toBe('{\n  "enabled": false,\n  "port": 3001\n}\n');
  expect(await json(home.path(section('ai-provider-manager')))).toEqual({
    apiKeys: {},
    credentials: {},
    workspaceCredentialDefaults: {},
    workspaceDefaultAgent: null,
    issueDefaultAgent: null,
  });
  // The mask drops the file type, which `stat` gives in the same number as the permissions.
  for (const name of files) expect((await stat(home.path('data/config', name))).mode & 0o777).toBe(0o600);
  // The default port counts although no ports file was written.
  expect(config.ports.web).toBe(47331);
  expect([config.news.feeds.length, config.news.feeds.filter(({ enabled }) => enabled).length]).toEqual([28, 8]);
  // This load reads what the first one wrote, so the defaults must survive the way to the disk and
  // back.
  expect(await loadConfig(rootsIn(home.root), {})).toEqual(config);
});

// '8080abc' counts as 8080, while 65536, one above the highest port, and -1 are passed over for
// the 5000 in the file. A file that holds just `null` gives the defaults. 'weekly' is no duration
// but loads as it stands, since the schema takes any text there.
test.for([
  ['ports', { web: 5000, mcp: 6000 }, {}, { ports: { web: 5000 } }],
  ['ports', { web: 5000 }, { BRIVORA_WEB_PORT: '8080abc' }, { ports: { web: 8080 } }],
  ['ports', { web: 5000 }, { BRIVORA_WEB_PORT: '65536' }, { ports: { web: 5000 } }],
  ['ports', { web: 5000 }, { BRIVORA_WEB_PORT: '-1' }, { ports: { web: 5000 } }],
  ['mcp', { enabled: true }, { BRIVORA_MCP_PORT: '7000' }, { mcp: { enabled: true, port: 7000 } }],
  ['tools', 'null', {}, { tools: { disabled: [] } }],
  ['snapshot', { every: ' 1h ' }, {}, { snapshot: { enabled: true, every: '1h' } }],
  ['trading', { observeExternalOrdersEvery: 'weekly' }, {}, { trading: { observeExternalOrdersEvery: 'weekly', keylessDataSources: [] } }],
  ['crypto', { provider: { type: 'ccxt', exchange: 'okx', uid: 'u' } }, {}, { crypto: { provider: { uid: 'u' } } }],
  ['news', { feeds: [] }, {}, { news: { feeds: [], intervalMinutes: 10 } }],
] as const)('%s.json with %j and the environment %j', async ([name, content, env, expected]) => {
  await using home = await currentHome({ [section(name)]: content });
  const before = await readFile(home.path(section(name)), 'utf8');
  expect(await loadConfig(rootsIn(home.root), env)).toMatchObject(expected);
  // Defaults, trimming and the environment change only what the caller gets; a usable file keeps
  // its exact text.
  expect(await readFile(home.path(section(name)), 'utf8')).toBe(before);
});

test.for([
  ['engine', { pairs: [] }, 'pairs'],
  ['snapshot', { every: '0m' }, 'Expected a positive duration such as "15m", "1h", or "2h15m"'],
  ['news', { intervalMinutes: 1.5 }, 'intervalMinutes'],
  ['news', { feeds: [{ name: 'x', source: 'x', url: 'javascript:alert(1)' }] }, 'feeds.0.url'],
  ['trading', '{"mode":', 'JSON'],
] as const)('%s.json with %j is refused while the system runs, and set aside at its start', async ([name, content, reason]) => {
  await using home = await currentHome({ [section(name)]: content });
  // Either outcome becomes text, so a load that succeeds by mistake fails the checks below instead
  // of passing unseen.
  const message = await loadConfig(rootsIn(home.root), {}, readSection).then(String, String);
  expect(message).toContain(home.path(section(name)));
  expect(message).toContain(reason);
  // While the system runs, the refused file is neither moved nor replaced.
  expect(await readdir(home.path('data/config')).then((names) => names.filter((file) => file !== '_meta.json'))).toEqual([`${name}.json`]);

  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  // The owner may have forbidden all orders in it; that holds at later starts as well.
  const instead = { ...defaultSection(name), ...(name === 'trading' && { mode: 'readonly' }) };
  const start = async () => (await loadConfig(rootsIn(home.root), {}))[name];
  // The first start sets the file aside and the second finds what that left behind; both must come
  // to the same values.
  expect([await start(), await start()]).toEqual([instead, instead]);
  expect(await noticesOf(home, 'could not')).toEqual([expect.stringContaining(home.path(section(name)))]);
});

/** The trading mode at a start, after a saved setting and at the next start, and how many notices there are. */
const modesOf = async (home: { root: string }) => {
  // The elements are awaited in turn, so each load sees what the one before it left in the home.
  // Started together, they would no longer stand for a sequence of starts.
  const [first, saved, second] = [
    await loadConfig(rootsIn(home.root), {}),
    await loadConfig(rootsIn(home.root), {}, readSection), // as after a saved setting
    await loadConfig(rootsIn(home.root), {}),
  ];
  return [first.trading.mode, saved.trading.mode, second.trading.mode, (await noticesOf(home, 'forbidden all orders')).length];
};

test.skipIf(process.platform === 'win32')('what lies in the place of a settings file holds up no start', async () => {
  await using home = await currentHome({ 'data/config/crypto.json/x': '' });
  // Opening a named pipe to read blocks until somebody writes to it, so a plain read of
  // trading.json would hang here. In the place of crypto.json there is a directory. No section is
  // called `socket`; its pipe just lies among the others.
  execFileSync('mkfifo', [home.path(section('trading')), home.path(section('socket'))]);
  await rm(home.path('data/config/_meta.json')); // all migrations run again, and keep copies
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  expect(await loadConfig(rootsIn(home.root), {})).toMatchObject({ crypto: defaultSection('crypto'), trading: { mode: 'readonly' } });
  // The directory was renamed rather than deleted, so what it holds is kept.
  expect(await readdir(home.path('data/config'))).toContainEqual(expect.stringMatching(/^crypto\.json\.unreadable-/));
});

test('orders stay forbidden when the file that forbids them is lost, and nobody else is kept from trading', async () => {
  // Every field is there but the mode, as in a file written in full by an owner who chose none.
  // With accounts present, this loads without a mode, while `{}` or no file at all gives readonly.
  const neverChosen = { observeExternalOrdersEvery: '15m', keylessDataSources: [] };
  const accounts = { 'data/config/accounts.json': [{ id: 'a' }] };
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  // Three modes and the number of notices, in the order in which `modesOf` gives them. The 1 means
  // that only one of the three loads told the owner.
  const forbidden = ['readonly', 'readonly', 'readonly', 1];
  const automatic = [undefined, undefined, undefined, 0];
  for (const [open, files, expected] of [
    [currentHome, accounts, forbidden],
    [currentHome, { ...accounts, [section('trading')]: {} }, forbidden],
    [currentHome, { ...accounts, [section('trading')]: neverChosen }, automatic],
    [currentHome, {}, automatic],
    [currentHome, { [section('trading')]: {} }, automatic],
    [tempHome, accounts, automatic], // a home that another one's accounts were copied to
  ] as const) {
    // Declared within the loop, so that each row gets a fresh home, removed before the next row
    // begins.
    await using home = await open(files);
    expect(await modesOf(home), JSON.stringify(files)).toEqual(expected);
  }
  await using home = await currentHome({ ...accounts, [section('trading')]: { ...neverChosen, mode: 'readonly' } });
  await loadConfig(rootsIn(home.root), {});
  await rm(home.path(section('trading'))); // while the system runs
  // The defaults have no mode, so falling back to them would lift the ban in the middle of a run.
  expect((await loadConfig(rootsIn(home.root), {}, readSection)).trading.mode).toBe('readonly');
});

test('with a damaged trading section back, a home whose owner never chose a mode trades as before', async () => {
  const neverChosen = { observeExternalOrdersEvery: '15m', keylessDataSources: [] };
  await using home = await currentHome({ 'data/config/accounts.json': [{ id: 'a' }], [section('trading')]: '{"obs' });
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  expect((await loadConfig(rootsIn(home.root), {})).trading.mode).toBe('readonly');
  // The readonly of the load before only stood in for the damaged file. Had it been kept as the
  // owner's own decision, the restored file would still load as readonly.
  await writeFile(home.path(section('trading')), JSON.stringify(neverChosen));
  expect((await loadConfig(rootsIn(home.root), {})).trading).toEqual(neverChosen);
});

test.for([
  ['an older copy of the settings', ''],
  ['what another program has written into them', '\n'], // no text that the file has ever held
])('%s allows nothing that was forbidden since', async ([, ending]) => {
  await using home = await currentHome({ 'data/config/accounts.json': [{ id: 'a' }] });
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  const roots = rootsIn(home.root);
  const start = async () => {
    const { trading, agent } = await loadConfig(roots, {});
    return [trading.mode, agent.allowAiTrading];
  };
  const files = ['trading', 'agent'].map((name) => home.path(section(name)));
  await writeConfigSection('trading', { mode: 'pro' }, roots);
  await writeConfigSection('agent', { allowAiTrading: true }, roots);
  expect(await start()).toEqual(['pro', true]);
  // Taken while both permissions are given; written back below, these texts are the older copy.
  const older = await Promise.all(files.map((file) => readFile(file, 'utf8')));
  await writeConfigSection('trading', { mode: 'lite' }, roots);
  await writeConfigSection('agent', { allowAiTrading: false }, roots);
  expect(await start()).toEqual(['lite', false]);
  for (const [index, file] of files.entries()) await writeFile(file, `${older[index] ?? ''}${ending}`);
  // Neither the old 'pro' nor the last chosen 'lite' comes back, but the strictest mode, and a
  // second start does not relent.
  expect([await start(), await start()]).toEqual([
    ['readonly', false],
    ['readonly', false],
  ]);
  // Two files were rolled back and two starts have seen them, yet the owner is told once.
  expect(await noticesOf(home, 'older copy')).toHaveLength(1);
  // A write through `writeConfigSection` counts as the owner's decision, so it lifts the ban that
  // the files alone could not lift.
  await writeConfigSection('trading', { mode: 'pro' }, roots);
  await writeConfigSection('agent', { allowAiTrading: true }, roots);
  expect(await start()).toEqual(['pro', true]);
});

test('what the owner allows again stays allowed while something reads the settings', async () => {
  await using home = await currentHome({ 'data/config/accounts.json': [{ id: 'a' }] });
  const roots = rootsIn(home.root);
  // Whether a read falls into the middle of a write is a matter of chance, so the change back and
  // forth is repeated.
  for (let round = 0; round < 5; round += 1) {
    for (const mode of ['readonly', 'pro']) {
      const written = new AbortController();
      const readOn = async () => {
        // Waiting for `setImmediate` between two loads lets the write and the other reader go on.
        for (; !written.signal.aborted; await setImmediate()) await readConfig(roots, {}); // a request at a time
      };
      const readers = [readOn(), readOn()];
      // Aborts after a failed write as well; otherwise the readers would go on for ever.
      await writeConfigSection('trading', { mode }, roots).finally(() => written.abort());
      await Promise.all(readers);
    }
    // Both readers have ended by now, so a ban that came back from one of their reads would show
    // here.
    expect((await readConfig(roots, {})).trading.mode).toBe('pro');
  }
});

// The second column names the places whose note is damaged after the ban, the third those whose
// note is removed before it is loaded again.
test.for<[string, string[], string[]]>([
  ['one note of the ban is lost', ['data/state'], []],
  ['the other one is', ['state'], []],
  ['an earlier release has written the ban, which knew no notes', [], ['data/state', 'state']],
])('an older copy allows no orders, also when %s', async ([, lostWithIt, lostBefore]) => {
  await using home = await currentHome({ 'data/config/accounts.json': [{ id: 'a' }] });
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  const roots = rootsIn(home.root);
  const trading = home.path(section('trading'));
  await writeConfigSection('trading', { mode: 'pro' }, roots);
  const older = await readFile(trading);
  await writeConfigSection('trading', { mode: 'readonly' }, roots);
  for (const place of lostBefore) await rm(home.path(place, 'permissions.json'));
  // In the last row no note is left, and this load is the one chance to learn of the ban from the
  // settings before the older copy replaces them.
  await loadConfig(roots, {});
  // The text breaks off within a key and cannot be parsed, so the note in the other place has to
  // carry the ban alone.
  for (const place of lostWithIt) await writeFile(home.path(place, 'permissions.json'), '{"rev');
  await writeFile(trading, older);
  expect((await loadConfig(roots, {})).trading.mode).toBe('readonly');
});

test('keys are sealed in their file, read as they were entered, and come back from a masked answer', async () => {
  // The key lies in the file in plain text, as if entered by hand, and an empty one stands beside
  // it that must stay empty.
  await using home = await currentHome({ [section('market-data')]: { providerKeys: { fred: 'plain-key-fred', fmp: '' } } });
  const { marketData } = await loadConfig(rootsIn(home.root), {});
  expect(marketData.providerKeys).toEqual({ fred: 'plain-key-fred', fmp: '' });

  const shown = maskSecrets(marketData);
  expect(shown.providerKeys).toEqual({ fred: '****fred', fmp: '' });
  // Sends the mask back for `fred` together with a new key for `eia`. The mask has to turn into
  // the stored key again; saved as it is, '****fred' would replace the real one.
  const edited = { ...shown, providerKeys: { ...shown.providerKeys, eia: 'new-key-eia' } };
  const written = await writeConfigSection('marketData', edited, rootsIn(home.root));
  expect(written.providerKeys).toEqual({ fred: 'plain-key-fred', fmp: '', eia: 'new-key-eia' });

  // Both keys contain `key-`, so one pattern shows that neither is left in plain text.
  expect(await readFile(home.path(section('market-data')), 'utf8')).not.toMatch(/key-/);
  expect((await readMarketDataConfig(rootsIn(home.root))).providerKeys).toEqual(written.providerKeys);
});

test('keys that do not open on this machine count as none, and stay in the file until they are replaced', async () => {
  await using home = await currentHome();
  const provider = { type: 'alpaca', apiKey: 'first-key', secretKey: 'first-secret' };
  await writeConfigSection('securities', { provider }, rootsIn(home.root));
  // Kept so that the first sealing key can return later, in another home.
  const key = await readFile(home.path('sealing.key'));
  await rm(home.path('sealing.key'));
  // Without the sealing key both fields are simply absent, and the load does not fail.
  expect((await loadConfig(rootsIn(home.root), {})).securities.provider).toEqual({ type: 'alpaca', paper: true });

  // Replaces `apiKey` and says nothing of `secretKey`, whose sealed text cannot be opened at this
  // moment.
  await writeConfigSection('securities', { provider: { type: 'alpaca', apiKey: 'second-key' } }, rootsIn(home.root));
  const stored = (await json(home.path(section('securities')))) as { provider: { secretKey: string } };
  // `rm` fails on a missing path, so this also shows that the second write made a new sealing key.
  await rm(home.path('sealing.key'));
  await using back = await currentHome({ 'sealing.key': key.toString(), [section('securities')]: stored });
  // With the first sealing key back, `first-secret` opens, so the write in between had kept its
  // sealed text. `second-key` was sealed with the other key and is therefore absent.
  expect((await loadConfig(rootsIn(back.root), {})).securities.provider).toEqual({
    type: 'alpaca',
    paper: true,
    secretKey: 'first-secret',
  });
});

test('saving the web port keeps the pins that the shell has in the same file', async () => {
  await using home = await tempHome({ [section('ports')]: { web: 1, uta: 2, connector: 3, other: 4 } });
  expect(await writeConfigSection('ports', { web: 5, uta: 6 }, rootsIn(home.root))).toEqual({ web: 5 });
  // The caller's 6 for `uta` is not taken over the 2 in the file, `connector` stays, and the
  // unknown `other` is dropped.
  expect(await json(home.path(section('ports')))).toEqual({ web: 5, uta: 2, connector: 3 });
});

test('a refused section leaves its file; a file that could not be used is kept beside the new one', async () => {
  await using home = await tempHome({ [section('tools')]: '{"disabled":' });
  // The new value is checked before anything is moved, so even the broken file still lies under
  // its own name.
  await expect(writeConfigSection('tools', { disabled: 'all' }, rootsIn(home.root))).rejects.toThrow('disabled');
  expect(await readdir(home.path('data/config'))).toEqual(['tools.json']);

  using warned = vi.spyOn(console, 'warn').mockReturnValue();
  await writeConfigSection('tools', { disabled: ['x'] }, rootsIn(home.root));
  expect(warned).toHaveBeenCalledOnce();
  const config = { tools: { disabled: [] } };
  // The passed config disables nothing, so 'x' can only come from the file.
  expect(await readToolsConfig(home.root, config)).toEqual({ disabled: ['x'] });
  // Just two files are left in the directory, so the one with another name is the copy set aside.
  const kept = (await readdir(home.path('data/config'))).find((name) => name !== 'tools.json');
  expect(await readFile(home.path('data/config', kept ?? ''), 'utf8')).toBe('{"disabled":');
});

test('tools that the owner has switched off stay so while their file is broken or gone', async () => {
  await using home = await tempHome({ [section('tools')]: { disabled: ['placeOrder'] } });
  // Falling back to this would hand `placeOrder` to the agents again.
  const config = { tools: { disabled: [] } };
  const disabled = async () => (await readToolsConfig(home.root, config)).disabled;
  expect(await disabled()).toEqual(['placeOrder']);
  // The comma after the last entry makes this invalid JSON, although the tool's name can still be
  // read in it.
  await writeFile(home.path(section('tools')), '{"disabled": ["placeOrder",]}');
  expect(await disabled()).toEqual(['placeOrder']);
  await rm(home.path(section('tools')));
  expect(await disabled()).toEqual(['placeOrder']);
});

test('changes of one section at the same moment all land', async () => {
  await using home = await tempHome();
  const names = Array.from({ length: 10 }, (_, index) => `vendor-${index}`);
  // Each change adds its name twice to the list it is given. Ten names in the order of the calls
  // show that no change worked on an outdated list and that doubles fall away.
  await Promise.all(names.map((name) => updateExtraVendors((current) => [...current, name, name], home.root)));
  expect((await readMarketDataConfig(rootsIn(home.root))).extraVendors).toEqual(names);
});
