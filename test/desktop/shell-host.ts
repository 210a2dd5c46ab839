// Runs a shell as a process of its own, `node shell-host.ts ENTRY ARGUMENTS`. See `start-desktop.ts`, which starts it and talks to it.
// oxlint-disable-next-line import/no-unassigned-import -- it gives the name of the toolkit to the stand-in
import './register.ts';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { runInThisContext } from 'node:vm';
import type { RemoteCall, ShellStart } from './start-desktop.ts';

const start = JSON.parse(process.env['DESKTOP_START'] ?? '{}') as ShellStart;
delete process.env['DESKTOP_START'];
process.argv.splice(1, 1);
Object.assign(process, { type: 'browser', resourcesPath: start.resources });

const electron = await import('./electron.ts');
const { answer, life, resetSystem, system } = await import('./system.ts');
const { pages } = await import('./windows.ts');
const { app } = electron;
resetSystem(start.system);

life.end = (code) => {
  const { answers, relaunches } = system;
  // The test that started this shell starts the next one, with the environment as it is left.
  if (relaunches > 0) writeFileSync(join(system.root, 'relaunch.json'), JSON.stringify({ env: process.env, answers }));
  process.exit(code);
};

process.on('message', ({ id, script, given }: RemoteCall) => {
  const run = async () => {
    const call = runInThisContext(`(${script})`) as (toolkit: object, given: unknown) => unknown;
    return call({ electron, system, answer }, given);
  };
  run().then(
    (value) => process.send?.({ id, value }),
    (error: unknown) => process.send?.({ id, failure: error instanceof Error ? error.message : String(error) }),
  );
});
// When the test has ended, this process would run on.
process.on('disconnect', () => {
  app.quit();
  setTimeout(() => process.exit(1), 15_000).unref();
});

const ready = Promise.withResolvers<void>();
life.ready = ready.promise;
life.isReady = false;
await import(pathToFileURL(process.argv[1] ?? '').href);
let browser: number | undefined;
if (start.hasBrowser) {
  const { startChromium } = await import('./chromium.ts');
  const { openChromiumPage } = await import('./chromium-page.ts');
  // With the toolkit the browser is there before the shell, whose limits of time do not count its start.
  const chromium = await startChromium(join(app.getPath('userData'), 'Chromium'));
  browser = chromium.pid;
  pages.open = (contents, size) => openChromiumPage(chromium, contents, size);
}
life.isReady = true;
life.mayRegister = false;
ready.resolve();
app.emit('ready');
process.send?.({ isLoaded: true, browser });
