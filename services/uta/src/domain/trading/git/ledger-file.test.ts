import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync } from 'node:fs';
import { copyFile, cp, mkdir, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import type { GitExportState, Operation } from '@corvask/uta-protocol/ledger.ts';
import { Decimal } from 'decimal.js';
import { expect, test } from 'vitest';
import { MockBroker } from '../brokers/mock/mock-broker.ts';
import { openLedgerFile } from './ledger-file.ts';
import { lastKnownState } from './commit-record.ts';
import { balanceDifferenceCommit } from './observation-commits.ts';
import { placeOperation, pushAll, simulatedLedger, stock } from './simulated-ledger-fixture.ts';
import type { TradingGit, TradingGitConfig } from './trading-git.ts';

type Home = Awaited<ReturnType<typeof tempHome>>;
const fileOf = (home: Home, id = 'sim') => home.path('data/trading', id, 'commit.json');

const messagesOf = ({ git }: { git: TradingGit }) => git.exportState().commits.map(({ message }) => message);

/** Opens the account's ledger on a broker of its own; gives what was warned about too. */
async function openLedger(home: Home, id = 'sim', config: Partial<TradingGitConfig> = {}) {
  const warnings: string[] = [];
  const warn = (message: string) => void warnings.push(message);
  const file = await openLedgerFile(id, home.root, { warn, onReplaced: warn });
  const git = simulatedLedger(new MockBroker(), file, config);
  return { git, warnings, [Symbol.asyncDispose]: () => git.close() };
}

test('the file is there after the first push, and storing, loading and storing again changes no byte of it', async () => {
  await using home = await tempHome();
  const first = await openLedger(home);
  expect(await readdir(home.root)).toEqual([]);
  const { hash } = await pushAll(first.git, placeOperation('BUY', '0.0000001'), { action: 'cancelOrder', orderId: 'none' });
  const text = await readFile(fileOf(home), 'utf8');
  expect(text).toBe(JSON.stringify(first.git.exportState(), null, 2));
  expect(JSON.parse(text)).toMatchObject({ head: hash, commits: [{ operations: [{ order: { totalQuantity: '1e-7' } }, {}] }] });
  expect(text).not.toContain('lmtPrice');
  expect((await stat(fileOf(home))).mode & 0o777).toBe(0o600);
  first.git.add(placeOperation('BUY', 1));
  first.git.commit('left pending');
  await first.git.close();

  await using second = await openLedger(home);
  expect(second.git.status()).toMatchObject({ commitCount: 2, staged: [], pendingHash: null });
  const error = 'Not sent: this account was connected anew before it went out.';
  const dropped = { parentHash: hash, message: '[dropped] left pending', results: [{ status: 'rejected', error }] };
  expect(second.git.exportState().commits.at(-1)).toMatchObject(dropped);
  expect(second.git.status().dropped).toMatchObject({ message: 'left pending' });
  await pushAll(second.git, placeOperation('SELL', 1));
  expect(second.git.status().dropped).toBeUndefined();
  const grown = await readFile(fileOf(home), 'utf8');
  expect(grown).toBe(JSON.stringify(second.git.exportState(), null, 2));
  expect(grown.startsWith(text.slice(0, text.lastIndexOf('\n  ],')))).toBe(true);
  expect(await readdir(home.path('data/trading/sim'))).toContain('commit.json');
});

test('a commit that nobody decided on is told until the owner decides, whatever the broker tells and agents withdraw or send', async () => {
  await using home = await tempHome();
  const first = await openLedger(home);
  first.git.add(placeOperation('BUY', 1));
  first.git.commit('left pending');
  await first.git.close();
  for (let start = 0; start < 3; start += 1) {
    await using later = await openLedger(home);
    expect(later.git.status().dropped).toMatchObject({ message: 'left pending' });
    const difference = { nerithId: 'sim|AAPL', quantityDelta: new Decimal(1), markPrice: new Decimal(1) };
    await later.git.record(balanceDifferenceCommit(difference), lastKnownState([]));
    later.git.add(placeOperation('BUY', 1));
    await later.git.reject(undefined, later.git.commit('rather not').hash, '@resume-ada');
    later.git.add(placeOperation('BUY', 1));
    await later.git.push(later.git.commit('on my own').hash, '@resume-ada');
    expect(later.git.status().dropped).toMatchObject({ message: 'left pending' });
  }
});

test('what was being sent when trading stopped is told until the next decision, beside a commit that waited', async () => {
  await using home = await tempHome();
  const broker = Promise.withResolvers<unknown>();
  const first = await openLedger(home, 'sim', { executeOperation: () => broker.promise });
  for (const quantity of [1, 2]) first.git.add(placeOperation('BUY', quantity));
  const pushing = first.git.push(first.git.commit('two orders').hash);
  const closing = first.git.close();
  broker.resolve({ success: true, orderId: 'one' });
  await Promise.all([pushing, closing]);
  for (let start = 0; start < 2; start += 1) {
    await using later = await openLedger(home);
    expect(later.git.status()).toMatchObject({ cutOff: { message: 'two orders' }, ...(start > 0 && { dropped: { message: 'waits' } }) });
    later.git.add(placeOperation('BUY', 1));
    await later.git.push(later.git.commit('on my own').hash, '@resume-ada');
    later.git.add(placeOperation('BUY', 1));
    later.git.commit('waits');
  }
  await using last = await openLedger(home);
  await pushAll(last.git, placeOperation('SELL', 1));
  expect(last.git.status().cutOff).toBeUndefined();
});

test('an agent that proposes and takes back without end fills neither the ledger nor the journal', async () => {
  await using home = await tempHome();
  const by = '@resume-ada';
  const first = await openLedger(home);
  await pushAll(first.git, placeOperation('BUY', 1));
  for (let round = 0; round < 3000; round += 1) {
    first.git.setDraftAuthor(first.git.add(placeOperation('BUY', 1)), by);
    await first.git.reject(undefined, first.git.commit('x'.repeat(1000), by).hash, by);
  }
  expect(first.git.status()).toMatchObject({ commitCount: 51, pendingHash: null, staged: [] });
  await eventually(async () => expect((await stat(`${fileOf(home)}.journal`)).size).toBeLessThan(2e6));
  await using next = await openLedger(home);
  expect(next.git.status()).toMatchObject({ commitCount: 51 });
  expect(next.git.status().dropped).toBeUndefined();
});

const statuses = ({ commits }: Pick<GitExportState, 'commits'>) => commits.flatMap(({ results }) => results.map(({ status }) => status));

test('an older release finds no withdrawn order that it would take for one at the broker', async () => {
  await using home = await tempHome();
  const first = await openLedger(home);
  first.git.add(placeOperation('BUY', 1));
  await first.git.reject('too late', first.git.commit('Trim').hash, '@resume-ada');
  expect(statuses(first.git.exportState())).toEqual(['withdrawn']);
  await first.git.close();
  expect(statuses(JSON.parse(await readFile(fileOf(home), 'utf8')) as GitExportState)).toEqual(['user-rejected']);
  await using second = await openLedger(home);
  expect(statuses(second.git.exportState())).toEqual(['withdrawn']);
});

test.for([
  ['alpaca-live', 'data/securities-trading/commit.json', 1],
  ['someone-else', 'data/securities-trading/commit.json', 0],
  ['alpaca-live', 'data/trading/alpaca-live/commit.json', 1],
] as const)('account %s with %s starts with %i commit(s)', async ([id, path, commits]) => {
  await using home = await tempHome();
  const source = await openLedger(home, 'source');
  await pushAll(source.git, placeOperation('BUY', 1));
  await source.git.close();
  const stored = await readFile(fileOf(home, 'source'), 'utf8');
  await mkdir(home.path(path, '..'), { recursive: true });
  await writeFile(home.path(path), stored);
  await using opened = await openLedger(home, id);
  expect(opened.git.commitCount).toBe(commits);
  await pushAll(opened.git, placeOperation('BUY', 1));
  expect(JSON.parse(await readFile(fileOf(home, id), 'utf8'))).toMatchObject({ commits: { length: commits + 1 } });
  if (path !== `data/trading/${id}/commit.json`) expect(await readFile(home.path(path), 'utf8')).toBe(stored);
});

test('a file that cannot be read is kept, one that holds "null" is empty, and one that holds something else stops the account', async () => {
  await using home = await tempHome({
    'data/trading/cut/commit.json': '{"commits": [',
    'data/trading/empty/commit.json': 'null',
    'data/trading/odd/commit.json': '{}',
  });
  await using cut = await openLedger(home, 'cut');
  expect(cut.git.commitCount).toBe(0);
  await pushAll(cut.git, placeOperation('BUY', 1));
  const kept = (await readdir(home.path('data/trading/cut'))).find((name) => name.startsWith('commit.json.unreadable-'));
  expect(await readFile(home.path('data/trading/cut', kept ?? ''), 'utf8')).toBe('{"commits": [');
  expect(cut.warnings).toEqual([expect.stringContaining(kept ?? '')]);
  await using empty = await openLedger(home, 'empty');
  expect(empty.git.commitCount).toBe(0);
  await expect(openLedger(home, 'odd')).rejects.toThrow('holds no ledger');
  for (const id of ['', '.', '..', 'a/b', 'a\\b', 'a|b']) await expect(openLedger(home, id)).rejects.toThrow('cannot be an account id');
});

test('opening a ledger again takes it from whoever had it, with nothing lost', async () => {
  await using home = await tempHome();
  const answer = Promise.withResolvers<unknown>();
  const started = Promise.withResolvers<void>();
  const executeOperation = () => {
    started.resolve();
    return answer.promise;
  };
  const old = await openLedger(home, 'sim', { executeOperation });
  old.git.add(placeOperation('BUY', 1));
  const { hash } = old.git.commit('hangs at the broker');
  const push = old.git.push(hash);
  await started.promise;
  const filled = { orderId: 'other', symbol: 'MSFT', previousStatus: 'submitted', currentStatus: 'filled' } as const;
  await old.git.sync([filled], lastKnownState([])); // replaces the file while the push is only in the journal

  await using next = await openLedger(home);
  const error = 'Outcome unknown: check the broker before placing this again.';
  expect(next.git.show(hash)).toMatchObject({ results: [{ success: false, status: 'unknown', error }] });
  await pushAll(next.git, placeOperation('BUY', 2));
  const text = await readFile(fileOf(home), 'utf8');
  answer.resolve({ success: true, orderId: 'late' });
  await expect(push).rejects.toThrow('may not write it any more');
  await old.git.close();
  expect(await readFile(fileOf(home), 'utf8')).toBe(text);
  expect(await readFile(`${fileOf(home)}.journal`, 'utf8')).toContain('"message":"test"'); // the new owner's
});

test('nothing is sent while the disk takes no journal, and what was sent is written as soon as it takes it again', async () => {
  await using home = await tempHome({ 'data/trading/sim': 'a file where the directory should be' });
  const sent: unknown[] = [];
  let breakDisk = false;
  const executeOperation = async (operation: unknown) => {
    sent.push(operation);
    if (breakDisk) {
      await rm(home.path('data/trading/sim'), { recursive: true });
      await writeFile(home.path('data/trading/sim'), '');
    }
    return { success: true, orderId: `order-${sent.length}` };
  };
  await expect(openLedger(home)).rejects.toThrow();
  await rm(home.path('data/trading/sim'));
  const { git } = await openLedger(home, 'sim', { executeOperation });
  await writeFile(home.path('data/trading/sim'), '');
  git.add(placeOperation('BUY', 1));
  git.add(placeOperation('BUY', 2));
  const { hash } = git.commit('two');
  await expect(git.push(hash)).rejects.toThrow('Nothing was sent: ');
  expect(sent).toEqual([]);
  expect(git.status().pendingHash).toBe(hash);

  await rm(home.path('data/trading/sim'));
  breakDisk = true;
  await expect(git.push(hash)).rejects.toThrow(`(orders were sent, see commit ${hash})`);
  expect(sent).toHaveLength(1);
  expect(git.show(hash)?.results).toMatchObject([
    { orderId: 'order-1' },
    { status: 'rejected', error: expect.stringMatching(/^Not sent: /) },
  ]);
  await expect(git.close()).rejects.toThrow();

  await rm(home.path('data/trading/sim'));
  await using next = await openLedger(home); // the old ledger still holds what the disk refused
  expect([...next.git.orders.orderIds]).toEqual(['order-1']);
});

test.for([
  ['a new ledger', 0],
  ['a long ledger, whose file follows its journal', 300_000],
] as const)('a process killed in mid-push leaves what it sent: %s', async ([, messageLength]) => {
  await using home = await tempHome();
  const script = `
    import { MockBroker } from '${new URL('../brokers/mock/mock-broker.ts', import.meta.url).href}';
    import { openLedgerFile } from '${new URL('ledger-file.ts', import.meta.url).href}';
    import { placeOperation, pushAll, simulatedLedger, stock } from '${new URL('simulated-ledger-fixture.ts', import.meta.url).href}';
    let left = 3;
    const executeOperation = async () => {
      left -= 1;
      if (left === 0) process.kill(process.pid, 'SIGKILL');
      return { success: true, orderId: 'order-' + left };
    };
    const git = simulatedLedger(new MockBroker(), await openLedgerFile('sim', process.argv[1]), { executeOperation });
    git.add(placeOperation('BUY', 1));
    await git.push(git.commit('x'.repeat(${messageLength})).hash);
    await pushAll(git, placeOperation('BUY', 1), placeOperation('BUY', 2), placeOperation('BUY', 3));`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script, home.root], { stdio: 'inherit' });
  expect(await once(child, 'exit')).toEqual([null, 'SIGKILL']);

  for (const warned of [1, 0]) {
    const opened = await openLedger(home);
    expect(opened.warnings).toHaveLength(warned);
    expect(opened.git.exportState().commits.map(({ results }) => results.map(({ orderId, error }) => orderId ?? error))).toEqual([
      ['order-2'],
      ['order-1', 'Outcome unknown: check the broker before placing this again.', 'Not sent: the service stopped before its turn.'],
    ]);
    expect(opened.git.status()).toMatchObject({ staged: [], pendingHash: null, head: opened.git.log()[0]?.hash });
    await opened.git.close();
    expect(await readdir(home.path('data/trading/sim'))).toEqual(['commit.json']);
  }
});

