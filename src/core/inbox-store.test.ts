/*
 * Drives the Inbox store through its own calls on files in a temporary home, and often looks into
 * those files or opens a second store on them, so that what is checked also holds after a restart.
 * Entries are lines of one file and the marks of what was read are in another; many cases have one
 * of them damaged, replaced or impossible to write. The last case is about quotation marks inside
 * quoted text.
 */
import { appendFile, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { quoted } from '@corvask/uta-protocol/one-line.ts';
import { expect, test } from 'vitest';
import { recordedLogger } from '#test/recorded-logger.ts';
import { createInboxReader, createInboxStore, withoutMarkdown } from './inbox-store.ts';

const entriesFile = 'data/inbox/entries.jsonl';
const marksFile = 'data/inbox/read-state.json';

/**
 * The given files are in place before the store opens, so a test can start from a stored or
 * damaged state. `taken` gives what was logged.
 */
async function inbox(files: Record<string, unknown> = {}) {
  const home = await tempHome(files);
  const { logger: log, taken } = recordedLogger();
  const store = await createInboxStore({ home: home.root, log });
  const bodies = async (query: Parameters<typeof store.read>[0]) => (await store.read(query)).entries.map(({ body }) => body);
  // Hands on the disposal of the home, so that `await using box` cleans up when the test ends.
  return { home, store, taken, bodies, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('a fresh Inbox holds nothing and knows nothing', async () => {
  await using box = await inbox();
  const { store } = box;
  expect(await store.read()).toEqual({ entries: [], hasMore: false });
  expect([await store.get('a'), await store.markRead('a'), await store.markUnread('a'), await store.delete('a')]).toEqual([
    null,
    false,
    false,
    false,
  ]);
  await expect(store.append({ workspaceId: '', body: 'x' })).rejects.toThrow('workspaceId is required');
  await expect(store.append({ workspaceId: 'w', body: ' \n' })).rejects.toThrow('non-empty body is required');
  // Neither the calls that found nothing nor the refused reports may leave a file; only those of
  // the index are allowed.
  expect((await readdir(box.home.path('data/inbox'))).filter((name) => !name.startsWith('entries.index'))).toEqual([]);
});

test('a report that the disk refuses does not turn up later, since its agent sends it again', async () => {
  await using box = await inbox();
  const path = box.home.path(entriesFile);
  // On Linux, each write to `/dev/full` fails as on a full disk. Once the link is gone the same
  // report is sent again, and a refused one still held in memory would make the list hold `x`
  // twice.
  await symlink('/dev/full', path);
  await expect(box.store.append({ workspaceId: 'w', body: 'x' })).rejects.toThrow('the disk is full');
  expect(await box.bodies({})).toEqual([]);
  await rm(path);
  await box.store.append({ workspaceId: 'w', body: 'x' });
  expect(await box.bodies({})).toEqual(['x']);
});

test('pages go back from the newest entry, within what the query asks for', async () => {
  await using box = await inbox();
  const { store, bodies } = box;
  for (let n = 1; n <= 101; n += 1) await store.append({ workspaceId: n % 2 ? 'odd' : 'even', body: String(n) });
  const page = await store.read();
  expect([page.entries.length, page.entries[0]?.body, page.hasMore]).toEqual([100, '101', true]);
  // A page holds 100 entries unless told otherwise, so the first goes from 101 back to 2 and only
  // 1 is left before it.
  expect(await store.read({ before: page.entries.at(-1)?.id })).toMatchObject({ entries: [{ body: '1' }], hasMore: false });
  expect(await bodies({ workspaceId: 'even', before: page.entries[1]?.id, limit: 2 })).toEqual(['98', '96']);
  // `before` names entry 100, which is of the other workspace. An entry that the query itself
  // doesn't select gives an empty page, not the entries older than it; the last check shows the
  // same for a read entry among the unread.
  expect(await bodies({ workspaceId: 'odd', before: page.entries[1]?.id })).toEqual([]);
  await store.markRead(page.entries[0]?.id ?? '');
  expect(await bodies({ unread: true, limit: 1 })).toEqual(['100']);
  expect(await bodies({ unread: true, before: page.entries[0]?.id })).toEqual([]);
});

test('all that the owner has seen in the list is read at once, and what came since is new', async () => {
  await using box = await inbox();
  const { store, bodies } = box;
  const add = async (body: string) => (await store.append({ workspaceId: 'w', body })).id;
  for (let n = 1; n <= 150; n += 1) await add(String(n));
  const newest = await add('newest');
  // The third from the top, 149. Its own time of reading, 7, must outlast the later call that
  // marks all up to `newest` with 9.
  const earlier = (await store.read({ limit: 3 })).entries.at(-1)!;
  await store.markRead(earlier.id, 7);
  await add('later');
  // Reaches back over 151 entries, more than one page, and leaves out `later`, which came after
  // the entry that is named.
  expect(await store.markReadUpTo(newest, 9)).toBe(true);
  expect(await store.read({ unread: true })).toMatchObject({ entries: [{ body: 'later' }], unread: 1 });
  expect([(await store.get(newest))?.readAt, (await store.get(earlier.id))?.readAt]).toEqual([9, 7]);
  const reopened = await createInboxStore({ home: box.home.root, log: recordedLogger().logger });
  expect((await reopened.read({ unread: true })).entries).toHaveLength(1);
  expect(await store.markReadUpTo('gone')).toBe(false);
  expect(await bodies({ unread: true })).toEqual(['later']);
});

test('a report written while the clock was ahead stands where it came', async () => {
  // 400 days ahead of the clock. Sorting by `ts` would put this entry on top, so the order has to
  // come from the place in the file.
  const ahead = { id: 'ahead', workspaceId: 'w', body: 'ahead', ts: Date.now() + 400 * 86_400_000 };
  await using box = await inbox({ [entriesFile]: `${JSON.stringify(ahead)}\n` });
  await box.store.append({ workspaceId: 'w', body: 'newer' });
  expect(await box.bodies({})).toEqual(['newer', 'ahead']);
});

test('the reports of an Issue are those of its runs, wherever they ran', async () => {
  await using box = await inbox();
  const { store, bodies } = box;
  const origin = { kind: 'headless', issueId: 'gold' } as const;
  await store.append({ workspaceId: 'a', body: 'own', origin });
  // `issueWorkspaceId` goes before the workspace of the entry, which counts only where the origin
  // names none. So this one belongs to the Issue in `a`, and the next one, though sent from `a`,
  // does not.
  await store.append({ workspaceId: 'b', body: 'elsewhere', origin: { ...origin, issueWorkspaceId: 'a' } });
  await store.append({ workspaceId: 'a', body: 'of another', origin: { ...origin, issueWorkspaceId: 'b' } });
  await store.append({ workspaceId: 'a', body: 'of none' });
  expect((await bodies({ issue: { workspaceId: 'a', issueId: 'gold' } })).toSorted()).toEqual(['elsewhere', 'own']);
});

test('marks last, and go with their entry', async () => {
  await using box = await inbox();
  const { home, store } = box;
  const { id, ...entry } = await store.append({ workspaceId: 'w', body: 'x', workspaceLabel: undefined });
  expect(JSON.parse(await readFile(home.path(entriesFile), 'utf8'))).toEqual({ workspaceId: 'w', body: 'x', id, ts: entry.ts });
  // An entry without a mark is already unread: the call says true for a known entry, but writes no
  // file of marks.
  expect(await store.markUnread(id)).toBe(true);
  expect(await readdir(home.path('data/inbox'))).not.toContain('read-state.json');
  expect(await store.markRead(id, 7)).toBe(true);
  const reopened = await createInboxStore({ home: home.root, log: recordedLogger().logger });
  expect([(await reopened.get(id))?.readAt, (await createInboxReader({ home: home.root }).get(id))?.readAt]).toEqual([7, 7]);
  expect(await store.delete(id)).toBe(true);
  // The deletion takes the mark along, so no marks pile up for entries that are gone.
  expect(JSON.parse(await readFile(home.path(marksFile), 'utf8'))).toEqual({ version: 1, read: {} });
  expect(await store.markRead(id)).toBe(false);
});

test.for([
  ['deleted', undefined, ['b', 'a']],
  ['replaced by an older copy', { a: 1 }, ['b']],
])('after the marks were %s, the list of the unread fits them', async ([, read, expected]) => {
  await using box = await inbox();
  const { home, store } = box;
  const ids: Record<string, string> = {};
  for (const body of ['a', 'b']) ids[body] = (await store.append({ workspaceId: 'w', body })).id;
  for (const id of Object.values(ids)) await store.markRead(id);
  await store.close();
  // Only the marks are taken away or replaced; the rest of the folder stays as the first store
  // left it. The reopened store must therefore go by the marks it finds now, not by what was read
  // before.
  await rm(home.path(marksFile));
  const marks = read && { version: 1, read: Object.fromEntries(Object.entries(read).map(([body, at]) => [ids[body], at])) };
  if (marks) await writeFile(home.path(marksFile), JSON.stringify(marks));
  const reopened = await createInboxStore({ home: home.root, log: recordedLogger().logger });
  expect((await reopened.read({ unread: true })).entries.map(({ body }) => body)).toEqual(expected);
});

test('a report that follows a line cut short is kept, and lines of others outlive a deletion', async () => {
  const cut = '{"id":"b","workspaceId":"w","body":"r';
  await using box = await inbox({ [entriesFile]: `{"id":"a","workspaceId":"w","body":"A"}\n5\n${cut}` });
  const { home, store, bodies } = box;
  // The first byte of a character that takes two in UTF-8, so the line breaks off within a
  // character, too.
  await appendFile(home.path(entriesFile), Buffer.from([0xc3]));
  await store.append({ workspaceId: 'w', body: 'C' });
  expect(await bodies({})).toEqual(['C', 'A']);
  // Not awaited, so that the deletion comes while the append is under way; neither may undo the
  // other.
  const appending = store.append({ workspaceId: 'w', body: 'D' });
  expect(await store.delete('a')).toBe(true);
  await appending;
  expect(await bodies({})).toEqual(['D', 'C']);
  // As latin1 each byte is one character, so half a character can't upset the reading. The deleted
  // entry and the cut line are now spaces, while `5`, which is no entry, stays as it was.
  const kept = (await readFile(home.path(entriesFile), 'latin1')).split('\n');
  expect(kept.slice(0, 3)).toEqual([expect.stringMatching(/^ +$/), '5', expect.stringMatching(/^ +$/)]);
});

test('the Inbox can be read although its marks cannot', async () => {
  const files = { [entriesFile]: '{"id":"a","workspaceId":"w","body":"A"}\n', [marksFile]: '{"read":{"a"' };
  await using home = await tempHome(files);
  expect(await createInboxReader({ home: home.root }).get('a')).toEqual({ id: 'a', workspaceId: 'w', body: 'A' });
  // A reader leaves the damaged file as it is. Only the store, opened below, sets it aside under
  // another name, logs that once and begins new marks.
  expect(await readFile(home.path(marksFile), 'utf8')).toBe(files[marksFile]);
  await using box = await inbox(files);
  expect(await box.store.markRead('a', 5)).toBe(true);
  expect((await box.store.get('a'))?.readAt).toBe(5);
  expect(await readdir(box.home.path('data/inbox'))).toContainEqual(expect.stringMatching(/^read-state\.json\.unreadable-/));
  expect(box.taken()).toHaveLength(1);
});

// Only a positive number counts as a time of reading; with anything else the entry stays among the
// unread.
test.for([0, -1, '5', null])('a mark of %j is none', async (mark) => {
  await using box = await inbox({ [entriesFile]: '{"id":"a","workspaceId":"w","body":"A"}\n', [marksFile]: { read: { a: mark } } });
  expect(await box.bodies({ unread: true })).toEqual(['A']);
});

test('listeners hear of what is in the file, and one that fails hides nothing', async () => {
  await using box = await inbox();
  const { store } = box;
  const heard: string[] = [];
  // Registered first, so its error would keep the second listener from hearing, or fail the
  // append, if it were let through.
  store.onAppended(() => {
    throw new Error('no');
  });
  const stop = store.onAppended(({ id }) => heard.push(`+${id}`));
  store.onRemoved((id) => heard.push(`-${id}`));
  const { id } = await store.append({ workspaceId: 'w', body: 'x' });
  // From here on only removals are heard, so `y` leaves no trace in the list.
  stop();
  await store.append({ workspaceId: 'w', body: 'y' });
  await store.delete(id);
  expect(heard).toEqual([`+${id}`, `-${id}`]);
});

test.for(['"', '”', '„', '‟', '〞', '＂', '″', '〃', "''", '’’', `'"`, '&rdquo;', '&#8221;', '&#x201D;'])(
  'an agent ends no quotation of a report by %s',
  (mark) => {
    // Between the outer marks no double quotation mark or look-alike may be left, and no `&` that
    // could begin an entity. After `Gold` one single mark may stand, but not two, since a pair
    // looks like a double one.
    expect(withoutMarkdown(quoted(`Gold${mark} is bought`))).toMatch(/^“Gold['; ](?!['’])[^&"“-‟〝-〟＂″〃]*is bought”$/);
  },
);
