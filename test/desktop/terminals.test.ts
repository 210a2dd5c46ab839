/*
 * Drives terminals in the desktop window, mostly by scripts that run in its page. The first test
 * lets one terminal flood a page that stops taking its data, while a second terminal must still
 * answer and the program must still quit. The second test has the shell write files, which show
 * whether the same shell is behind the terminal after a reload, and then crashes the page. Most
 * checks poll, because output, files and pages come in their own time.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { eventually } from '@corvask/testing/eventually.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { browserTest } from '../browser/owner-browser.ts';
import { openShell, type } from '../browser/shell-session.ts';
import { startDesktop } from './start-desktop.ts';

/**
 * Kept as text because it runs in the page. The first test puts it behind an `await` in a longer
 * script, so it must stay a single expression.
 */
const makeWorkspace = `fetch('/api/workspaces/chat/initialize', { method: 'POST', headers: { 'x-brivora-page': 'test' } }).then((answer) => answer.json())`;

test('a flood waits for its page, and holds up neither the other terminals nor the program for ever', async () => {
  await using machine = await tempHome();
  // What the owner has set up for `npm start` concerns a port, which the window does without.
  const env = { BRIVORA_HOME: machine.path('mine'), BRIVORA_BIND_HOST: '0.0.0.0', BRIVORA_TRUSTED_PROXIES: '127.0.0.1' };
  await using desktop = await startDesktop({ root: machine.root, env, hasBrowser: false });
  await eventually(async () => expect(await desktop.evaluate('typeof window.brivora')).toBe('object'));
  await desktop.evaluate(`(async () => {
    const { workspace } = await ${makeWorkspace};
    const body = JSON.stringify({ agent: 'shell' });
    const request = { method: 'POST', headers: { 'x-brivora-page': 'test', 'content-type': 'application/json' }, body };
    window.open = async (show) => {
      const { sessionId } = await (await fetch('/api/workspaces/' + workspace.id + '/sessions/spawn', request)).json();
      const terminal = { id: brivora.pty.connect({ sessionId }), text: '', bytes: 0 };
      brivora.pty.onClose(terminal.id, ({ code }) => (terminal.code = code));
      brivora.pty.onMessage(terminal.id, ({ type, data }) => {
        if (type === 'control') return;
        terminal.bytes += data.length;
        terminal.text = (terminal.text + new TextDecoder().decode(data)).slice(-1000);
        return show?.(terminal);
      });
      return terminal;
    };
    // It shows the prompt and the command, and then nothing any more.
    window.flooded = await open(({ bytes }) => (bytes > 10_000 ? new Promise(() => {}) : undefined));
    window.quiet = await open();
    brivora.pty.send(flooded.id, 'yes\\n');
  })()`);
  // The page's handler stops settling after 10,000 bytes. Passing 100,000 shows that the flood
  // really runs, and the bound of 400,000 below shows that it was held back.
  await eventually(async () => expect(await desktop.evaluate('flooded.bytes')).toBeGreaterThan(100_000));
  await desktop.evaluate(`brivora.pty.send(quiet.id, 'echo $((6 * 7))\\n')`);
  // The typed command is echoed as well, but with `6 * 7` in it. Only the computed answer puts 42
  // on a line of its own.
  await eventually(async () => expect(await desktop.evaluate('quiet.text')).toMatch(/[\r\n]42\r\n/));
  await eventually(async () => expect(await desktop.evaluate('flooded.code')).toBe(1013));
  expect(await desktop.evaluate('flooded.bytes')).toBeLessThan(400_000);
  expect(await desktop.quit()).toEqual({ code: 0, signal: null });
});

browserTest('a page that is loaded anew, or broke down, has its terminal again', async () => {
  await using machine = await tempHome();
  await using desktop = await startDesktop({ root: machine.root, env: { BRIVORA_HOME: machine.path('mine') } });
  const page = await desktop.page('app://brivora/');
  const { workspace } = await page.evaluate<{ workspace: { dir: string } }>(makeWorkspace);
  // A file that is not there yet reads as undefined, so the poll goes on.
  const written = (name: string) => expect.poll(() => readFile(join(workspace.dir, name), 'utf8').catch(() => undefined));
  await openShell(page);
  await type(page, 'mine=here; echo $mine > before');
  await written('before').toBe('here\n');
  await page.reload();
  // `mine` was set without `export` in the shell from before the reload. A new shell would write
  // an empty line.
  await type(page, 'echo $mine > after');
  await written('after').toBe('here\n');

  const at = await desktop.evaluate('location.href');
  await desktop.run(({ electron: { BrowserWindow } }) => BrowserWindow.getAllWindows()[0]?.webContents.forcefullyCrashRenderer());
  await eventually(() => expect(desktop.output()).toContain('renderer ended: crashed'));
  const isOpen = `[location.href, document.querySelector('.terminal .keys') !== null]`; // the keys are there once it is connected
  await eventually(async () => expect(await desktop.evaluate(isOpen)).toEqual([at, true]));
});