test('a long ledger is traded on while the disk has no room for another copy of it', async () => {
  await using home = await tempHome();
  await mkdir(home.path('data/trading/sim'), { recursive: true });
  await symlink('/nowhere/commit.json', fileOf(home)); // the journal can be written, the file cannot
  const pushLong = ({ git }: Awaited<ReturnType<typeof openLedger>>) => {
    git.add(placeOperation('BUY', 1));
    return git.push(git.commit('x'.repeat(300_000)).hash);
  };
  for (const before of [0, 2]) {
    const opened = await openLedger(home);
    expect(opened.git.commitCount).toBe(before);
    await pushLong(opened);
    await eventually(() => expect(opened.warnings).toContainEqual(expect.stringContaining('could not follow')));
    await pushLong(opened);
    await opened.git.close();
  }
  await rm(fileOf(home));
  const whole = await openLedger(home);
  await whole.git.close();
  expect(await readdir(home.path('data/trading/sim'))).toEqual(['commit.json']);
  expect(await readFile(fileOf(home), 'utf8')).toBe(JSON.stringify(whole.git.exportState(), null, 2));
  expect(whole.git.commitCount).toBe(4);
});

test('a full disk does not keep the owner from an account whose last push was cut short', async () => {
  const push = {
    hash: 'abc',
    message: 'Out',
    operations: [
      { action: 'cancelOrder', orderId: '1' },
      { action: 'closePosition', contract: { symbol: 'AAPL' } }, // goes out although the disk doesn't take its line
    ],
    timestamp: '2030-01-01T00:00:00.000Z',
  };
  await using home = await tempHome({ 'data/trading/sim/commit.json.journal': `${JSON.stringify({ push, after: 0 })}\n` });
  await symlink('/nowhere/commit.json', fileOf(home));
  const { git, warnings } = await openLedger(home);
  const lost = { status: 'unknown', error: expect.stringContaining('Outcome unknown') };
  expect(git.show('abc')).toMatchObject({ results: [lost, lost] });
  expect(warnings).toContainEqual(expect.stringContaining('Could not write'));
  git.add(placeOperation('BUY', 1));
  await expect(git.push(git.commit('x').hash)).rejects.toThrow('Nothing was sent: Could not write');
  await rm(fileOf(home));
  await git.close();
  expect(await readdir(home.path('data/trading/sim'))).toContain('commit.json');
});

