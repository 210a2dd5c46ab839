/*
 * Runs the account list against real files in a temporary home: sealing, repair, conversion of old
 * records, and the removal of throwaway accounts. Tests bring a home into some state, often by
 * writing the list or the key file directly, and then read it through `readUTAsConfig`, which
 * repairs what it finds. What was repaired is then checked on disk as well as in the result.
 * Several tests read twice, because a repair has to settle in one read and must not be told or
 * repeated at the next.
 */
import { readdir, readFile, rm, stat, writeFile, symlink } from 'node:fs/promises';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import {
  accountListsSetAside,
  purgeEphemeralUTAs,
  readUTAsConfig,
  utaConfigSchema,
  wipeUTATradingData,
  writeUTAsConfig,
} from './accounts.ts';
import { seal, unseal, type SealedEnvelope } from './sealing.ts';

const list = 'data/config/accounts.json';
/**
 * Goes through the schema so that defaults such as `enabled: true` and `guards: []` are filled in,
 * as they are in what `readUTAsConfig` gives.
 */
const accountConfig = (id: string, more: object = {}) => utaConfigSchema.parse({ id, presetId: 'mock-simulator', ...more });
type Home = Awaited<ReturnType<typeof tempHome>>;
/**
 * Gives the content as it was stored, without the account schema, so that unconverted records can
 * be looked at, too. The mask leaves the permission bits of the mode: only the file's owner may
 * read and write it.
 */
const readSealedFile = async (home: Home, file = list) => {
  const envelope = JSON.parse(await readFile(home.path(file), 'utf8')) as SealedEnvelope;
  expect((await stat(home.path(file))).mode & 0o777).toBe(0o600);
  return unseal(envelope, home.root);
};

test('the first read makes an empty sealed list; changes at the same moment all land', async () => {
  await using home = await tempHome();
  expect(await readUTAsConfig(home.root)).toEqual([]);
  expect(await readSealedFile(home)).toEqual([]);
  const ids = Array.from({ length: 8 }, (_, index) => `account-${index}`);
  // Each change builds on the list it is handed under the lock. If two of them got the same list,
  // the later write would drop the other's account. The order of the calls is kept as well.
  await Promise.all(ids.map((id) => writeUTAsConfig((accounts) => [...accounts, accountConfig(id)], home.root)));
  expect((await readUTAsConfig(home.root)).map(({ id }) => id)).toEqual(ids);
});

test('a plain list is sealed when it is read', async () => {
  // `other` is unknown to the schema, so it is gone from both the result and the sealed file.
  await using home = await tempHome({ [list]: [{ id: 'a', presetId: 'okx', presetConfig: { apiKey: 'clear' }, other: 1 }] });
  const accounts = await readUTAsConfig(home.root);
  expect(accounts).toEqual([accountConfig('a', { presetId: 'okx', presetConfig: { apiKey: 'clear' } })]);
  expect(await readSealedFile(home)).toEqual(accounts);
});

const limit = { type: 'max-position-size', options: { maxPercentOfEquity: 10 } };
// The last column is what remains of account `a` once the older copy is back. For larger positions
// the copy has `guards: []`, while only orders with the limit are noted as allowed, so the account
// becomes read-only. Removal notes the account without its use, so it comes back switched off.
test.for([
  ['orders', { readOnly: true }, { readOnly: true }],
  ['the account', { enabled: false }, { enabled: false }],
  ['larger positions', { guards: [limit] }, { readOnly: true }],
  ['a removed account', undefined, { enabled: false }],
] as const)('an older copy of the list does not allow %s again', async ([, forbidden, inForce]) => {
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  await using home = await tempHome();
  await writeUTAsConfig(() => [accountConfig('a'), accountConfig('b')], home.root);
  const yesterday = await readFile(home.path(list));
  await writeUTAsConfig(() => [...(forbidden ? [accountConfig('a', forbidden)] : []), accountConfig('b')], home.root);
  if (forbidden) {
    // The read that follows has to note the permissions again from the list alone. A removed
    // account is left out of this, because the current list no longer tells anything about it:
    // only the note made by the write does.
    for (const place of ['data/state', 'state']) await rm(home.path(place, 'permissions.json')); // as of an earlier release
    await readUTAsConfig(home.root);
  }
  await writeFile(home.path(list), yesterday);
  expect(await readUTAsConfig(home.root)).toEqual([accountConfig('a', inForce), accountConfig('b')]);
  expect(await readUTAsConfig(home.root)).toEqual([accountConfig('a', inForce), accountConfig('b')]); // at the next start, too
  // One notice for two reads: the first stores the restricted list, so the second finds nothing
  // left to restrict.
  expect(await ownerNotices(home.root).list()).toMatchObject([{ text: expect.stringMatching(/accounts\.json allows .* from a until/) }]);
  // A change through `writeUTAsConfig` renews the noted permissions; replacing the file, as above,
  // does not.
  await writeUTAsConfig(() => [accountConfig('a'), accountConfig('b')], home.root); // the owner decides anew
  expect(await readUTAsConfig(home.root)).toEqual([accountConfig('a'), accountConfig('b')]);
});

