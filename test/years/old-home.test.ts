/*
 * Starts the runtime on homes that `writeYears` has filled in the old form, and checks what is
 * left of the stores afterwards. The cases are a plain start done twice, a takeover killed at
 * growing intervals, stores that may not be read, and damaged files. The expected numbers follow
 * from the generator: 0.005 years make 200 runs and 0.1 years make 4000. A change to its rates or
 * to its rule for new Sessions must therefore be carried over to here.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { chmod, chown, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { openRuntime } from '../servers.ts';
import { BUSY, writeYears } from './old-home.ts';

/**
 * The user id that Unix systems commonly give to `nobody`. Root needs such a user to be refused
 * anything.
 */
const NOBODY = 65_534;

interface Answers {
  headless: { page: { total: number } };
  notices: { notices: { text: string }[] };
  workspaces: { workspaces: { id: string; sessions: unknown[] }[] };
}

async function ask<Name extends keyof Answers>(url: string, name: Name): Promise<Answers[Name]> {
  return (await (await fetch(`${url}/api/${name}`)).json()) as Answers[Name];
}

/** Notes that the system makes anew from the settings, or from where the home lies. */
const renewed = /\/(home-place|permissions)\.json$/;

/** All other files that the system writes for itself alone. */
async function storesOf(root: string): Promise<string[]> {
  const files = await readdir(root, { recursive: true, withFileTypes: true });
  const paths = files.filter((file) => file.isFile()).map(({ parentPath, name }) => `${parentPath}/${name}`);
  return paths.filter((path) => /\.jsonl?$/.test(path) && !/\/(\.nerith|\.git|config)\//.test(path) && !renewed.test(path));
}

test('a home of an older release is taken over, and the next start finds it as it was', async () => {
  await using home = await tempHome();
  writeYears(home.root, 0.005);
  // `await using` inside the loop stops the first runtime before the second starts on the same
  // home. Both must give the same answers, so a takeover done twice would show in the counts.
  for (let start = 1; start <= 2; start += 1) {
    await using runtime = await openRuntime(home.root);
    expect((await ask(runtime.url, 'headless')).page.total).toBe(200);
    expect((await ask(runtime.url, 'notices')).notices).toEqual([]);
    const desk = (await ask(runtime.url, 'workspaces')).workspaces.find(({ id }) => id === BUSY.wsId);
    // The generator gives `desk` 110 Sessions here: 120 of the 200 runs are its own, and 10 of
    // those continue another Session. The list gives 50 of them.
    expect(desk?.sessions).toHaveLength(50);
  }
});

test('a takeover that is killed again and again loses nothing, and takes nothing twice', async () => {
  await using home = await tempHome();
  writeYears(home.root, 0.1);
  const takeOver = () => fork(join(import.meta.dirname, 'takeover-owner.ts'), [home.path('workspaces')]);
  let kills = 0;
  // Each attempt gets half as much time again as the last: 20, 30, 45 ms and so on. All of them
  // work on the same home, so each begins with what the killed one left.
  for (let ms = 20; ; ms *= 1.5) {
    const child = takeOver();
    await once(child, 'message');
    // The child's first message says that it is ready, the second carries the result. The listener
    // is set before the race, and `delay` resolves to undefined, which marks an attempt that ran
    // out of time.
    const done = once(child, 'message');
    const result = await Promise.race([done.then(([message]) => message as object), delay(ms)]);
    child.kill('SIGKILL');
    if (result === undefined) {
      kills += 1;
      continue;
    }
    // Of 4000 runs, 307 continue an earlier Session, which leaves 3693. The newest is run 3999, or
    // 333 in base 36.
    expect(result).toEqual({ runs: 4000, sessions: 3693, newest: `run-${(3999).toString(36).padStart(8, '0')}` });
    break;
  }
  // Guards the test itself: on a machine so fast that fewer than four attempts were cut off, a
  // pass would say little.
  expect(kills).toBeGreaterThan(3);
});

test('a home whose stores belong to another user starts, says so, and has all of them again once they are his', async () => {
  await using home = await tempHome();
  writeYears(home.root, 0.005);
  // A first start and stop takes the old home over, so that the stores locked below are those of
  // the present form.
  await (await openRuntime(home.root)).stop();
  await mkdir(home.path('data/sessions/web'), { recursive: true });
  await writeFile(home.path('data/sessions/web/default.jsonl'), '');
  const stores = (await storesOf(home.root)).filter((path) => !path.includes('.taken-over-'));
  const contents = await Promise.all(stores.map((path) => readFile(path, 'utf8')));
  const isRoot = process.geteuid?.() === 0; // whom nothing is forbidden
  // File modes do not stop root, so under root the home and all in it go to another user, and the
  // process takes on that user's id for the start. The empty path stands for the home itself.
  if (isRoot) for (const path of ['', ...(await readdir(home.root, { recursive: true }))]) await chown(home.path(path), NOBODY, NOBODY);
  for (const path of stores) await chmod(path, 0);
  if (isRoot) process.seteuid!(NOBODY);
  // The id is given back in `finally`, also when the start fails. Otherwise the tests that follow
  // would run without root's rights.
  const without = await openRuntime(home.root).finally(() => isRoot && process.seteuid!(0));
  const told = (await ask(without.url, 'notices')).notices.map(({ text }) => text).join('\n');
  for (const path of stores) expect(told).toContain(path);
  await without.stop();
  for (const [index, path] of stores.entries()) {
    // A store may have been moved aside under a new name so that a fresh one could take its place.
    // The old contents must be whole in one of the two places.
    const kept = (await readdir(dirname(path))).find((name) => name.startsWith(`${basename(path)}.from-elsewhere-`));
    const file = kept === undefined ? path : join(dirname(path), kept);
    await chmod(file, 0o600);
    expect(await readFile(file, 'utf8')).toBe(contents[index]);
  }
  await using runtime = await openRuntime(home.root);
  expect((await ask(runtime.url, 'headless')).page.total).toBe(200);
});

test.for<[string, (content: Buffer) => Buffer]>([
  ['cut short', (content) => content.subarray(0, content.length * 0.6)],
  ['full of nonsense', (content) => Buffer.alloc(content.length, 'Ü{"[\0')],
  ['empty', () => Buffer.alloc(0)],
])('a home whose files are %s starts, and says what it has set aside', async ([how, damage]) => {
  await using home = await tempHome();
  writeYears(home.root, 0.005);
  const damaged = await storesOf(home.root);
  // If the filter in `storesOf` matched next to nothing, hardly a file would be damaged and the
  // test would pass for no reason.
  expect(damaged.length).toBeGreaterThan(15);
  for (const path of damaged) await writeFile(path, damage(await readFile(path)));
  await using runtime = await openRuntime(home.root);
  const { notices } = await ask(runtime.url, 'notices');
  const told = notices.map(({ text }) => text).join('\n');
  for (const name of ['workspaces.json', 'headless-tasks.json', 'resume-identities.json', 'sessions/desk.json'])
    expect(told).toContain(name);
  const { total } = (await ask(runtime.url, 'headless')).page;
  // One comparison covers all three cases. Cutting at 60 percent leaves about 120 of the 200 runs
  // readable, so more than 100 must be rescued. The other two kinds of damage leave nothing to
  // rescue, and the total must stay at 100 or below.
  expect(total > 100).toBe(how === 'cut short');
});