test('the sale of a whole position is on the disk before it goes out, also while that is full', async () => {
  await using home = await tempHome({ 'state/other': '', 'data/trading/sim/other': '' });
  const [reserve, journal] = [home.path('state/spare-room'), `${fileOf(home)}.journal`];
  let journalled = '';
  const executeOperation = async () => {
    journalled = await readFile(journal, 'utf8');
    return { success: true, orderId: '1' };
  };
  await symlink('/nowhere/commit.json', fileOf(home)); // a long ledger has no room for another copy in any case
  const { git } = await openLedger(home, 'sim', { executeOperation });
  await symlink('/dev/full', reserve); // the journal has room once the reserve is given up
  await symlink(reserve, journal);
  git.add(placeOperation('BUY', 1));
  const { hash } = git.commit('buy');
  await expect(git.push(hash)).rejects.toThrow(/^Nothing was sent: .* the disk is full/);
  await expect(git.reject('no room', hash)).rejects.toThrow('nothing was sent, see commit');
  const sale = git.sendAheadOfPending([{ action: 'closePosition', contract: placeOperation('SELL', 1).contract }], 'out', Infinity);
  await expect(sale).rejects.toThrow('orders were sent, see commit');
  expect(journalled).toContain('"message":"out"');
  await rm(fileOf(home));
  await git.close();
});