test('a list that no longer opens is set aside once, however many read it', async () => {
  await using other = await tempHome();
  const foreign = JSON.stringify(await seal([accountConfig('a')], other.root));
  await using home = await tempHome({ [list]: foreign });
  using told = vi.spyOn(console, 'error').mockReturnValue();
  // Both reads fail to unseal and then wait for the lock. The first moves the file away and stores
  // an empty list; the second finds that list, which opens, and has nothing to move.
  expect(await Promise.all([readUTAsConfig(home.root), readUTAsConfig(home.root)])).toEqual([[], []]);
  const [kept = '', ...more] = (await readdir(home.path('data/config'))).filter((name) => name !== 'accounts.json');
  expect(kept).toMatch(/^accounts\.json\.sealed-unreadable-\d+$/);
  expect(more).toEqual([]);
  expect(JSON.parse(await readFile(home.path('data/config', kept), 'utf8'))).toEqual(JSON.parse(foreign));
  expect(told.mock.calls.flat().join('\n')).toContain(`The file was preserved at ${home.path('data/config', kept)}.`);
});

test('accounts whose key was lost come back with it, in whatever order they arrive', async () => {
  await using home = await tempHome();
  await writeUTAsConfig(() => [accountConfig('a')], home.root);
  const key = await readFile(home.path('sealing.key'));
  using _ = vi.spyOn(console, 'error').mockReturnValue();
  // Swaps the key file, or removes it, and reads twice. Gives the ids of the accounts and how many
  // lists are still set aside.
  const withKey = async (text: Buffer | undefined) => {
    await (text === undefined ? rm(home.path('sealing.key')) : writeFile(home.path('sealing.key'), text));
    const accounts = await readUTAsConfig(home.root);
    expect(await readUTAsConfig(home.root)).toEqual(accounts);
    return [accounts.map(({ id }) => id), (await accountListsSetAside(home.root)).length];
  };
  expect(await withKey(undefined)).toEqual([[], 1]);
  // The empty list sealed in between does not open with this key either, but it is too short to
  // hold an account and is not set aside. Otherwise the count would be 1.
  expect(await withKey(key)).toEqual([['a'], 0]);

  expect(await withKey(undefined)).toEqual([[], 1]);
  await writeUTAsConfig(() => [accountConfig('entered anew')], home.root);
  const second = await readFile(home.path('sealing.key'));
  // Each key brings back its own list and sets the other's aside, so one always remains. The
  // newest is tried first, but it does not open with this key, and the search goes on to the older
  // one.
  expect(await withKey(key)).toEqual([['a'], 1]);
  expect(await withKey(second)).toEqual([['entered anew'], 1]);
});

test('a key file that cannot be read just now sets nothing aside', async () => {
  await using home = await tempHome();
  const before = JSON.stringify(await seal([accountConfig('a')], home.root));
  await using unreadable = await tempHome({ [list]: before });
  // The link points to itself.
  await symlink('sealing.key', unreadable.path('sealing.key')); // reading it fails for another reason than its absence
  // Only an `UnsealError` means that the key does not fit. Were this failure taken for one, a
  // sound list would be moved away and an empty one put in its place.
  await expect(readUTAsConfig(unreadable.root)).rejects.toThrow('ELOOP');
  expect(await readdir(unreadable.path('data/config'))).toEqual(['accounts.json']);
});

test.for([
  ['a record without a preset', [{ id: 'a' }]],
  ['no list', { accounts: [] }],
  ['a throwaway account on a real broker', [{ id: 'a', presetId: 'alpaca', ephemeral: true }]],
] as const)('%s is told, and the file stays', async ([, content]) => {
  await using home = await tempHome({ [list]: content });
  await expect(readUTAsConfig(home.root)).rejects.toThrow(home.path(list));
  expect(JSON.parse(await readFile(home.path(list), 'utf8'))).toEqual(content);
  await using sound = await tempHome();
  // The same content given as a change fails in the schema before anything is noted or stored, so
  // the list stays empty.
  await expect(writeUTAsConfig(() => content as never, sound.root)).rejects.toThrow();
  expect(await readUTAsConfig(sound.root)).toEqual([]);
});

