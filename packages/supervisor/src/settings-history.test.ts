/*
 * Plays starts and stops of the system on a temporary home and changes its settings files in
 * between, as an owner, a backup or a damaged disk would. Each run opens the history, which
 * compares the files with what they held last, then watches, which tells the losses, and closes.
 * The history and the notices lie in the home, so a later run sees what an earlier one has left.
 */
import { cp, mkdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { setTimeout } from 'node:timers/promises';
import { ownerNotices } from '@corvask/base/owner-notices.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SettingsHistory } from './settings-history.ts';

const tools = 'data/config/tools.json';

/** One run of the system, which writes each of the texts in turn. Gives the owner's notices. */
async function run(home: Awaited<ReturnType<typeof tempHome>>, ...texts: string[]): Promise<string[]> {
  // Nothing may write between this and the end of the last run but the test: opening compares the
  // files as they are found.
  const history = await SettingsHistory.open(home.root);
  await history.watch();
  for (const text of texts) {
    await writeFile(home.path(tools), text);
    // Called directly, since the timer looks only every ten seconds and would miss the texts in
    // between.
    await history.noteChanges();
  }
  await history.close();
  return (await ownerNotices(home.root).list()).map(({ text }) => text);
}

const missing = [expect.stringMatching(/tools\.json is missing or empty, and with it which tools/)];
const older = [expect.stringMatching(/tools\.json is as it was on \d+ \w+ \d{4}.*: an older copy/)];

test.for<[string, string | undefined, unknown[]]>([
  ['a missing file', undefined, missing],
  ['an older copy', 'first', older],
  ['a change by hand', 'by hand', []],
])('%s is told once, and no more when it is put back', async ([, content, notices]) => {
  await using home = await tempHome({ [tools]: 'first' });
  // Going back to an older text while the system runs is no loss: only opening compares, and
  // noting just moves the text to the end of the versions.
  expect(await run(home, 'second', 'first', 'second', 'third')).toEqual([]);
  if (content === undefined) await rm(home.path(tools));
  else await writeFile(home.path(tools), content);
  expect(await run(home)).toEqual(notices);
  // What was found is now the newest version itself, so the second run adds no notice, and the
  // first one stays because the file hasn't changed since.
  expect(await run(home)).toEqual(notices);
  await ownerNotices(home.root).clear();
  expect(await run(home, 'made anew')).toEqual([]);
  // 'third' was remembered as the one replaced, also while 'made anew' was written, so its return
  // is not taken for an older copy.
  await writeFile(home.path(tools), 'third');
  expect(await run(home)).toEqual([]);
});

test('a file that is put back takes its notice away; one that the servers tell of has no second notice', async () => {
  await using home = await tempHome({ [tools]: 'first' });
  await run(home, 'second');
  await rm(home.path(tools));
  expect(await run(home, 'made anew')).toEqual(missing);
  await writeFile(home.path(tools), 'second');
  expect(await run(home)).toEqual([]);
  await rm(home.path(tools));
  const history = await SettingsHistory.open(home.root);
  // Stands for the notice of a server that finds the file missing between opening and watching. As
  // it names the same path, the history keeps its own to itself.
  await ownerNotices(home.root).tell(`${home.path(tools)} is lost.`);
  await history.watch();
  await history.close();
  expect(await ownerNotices(home.root).list()).toHaveLength(1);
});

test('the same older copy is told each time that it takes the place of the newer one', async () => {
  await using home = await tempHome({ [tools]: 'first' });
  await run(home, 'second');
  for (let time = 1; time <= 2; time += 1) {
    await writeFile(home.path(tools), 'first');
    expect(await run(home)).toEqual(older);
    // Putting back the replaced version also clears that mark. If it stayed, the next change to
    // 'first' would still be told, but 'second' could be passed over later when it is truly old.
    await writeFile(home.path(tools), 'second');
    expect(await run(home)).toEqual([]);
  }
});

test('a notice stays after a crash, also when the servers have written its file since', async () => {
  await using home = await tempHome({ [tools]: 'first' });
  await run(home, 'second');
  await rm(home.path(tools));
  // Never closed, as after a crash: the loss is kept because watching has already stored it.
  const crashed = await SettingsHistory.open(home.root);
  await crashed.watch();
  await writeFile(home.path(tools), 'made anew');
  // The look must come later than the change of the file: with equal times the file would count as
  // replaced since, and its notice would go.
  await setTimeout(20); // some disks keep times in steps
  await crashed.noteChanges();
  expect(await run(home)).toEqual(missing);
});

test('a file that could not be read and was replaced by a new one is no older copy when it is back', async () => {
  await using home = await tempHome({ [tools]: 'first' });
  await run(home, 'second');
  await rm(home.path(tools));
  // A directory can't be read as a file, not even by root, whom missing rights wouldn't stop.
  await mkdir(home.path(tools));
  const history = await SettingsHistory.open(home.root);
  await rm(home.path(tools), { recursive: true });
  await writeFile(home.path(tools), 'made anew');
  await history.watch();
  await history.close();
  await writeFile(home.path(tools), 'second');
  expect(await run(home)).toEqual([]);
});

test('a notice of any file goes when the owner has put another one there', async () => {
  await using home = await tempHome({ [tools]: 'first', 'data/list.json': 'as ever' });
  await run(home, 'second');
  const notices = ownerNotices(home.root);
  // This file is not among the settings, but notices are matched by the paths in their text. The
  // full stop after the path is cut off before the file is looked up.
  await notices.tell(`A damaged file could not be read: ${home.path('data/list.json')}. If you have a backup of it, put it in its place.`);
  await notices.tell('Trading ended unexpectedly.');
  await rm(home.path(tools));
  expect(await run(home, 'made anew')).toHaveLength(3);
  await writeFile(home.path('data/list.json'), 'as ever');
  await writeFile(home.path(tools), 'first');
  // The notice without a path stays. 'first' settles the notice of the missing file, but is itself
  // older than 'made anew', so a new one takes its place.
  expect(await run(home)).toEqual(['Trading ended unexpectedly.', ...older]);
});

test('when the home was copied or given to another user, only the notice of a file that can be read again goes', async () => {
  await using home = await tempHome({ [tools]: 'first', 'data/list.json': 'as ever' });
  await run(home);
  await rm(home.path(tools));
  expect(await run(home, 'made anew')).toEqual(missing);
  await ownerNotices(home.root).tell(`${home.path('data/list.json')} could not be read, so what it holds is missing.`);
  // This sets the time of the last change far back while the system's own change time is now, as
  // copying does. The last look is then unknown, so no file counts as replaced, and only the
  // notice of the unreadable one can be settled.
  for (const file of ['state/settings-history.json', tools]) await utimes(home.path(file), 1, 1);
  expect(await run(home)).toEqual(missing);
});

test.for(['data', 'workspaces/state'])('%s is told once as a whole when it is missing, or is yesterday’s', async (part) => {
  await using home = await tempHome({ [tools]: 'first', [`${part}/config/agent.json`]: 'first', 'yesterday/README.md': '' });
  onTestFinished(() => void vi.useRealTimers());
  // Only the date is set back, by one day, so that the day file gets yesterday's day while timers
  // run as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 86_400_000 });
  await run(home);
  await cp(home.path(part), home.path('yesterday'), { recursive: true });
  vi.setSystemTime(Date.now() + 86_400_000);
  await run(home, 'second');
  const today = await readFile(home.path(part, 'last-day'));
  await rm(home.path(part), { recursive: true });
  await mkdir(home.path(part));
  // With `data` gone, the files in it are missing too, but they are part of the directory's loss
  // and get no notices of their own.
  expect(await run(home)).toEqual([expect.stringMatching(new RegExp(`${part} is missing or empty, and with it your`))]);
  await ownerNotices(home.root).clear();
  await writeFile(home.path(part, 'last-day'), today);
  expect((await run(home)).filter((text) => text.includes(`${part} is`))).toEqual([]);
  await rm(home.path(part), { recursive: true });
  await cp(home.path('yesterday'), home.path(part), { recursive: true });
  expect(await run(home)).toEqual([expect.stringMatching(new RegExp(`${part} is as it was on .* an older copy`))]);
});