test.for([
  ['nowhere', 0, ['cut off', 'sell'], 'unknown'],
  ['in the file alone', 1, ['buy', 'sell'], 'filled'],
] as const)(
  'a push whose end the journal lacks, and which stands %s, comes once, before what went out after it',
  async ([, inFile, messages, status]) => {
    await using home = await tempHome();
    const first = await openLedger(home);
    for (const side of ['BUY', 'SELL'] as const) {
      first.git.add(placeOperation(side, 1));
      await first.git.push(first.git.commit(side.toLowerCase()).hash);
    }
    const { commits } = first.git.exportState();
    const [buy, sell] = commits;
    await first.git.close();
    const push = { ...buy, message: 'cut off' };
    const lines = [{ waiting: push }, { push, after: 0 }, { push: sell, after: 1 }, { commit: sell, index: 1 }];
    if (inFile === 0) await rm(fileOf(home));
    else await writeFile(fileOf(home), JSON.stringify({ commits: [buy], head: buy?.hash }));
    await writeFile(`${fileOf(home)}.journal`, lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
    await using next = await openLedger(home);
    expect(messagesOf(next)).toEqual(messages);
    expect(next.git.exportState().commits[0]?.results).toMatchObject([{ status }]);
  },
);

test('a ledger longer than one reading from the disk comes back whole, also when somebody has written it in another form', async () => {
  await using home = await tempHome();
  const first = await openLedger(home);
  const odd = `é€😀 \n    },\n    {\n  ], "`;
  for (let round = 0; round < 12; round += 1) {
    first.git.add(placeOperation('BUY', 1));
    await first.git.push(first.git.commit(odd.repeat(1000 + round)).hash);
  }
  await first.git.close();
  const text = await readFile(fileOf(home), 'utf8');
  const stored: unknown = JSON.parse(text);
  for (const form of [text, JSON.stringify(stored), JSON.stringify(stored, null, 1)]) {
    await writeFile(fileOf(home), form);
    const next = await openLedger(home);
    expect([next.warnings, JSON.stringify(next.git.exportState()) === JSON.stringify(stored)]).toEqual([[], true]);
    await pushAll(next.git, placeOperation('BUY', 1));
    await next.git.close();
    expect((await readFile(fileOf(home), 'utf8')).startsWith(text.slice(0, -40))).toBe(true);
  }
});

const buy = (git: TradingGit, message: string) => {
  git.add(placeOperation('BUY', 1));
  return git.push(git.commit(message).hash);
};

test('a ledger that another program puts into the place of this one is never overwritten, nor is this one lost', async () => {
  for (const own of [0, 2]) {
    await using home = await tempHome();
    const elsewhere = await openLedger(home, 'elsewhere');
    await buy(elsewhere.git, 'from the other computer');
    await elsewhere.git.close();
    const other = await readFile(fileOf(home, 'elsewhere'), 'utf8');

    const opened = await openLedger(home);
    for (let count = 0; count < own; count += 1) await buy(opened.git, `own ${count}`);
    await mkdir(home.path('data/trading/sim'), { recursive: true });
    await copyFile(fileOf(home, 'elsewhere'), fileOf(home));
    await expect(buy(opened.git, 'one more')).rejects.toThrow('Nothing was sent: Another program has put a ledger');
    const filled = { orderId: 'x', symbol: 'X', previousStatus: 'submitted', currentStatus: 'filled' } as const;
    await opened.git.sync([filled], lastKnownState([]));
    await opened.git.close();
    expect(opened.warnings).toHaveLength(1);
    expect(await readFile(fileOf(home), 'utf8')).toBe(other);
    const kept = (await readdir(home.path('data/trading/sim'))).find((name) => /\.own-\d+$/.test(name)) ?? '';
    expect(JSON.parse(await readFile(home.path('data/trading/sim', kept), 'utf8'))).toMatchObject({ commits: { length: own + 1 } });
    await using next = await openLedger(home);
    expect(messagesOf(next)[0]).toBe('from the other computer');
  }
});

test('a long ledger is written anew for a tenth of it, and at a clean end, and a crash between loses nothing', async () => {
  await using home = await tempHome();
  const opened = await openLedger(home);
  await buy(opened.git, 'x'.repeat(300_000));
  await eventually(async () => expect((await stat(fileOf(home))).size).toBeGreaterThan(300_000));
  const before = await stat(fileOf(home));
  for (const message of ['1', '2', '3']) await buy(opened.git, message);
  opened.git.add(placeOperation('BUY', 1));
  opened.git.commit('waits');
  await eventually(async () => expect(await readFile(`${fileOf(home)}.journal`, 'utf8')).toContain('"message":"waits"'));
  expect((await stat(fileOf(home))).ino).toBe(before.ino);
  await cp(home.path('data/trading/sim'), home.path('data/trading/crashed'), { recursive: true });
  await using crashed = await openLedger(home, 'crashed');
  expect(messagesOf(crashed).slice(1)).toEqual(['1', '2', '3', '[dropped] waits']);
  await buy(crashed.git, 'y'.repeat(40_000));
  await eventually(async () => expect((await stat(fileOf(home, 'crashed'))).size).toBeGreaterThan(340_000));
  await opened.git.close();
  expect(JSON.parse(await readFile(fileOf(home), 'utf8'))).toMatchObject({ commits: { length: 4 } });
});

test('after a crash nothing is told of a pending commit that another one has replaced', async () => {
  await using home = await tempHome();
  await using opened = await openLedger(home);
  for (let round = 1; round <= 10; round += 1) {
    opened.git.add(placeOperation('BUY', 1));
    opened.git.commit('replaced');
    await setImmediate(); // the journal writes it
    await opened.git.reject(undefined, opened.git.commit('newer').hash);
    cpSync(home.path('data/trading/sim'), home.path('data/trading', `crashed-${round}`), { recursive: true });
    await using crashed = await openLedger(home, `crashed-${round}`);
    expect(messagesOf(crashed)).toEqual(messagesOf(opened));
  }
});

test('a cancellation that a crash has cut off is told beside the push that it was sent past', async () => {
  await using home = await tempHome();
  const started: string[] = [];
  const executeOperation = ({ action }: Operation) => {
    started.push(action);
    return new Promise(() => {});
  };
  const { git } = await openLedger(home, 'sim', { executeOperation });
  git.setDraftAuthor(git.add(placeOperation('BUY', 1)), '@agent');
  void git.push(git.commit('push', '@agent').hash, '@agent');
  await eventually(() => expect(started).toEqual(['placeOrder']));
  void git.sendBesidePush({ action: 'cancelOrder', orderId: '7' }, 'cancel', 0);
  await eventually(() => expect(started).toEqual(['placeOrder', 'cancelOrder']));
  await cp(home.path('data/trading/sim'), home.path('data/trading/crashed'), { recursive: true });
  await using crashed = await openLedger(home, 'crashed');
  expect(crashed.git.exportState().commits).toMatchObject([{ message: 'push', by: '@agent', unasked: true }, { message: 'cancel' }]);
  expect(statuses(crashed.git.exportState())).toEqual(['unknown', 'unknown']);
});

test.for([
  ['cancelOrder', 'unknown', /^Not sent: the service stopped before its turn/],
  ['closePosition', 'cancelled', /^Outcome unknown/],
] as const)('a sale that a crash has cut off at its %s is told as cut off there', async ([last, cancelled, sale]) => {
  await using home = await tempHome({ 'state/other': '' });
  const started: string[] = [];
  const executeOperation = async ({ action }: Operation) => {
    started.push(action);
    if (action === last) await new Promise(() => {});
    return { success: true, orderId: 'stop', orderState: { status: action === 'cancelOrder' ? 'Cancelled' : 'Submitted' } };
  };
  const { git } = await openLedger(home, 'sim', { executeOperation });
  await pushAll(git, placeOperation('SELL', 1, 'AAPL', { orderType: 'STP' }));
  git.add({ action: 'cancelOrder', orderId: 'stop' });
  git.add({ action: 'closePosition', contract: stock('AAPL') });
  void git.push(git.commit('Sell all').hash);
  await eventually(() => expect(started).toContain(last));
  await cp(home.path('data/trading/sim'), home.path('data/trading/crashed'), { recursive: true });
  await using crashed = await openLedger(home, 'crashed');
  expect(crashed.git.status().cutOff).toMatchObject({ message: 'Sell all' });
  expect(crashed.git.exportState().commits.at(-1)?.results).toMatchObject([{ status: cancelled }, { error: expect.stringMatching(sale) }]);
});

test('a stop that was being placed again when a crash came is told with the sale that was refused', async () => {
  await using home = await tempHome({ 'state/other': '' });
  const started: string[] = [];
  const stop = { ...placeOperation('SELL', 10, 'AAPL', { orderType: 'STP', auxPrice: new Decimal(80) }), orderId: 'stop' };
  const held = { contract: stock('AAPL'), side: 'long', quantity: new Decimal(10), currency: 'USD' };
  const { git } = await openLedger(home, 'sim', {
    executeOperation: async ({ action }) => {
      started.push(action);
      if (started.length === 4) await new Promise(() => {});
      if (action === 'closePosition') return { success: false, error: 'halted' };
      return { success: true, orderId: 'stop', orderState: { status: action === 'cancelOrder' ? 'Cancelled' : 'Submitted' } };
    },
    getGitState: async () => ({ ...lastKnownState([]), positions: [held as Position] }),
    readPositions: async () => [held as Position],
    readOrder: async () => ({ ...stop, orderState: { status: 'Submitted' } }),
  });
  await pushAll(git, stop);
  void git.sendAheadOfPending(
    [
      { action: 'cancelOrder', orderId: 'stop' },
      { action: 'closePosition', contract: stock('AAPL') },
    ],
    'out',
    Infinity,
  );
  await eventually(() => expect(started).toEqual(['placeOrder', 'cancelOrder', 'closePosition', 'placeOrder']));
  await cp(home.path('data/trading/sim'), home.path('data/trading/crashed'), { recursive: true });
  await using crashed = await openLedger(home, 'crashed');
  const { operations, results } = crashed.git.exportState().commits.at(-1) ?? {};
  expect(operations?.at(2)).toMatchObject({ action: 'placeOrder', order: { orderType: 'STP', auxPrice: new Decimal(80) } });
  expect(results?.map(({ status }) => status)).toEqual(['cancelled', 'rejected', 'unknown']);
});

test('what the owner has sent between two orders of a push is told as open where a crash has cut it off', async () => {
  await using home = await tempHome();
  const started: string[] = [];
  const first = Promise.withResolvers<object>();
  const executeOperation = ({ action }: Operation) => {
    started.push(action);
    return started.length === 1 ? first.promise : new Promise(() => {});
  };
  const { git } = await openLedger(home, 'sim', { executeOperation });
  git.add(placeOperation('BUY', 1));
  git.add(placeOperation('BUY', 2));
  void git.push(git.commit('push').hash);
  await eventually(() => expect(started).toEqual(['placeOrder']));
  void git.sendAheadOfPending([{ action: 'cancelOrder', orderId: '7' }, placeOperation('SELL', 3)], 'out', Infinity);
  first.resolve({ success: true, orderId: '1' });
  await eventually(() => expect(started).toEqual(['placeOrder', 'cancelOrder']));
  await cp(home.path('data/trading/sim'), home.path('data/trading/crashed'), { recursive: true });
  await using crashed = await openLedger(home, 'crashed');
  expect(messagesOf(crashed)).toEqual(['push', 'out']);
  expect(statuses(crashed.git.exportState())).toEqual(['submitted', 'rejected', 'unknown', 'rejected']);
});

const unsentCommit = (hash: string, ...operations: object[]) => ({
  hash,
  message: hash,
  operations,
  timestamp: '2026-12-01T00:00:00.000Z',
});

test('lines that an older release has left, which name no commit, belong to the push before them', async () => {
  const [cancel, close] = [
    { action: 'cancelOrder', orderId: '7' },
    { action: 'closePosition', contract: stock('AAPL') },
  ];
  const [order, filled] = [placeOperation('BUY', 1), { action: 'placeOrder', success: true, orderId: '1', status: 'filled' }];
  const lines = [
    { push: unsentCommit('push', order, order, order), after: 0 },
    { settled: 0, result: filled },
    { aside: unsentCommit('aside', cancel, order) },
    { sending: 1 },
    { push: unsentCommit('out', cancel, close), after: 0 },
    { settled: 0, result: { ...filled, action: 'cancelOrder', status: 'cancelled' } },
  ];
  await using home = await tempHome({ 'data/trading/sim/commit.json.journal': lines.map((line) => `${JSON.stringify(line)}\n`).join('') });
  await using opened = await openLedger(home);
  expect(opened.git.exportState().commits.map((commit) => [commit.message, ...statuses({ commits: [commit] })])).toEqual([
    ['push', 'filled', 'unknown', 'rejected'],
    ['aside', 'unknown', 'unknown'],
    ['out', 'cancelled', 'unknown'],
  ]);
});

test('an older copy of the ledger that comes back, or is only touched, stops nobody', async () => {
  await using home = await tempHome();
  await using opened = await openLedger(home);
  await buy(opened.git, 'first');
  const older = await readFile(fileOf(home));
  await buy(opened.git, 'second');
  await writeFile(fileOf(home), older);
  await buy(opened.git, 'third');
  expect(JSON.parse(await readFile(fileOf(home), 'utf8'))).toMatchObject({ commits: { length: 3 } });
});

test('a copy of a ledger and of a later journal has every commit, and where the journal was emptied between them, the gap is told', async () => {
  for (const [length, second, warnings] of [
    [1, '1', [expect.stringContaining('completed')]],
    [600_000, expect.stringContaining('[gap]'), [expect.stringContaining('commits are missing'), expect.stringContaining('completed')]],
  ] as const) {
    await using home = await tempHome();
    await using opened = await openLedger(home);
    await buy(opened.git, '0');
    await mkdir(home.path('data/trading/copy'));
    await copyFile(fileOf(home), fileOf(home, 'copy'));
    for (const message of ['1', '2', '3', '4']) await buy(opened.git, message.repeat(length));
    const journal = `${fileOf(home)}.journal`;
    if (length > 1) await eventually(async () => expect((await stat(journal)).size).toBeLessThan(2 * length));
    await copyFile(journal, `${fileOf(home, 'copy')}.journal`);
    await using copied = await openLedger(home, 'copy');
    expect([messagesOf(copied).slice(0, 2), copied.warnings]).toEqual([['0', second], warnings]);
    expect(messagesOf(copied).at(-1)).toBe('4'.repeat(length));
  }
});

test('an account with a past does not begin an empty ledger', async () => {
  await using home = await tempHome();
  const openWithPast = (knownHead: string | null) => openLedgerFile('sim', home.root, { knownHead, warn: () => {} });
  await expect(openWithPast('abc')).rejects.toThrow('Its ledger is missing');
  // What a crash has left of the last hour is no ledger.
  const { git } = await openLedger(home, 'other');
  for (const message of ['1', '2']) await buy(git, message);
  const [, last = ''] = (await readFile(`${fileOf(home, 'other')}.journal`, 'utf8'))
    .split('\n')
    .filter((line) => line.startsWith('{"commit"'));
  await mkdir(home.path('data/trading/sim'));
  await writeFile(`${fileOf(home)}.journal`, last);
  await expect(openWithPast('abc')).rejects.toThrow('Its ledger is missing');
  expect((await openWithPast(null)).savedState?.commits).toMatchObject([{ message: expect.stringContaining('[gap]') }, { message: '2' }]);
});