const ccxt = (brokerConfig: object) => ({ type: 'ccxt', brokerConfig });
// The last column is the expected `presetConfig`. With no flag set, an exchange counts as live but
// alpaca as paper, and for bybit `sandbox` wins over `demoTrading`. `apiSecret` becomes `secret`,
// and fields that the preset does not use, such as bybit's `password`, are dropped.
test.for([
  [ccxt({ exchange: 'OKX', demoTrading: true, apiKey: '', secret: 's' }), 'okx', { mode: 'demo', secret: 's' }],
  [ccxt({ exchange: 'okx', apiSecret: 's', password: 'p' }), 'okx', { mode: 'live', secret: 's', password: 'p' }],
  [ccxt({ exchange: 'bitget', sandbox: true }), 'bitget', { mode: 'demo' }],
  [ccxt({ exchange: 'bitget' }), 'bitget', { mode: 'live' }],
  [ccxt({ exchange: 'bybit', sandbox: true, demoTrading: true }), 'bybit', { mode: 'testnet' }],
  [ccxt({ exchange: 'bybit', demoTrading: true, password: 'p' }), 'bybit', { mode: 'demo' }],
  [
    ccxt({ exchange: 'hyperliquid', walletAddress: 'w', privateKey: 'k' }),
    'hyperliquid',
    { mode: 'live', walletAddress: 'w', privateKey: 'k' },
  ],
  [ccxt({ exchange: 'kraken', apiKey: 'k' }), 'ccxt-custom', { exchange: 'kraken', sandbox: false, demoTrading: false, apiKey: 'k' }],
  [{ type: 'alpaca', brokerConfig: { apiKey: '', extra: 1 } }, 'alpaca', { mode: 'paper', apiKey: '' }],
  [{ type: 'alpaca', brokerConfig: { paper: false } }, 'alpaca', { mode: 'live' }],
  [{ type: 'ibkr', brokerConfig: { host: 'h', port: 0 } }, 'ibkr-tws', { host: 'h', port: 0 }],
] as const)('an account of an older release: %j', async ([record, presetId, presetConfig]) => {
  const legacy = { id: 'old', label: 'Old', guards: [{ type: 'g' }], enabled: false, ...record };
  // Four records: one in today's shape that must pass unchanged, the one to convert, and two that
  // cannot be converted. The third has no id and is therefore told as `<unknown>`.
  await using home = await tempHome({ [list]: [accountConfig('new'), legacy, ccxt({ exchange: '' }), { id: 'odd', type: 'odd' }] });
  using told = vi.spyOn(console, 'warn').mockReturnValue();
  const expected = accountConfig('old', { label: 'Old', guards: [{ type: 'g' }], enabled: false, presetId, presetConfig });
  expect(await readUTAsConfig(home.root)).toEqual([accountConfig('new'), expected]);
  expect(await readSealedFile(home)).toEqual([accountConfig('new'), expected]);
  // The backup keeps all four records, also the two that the list lost.
  expect(await readSealedFile(home, `${list}.backup-pre-preset`)).toHaveLength(4);
  expect(told.mock.calls).toEqual([
    [
      `accounts.json: migrated 1 legacy record(s) to preset shape (backup: ${home.path(list)}.backup-pre-preset).` +
        ' Skipped (unknown engine, recreate manually): <unknown>, odd.',
    ],
  ]);
});

test('throwaway accounts go with their trading data; an account added meanwhile stays', async () => {
  await using home = await tempHome({ 'data/trading/gone/commit.json': {}, 'data/trading/kept/commit.json': {} });
  const read = [accountConfig('gone', { ephemeral: true, label: 'Try' }), accountConfig('kept')];
  // `added` is missing from `read`, as if it came after the start had read the list. The purge
  // filters the stored list instead of writing `read` back, so the account survives.
  await writeUTAsConfig(() => [...read, accountConfig('added')], home.root);
  using told = vi.spyOn(console, 'log').mockReturnValue();
  expect((await purgeEphemeralUTAs(read, home.root)).map(({ id }) => id)).toEqual(['kept', 'added']);
  expect(told.mock.calls).toEqual([['startup: purging ephemeral UTA gone (Try)']]);
  expect(await readdir(home.path('data/trading'))).toEqual(['kept']);
});

// Most of these resolve to a place that does not lie directly under `data/trading`. `kept/` does
// resolve to `data/trading/kept`, and is refused only because the last part of that path, `kept`,
// differs from the id.
test.for(['', '.', '..', '../config', 'kept/', 'kept/x', '/'])('the id %j removes no trading data', async (id) => {
  await using home = await tempHome({ 'data/trading/kept/x/commit.json': {}, 'data/config/x.json': {} });
  await wipeUTATradingData(id, home.root);
  // Everything is still there: `data`, `data/trading`, `kept`, `x` and its `commit.json`,
  // `data/config` and its `x.json` make seven.
  expect(await readdir(home.root, { recursive: true })).toHaveLength(7);
});
