// The desktop shell as a process, on the stand-in for its window toolkit, with its pages in Chromium or without a browser:
//
//   await using home = await tempHome();
//   await using desktop = await startDesktop({ root: home.root, env: { BRIVORA_HOME: home.path('data') }, answers: ['Quit'] });
//   await desktop.run(({ system }) => system.boxes);            // runs in the shell: what is shown, and a click on it
//   await desktop.evaluate('brivora.runtime.info()');           // runs in the main window's page, with or without a browser
//   const page = await desktop.page('app://brivora/settings');  // Playwright's page, with a browser
//   expect(await desktop.quit()).toMatchObject({ code: 0 });
//
// `run` sends the text of its function, which therefore knows nothing of the test but what is given to it.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pidExists } from '@corvask/base/process-identity.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { chromium, type Browser, type Page } from 'playwright-core';
import type * as electron from './electron.ts';
import type { Answer, System } from './system.ts';

export interface DesktopOptions {
  /** Where `app.getPath` leads, and the user's home below it. A start with the same one finds what the last one left. */
  root: string;
  /** Beside the PATH and HOME. */
  env?: Record<string, string>;
  answers?: Answer[];
  /** More of the system around it. */
  system?: Partial<System>;
  /** The script and its arguments, if not the shell's own. */
  entry?: string;
  args?: string[];
  /** The resources of an installed application, which it then is. */
  resources?: string;
  /** False for pages without documents, which start much faster. */
  hasBrowser?: boolean;
}
export interface ShellStart {
  system: Partial<System>;
  resources: string | undefined;
  hasBrowser: boolean;
}
export interface RemoteCall {
  id: number;
  script: string;
  given: unknown;
}
interface Toolkit {
  electron: typeof electron;
  system: System;
  answer: (given: Answer) => void;
}

export interface Desktop extends Awaited<ReturnType<typeof startShell>> {
  /** The shell that this one starts in its place, once it has ended. */
  relaunched: () => Promise<Desktop>;
}

export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const relaunch = join(options.root, 'relaunch.json');
  await rm(relaunch, { force: true });
  const shell = await startShell(options);
  return {
    ...shell,
    async relaunched() {
      await shell.ended;
      const left = JSON.parse(await readFile(relaunch, 'utf8')) as { env: Record<string, string>; answers: Answer[] };
      return startDesktop({ ...options, ...left });
    },
  };
}

async function startShell(options: DesktopOptions) {
  const { root, env = {}, answers = [], system = {}, args = [], resources, hasBrowser = true } = options;
  const entry = options.entry ?? resolve(import.meta.dirname, '../../apps/desktop/src/main.ts');
  const start: ShellStart = { system: { isPackaged: resources !== undefined, ...system, root, answers }, resources, hasBrowser };
  await mkdir(join(root, 'home'), { recursive: true });

  // An outgoing connection of another test may have had one of the usual ports a moment ago, and the start would wait for it.
  const [mcp, uta, connector] = (await freePorts(3)).map(String);
  const ports = { BRIVORA_MCP_PORT: mcp, BRIVORA_UTA_PORT: uta, BRIVORA_CONNECTOR_PORT: connector };
  const child = spawn(process.execPath, [join(import.meta.dirname, 'shell-host.ts'), entry, ...args], {
    env: { PATH: process.env['PATH'], HOME: join(root, 'home'), ...ports, ...env, DESKTOP_START: JSON.stringify(start) },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    serialization: 'advanced',
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (chunk: Buffer) => (output += chunk.toString()));
  const browsers: number[] = [];
  const whenEnded = async () => {
    const closed = once(child, 'close');
    await once(child, 'exit');
    await Promise.race([closed, delay(1000)]); // what it has started may hold its output open
    // The browser ends after its shell, and until then it writes.
    while (browsers.some(pidExists)) await delay(10);
    return { code: child.exitCode, signal: child.signalCode };
  };
  const ended = whenEnded();

  const calls = new Map<number, PromiseWithResolvers<unknown>>();
  const loaded = Promise.withResolvers<void>();
  child.on('message', (message: { isLoaded: true; browser?: number } | { id: number; value?: unknown; failure?: string }) => {
    if ('isLoaded' in message) {
      if (message.browser !== undefined) browsers.push(message.browser);
      loaded.resolve();
      return;
    }
    const call = calls.get(message.id);
    if (message.failure === undefined) call?.resolve(message.value);
    else call?.reject(new Error(message.failure));
  });
  child.once('exit', () => {
    for (const call of [loaded, ...calls.values()]) call.reject(new Error(`The shell has ended:\n${output}`));
  });
  await loaded.promise;

  function run<Value, Given = undefined>(script: (toolkit: Toolkit, given: Given) => Value, given?: Given): Promise<Awaited<Value>> {
    const id = calls.size;
    const call = Promise.withResolvers<unknown>();
    calls.set(id, call);
    child.send({ id, script: script.toString(), given } satisfies RemoteCall, (error) => error && call.reject(error));
    return call.promise as Promise<Awaited<Value>>;
  }

  let browser: Browser | undefined;
  const hasEnded = () => child.exitCode !== null || child.signalCode !== null;
  const stop = async () => {
    await browser?.close();
    if (hasEnded()) return ended;
    run(({ electron: { app } }) => app.quit()).catch(() => undefined);
    return ended;
  };
  return {
    pid: child.pid ?? 0,
    /** What it has printed so far. */
    output: () => output,
    ended,
    run,
    answer: (given: Answer) => run(({ answer }, chosen) => answer(chosen), given),
    /** In the page of the first window, as the shell's own scripts run. */
    evaluate: (script: string) =>
      run(({ electron: { BrowserWindow } }, code) => BrowserWindow.getAllWindows()[0]?.webContents.executeJavaScript(code, true), script),
    /** The page whose address begins so, once a window shows it. */
    async page(url: string): Promise<Page> {
      const address = url.replace(/^app:\/\/([a-z]+)/, 'http://$1.localhost');
      for (const begun = performance.now(); ; await delay(50)) {
        const { shown, userData } = await run(({ electron: { app, BrowserWindow } }) => ({
          shown: BrowserWindow.getAllWindows().map(({ webContents }) => webContents.getURL()),
          userData: app.getPath('userData'),
        }));
        if (shown.some((one) => one.startsWith(url))) browser ??= await joinChromium(join(userData, 'Chromium'));
        const pages = browser?.contexts().flatMap((context) => context.pages()) ?? [];
        const page = pages.find((one) => one.url().startsWith(address));
        if (page) return page;
        if (performance.now() - begun > 60_000) throw new Error(`No window shows ${url}, but ${shown.join(', ')}:\n${output}`);
      }
    },
    /** As its owner does it. */
    quit: stop,
    async [Symbol.asyncDispose]() {
      await Promise.race([stop(), delay(20_000)]);
      if (!hasEnded()) await terminateProcessTree(child.pid ?? 0);
    },
  };
}

async function joinChromium(profile: string): Promise<Browser> {
  const [port] = (await readFile(join(profile, 'DevToolsActivePort'), 'utf8')).split('\n');
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`);
}
