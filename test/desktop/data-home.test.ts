/*
 * Starts whole applications without a browser and follows which data home each one holds, through
 * the page's bridge, the system boxes and the output. Both tests hand over the answers to the
 * folder questions beforehand, and wait for one application to hold its home before the next step
 * disturbs it. One test goes over to a home that another application uses, the other takes the
 * folder away from under a running one.
 */
import { mkdir, rename } from 'node:fs/promises';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { startDesktop, type Desktop } from './start-desktop.ts';

const currentHome = async (desktop: Desktop) => {
  // While the page has no bridge yet this gives undefined, so callers poll it with `eventually`.
  const status = await desktop.evaluate('window.brivora?.dataHome.getStatus()');
  return (status as { currentHome?: string } | undefined)?.currentHome;
};

test('an owner who goes over to a home in use is asked, and takes nothing over by an earlier wish', async () => {
  await using machine = await tempHome();
  const [mine, taken] = [machine.path('mine'), machine.path('taken')];
  await mkdir(taken);
  await using other = await startDesktop({ root: machine.path('other'), env: { BRIVORA_HOME: taken }, hasBrowser: false });
  await eventually(async () => expect(await currentHome(other)).toBe(taken));

  await mkdir(mine);
  // Two folder choices in the order they come up: `mine` at the first start, `taken` when the page
  // asks to choose again.
  const answers = ['Choose another folder', mine, taken];
  await using first = await startDesktop({ root: machine.root, env: { BRIVORA_TAKEOVER: '1' }, answers, hasBrowser: false });
  await eventually(async () => expect(await currentHome(first)).toBe(mine));
  expect(await first.evaluate('brivora.dataHome.chooseAndRestart()')).toMatchObject({ outcome: 'restarting' });
  await using second = await first.relaunched();
  await eventually(async () =>
    expect(await second.run(({ system }) => system.boxes)).toMatchObject([{ title: 'Brivora is already running' }]),
  );
  // With the box still unanswered, the other application keeps its home, although the first was
  // started with `BRIVORA_TAKEOVER`.
  expect(await currentHome(other)).toBe(taken);

  await second.answer('Stop it and start this NerithProject');
  await eventually(async () => expect(await currentHome(second)).toBe(taken));
  // Code 0 shows that the other one ended in order and was not killed.
  expect(await other.ended).toMatchObject({ code: 0 });
});

test('a home that is moved away while the window is open is told, and nothing takes its place', async () => {
  await using machine = await tempHome();
  const mine = machine.path('mine');
  await mkdir(mine);
  await using first = await startDesktop({ root: machine.root, answers: ['Choose another folder', mine], hasBrowser: false });
  await eventually(async () => expect(await currentHome(first)).toBe(mine));
  // The folder may move only once the engine runs, as the test is about losing a home in use.
  await eventually(() => expect(first.output()).toContain('engine: started'));
  await rename(mine, machine.path('moved'));
  expect(await first.ended).toMatchObject({ code: 0 });
  expect(first.output()).toContain('runtime ownership lost');

  await mkdir(mine, { recursive: true }); // as a drive leaves the place where it was mounted
  // No answers are given, so the box stays up to be read until `Quit` is chosen below.
  await using next = await startDesktop({ root: machine.root, hasBrowser: false });
  await eventually(async () =>
    expect(await next.run(({ system }) => system.boxes)).toMatchObject([{ title: 'Brivora data location is unavailable' }]),
  );
  await next.answer('Quit');
  expect(await next.ended).toMatchObject({ code: 0 });
});
