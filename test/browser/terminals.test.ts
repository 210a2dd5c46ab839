/*
 * Drives terminals in a browser and judges them by the files that typed commands leave in the
 * workspace. One system serves the whole suite: it starts with small scripts in the place of the
 * agent programs, and the initialized chat workspace supplies the directory that the tests read. A
 * test usually opens a page, starts a shell through it, types a command and polls for its file.
 * Pages are closed after each test, while the system and the workspace stay for the next one. Some
 * tests go through a line that they can break, to see what survives.
 */
import { existsSync } from 'node:fs';
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, describe, expect } from 'vitest';
import { breakableLine } from './breakable-line.ts';
import { standInBridge } from './desktop-bridge.ts';
import { browserTest, faultsOf, hasBrowser, openInterface, phone, pictured } from './owner-browser.ts';
import { openShell, type } from './shell-session.ts';

/**
 * Playwright takes a string name as a part of the button's name, whatever the case, and refuses to
 * click when several match. An option passed here must therefore fit one button only.
 */
async function choose(page: Page, option: string) {
  await page.getByRole('button', { name: 'Options' }).click();
  await page.getByRole('button', { name: option }).click();
}

// What a terminal shows is painted, so that the tests look at what the typed commands did.
describe.skipIf(!hasBrowser)('the terminals of Sessions', () => {
  let owner: Awaited<ReturnType<typeof openInterface>>;
  let programs: Awaited<ReturnType<typeof tempHome>>;
  let workspace: { id: string; dir: string };
  // Reads the workspace when it is called, so it works only once beforeAll has filled it in.
  const path = (name: string) => join(workspace.dir, name);
  // A file that does not exist yet reads as undefined instead of failing, so the poll goes on
  // until the content fits or the time is up.
  const written = (name: string) => expect.poll(() => readFile(path(name), 'utf8').catch(() => undefined));

  beforeAll(async () => {
    // Each agent is a script that becomes cat: it takes what is typed, repeats it and stays until
    // its input ends.
    const program = '#!/bin/sh\nexec cat\n';
    programs = await tempHome({ claude: program, codex: program });
    // Without the execute bit the scripts could not be started as commands.
    for (const name of ['claude', 'codex']) await chmod(programs.path(name), 0o755);
    // The scripts' directory comes first in PATH, so they win over installed programs of the same
    // name. The replay holds 8 << 20 = 8,388,608 bytes; the 200,000 numbered lines below need
    // about 1.5 million.
    const env = {
      PATH: [programs.root, process.env['PATH']].join(delimiter),
      WEB_TERMINAL_REPLAY_BYTES: String(8 << 20), // enough for a line that is away for long, as it is on a busy machine
    };
    owner = await openInterface({ env });
    // The parentheses make this an assignment to the outer variable; a statement that begins with
    // a brace would be read as a block.
    ({ workspace } = (await owner.system.post('/api/workspaces/chat/initialize')).body as { workspace: typeof workspace });
  }, 120_000);
  // Painted terminals take much of a machine without a graphics card.
  afterEach(() => Promise.all(owner.browser.contexts().map((context) => context.close())));
  afterAll(async () => {
    // The system ends first, since its PATH points into the directory of the scripts.
    await owner[Symbol.asyncDispose]();
    await programs[Symbol.asyncDispose]();
  });

  browserTest('a terminal outlives its page, and another window takes it over', async () => {
    const page = await owner.open('/chat');
    await openShell(page);
    // $$ is the process id of the shell. The same number after a reload or a takeover proves that
    // the same process still runs, where a new shell would write another one.
    await type(page, 'echo $$ > process');
    await written('process').toMatch(/^\d+\n$/);
    const shell = await readFile(path('process'), 'utf8');
    // String.raw keeps the backslash for the shell's printf, which makes the escape character of
    // it. The sequence asks for the "a" two billion times; the command typed after the reload
    // shows that the terminal still works.
    await type(page, String.raw`printf 'a\e[2000000000b'`); // a terminal that obeys repeats it for hours
    await page.reload();
    await type(page, 'echo $$ > reloaded');
    await written('reloaded').toBe(shell);

    const other = await owner.open(new URL(page.url()).pathname, phone);
    await other.getByText('This terminal is open elsewhere.').waitFor();
    await pictured(other, 'terminal-elsewhere');
    expect(await faultsOf(other)).toEqual([]);
    await other.getByRole('button', { name: 'Take over' }).click();
    await type(other, 'echo $$ > taken');
    await written('taken').toBe(shell);
    // The first window learns of its loss without a reload, and can take the terminal back in the
    // same way.
    await page.getByText('This terminal is open elsewhere.').waitFor();
    expect(await faultsOf(page)).toEqual([]);
    await page.getByRole('button', { name: 'Take over' }).click();
    await other.getByText('This terminal is open elsewhere.').waitFor();
  });

  browserTest('a program that wants to know every key leaves the owner those that paste', async () => {
    const page = await owner.open('/chat');
    await page.context().grantPermissions(['clipboard-write', 'clipboard-read']);
    await openShell(page);
    // The escape sequence asks the terminal to report keys in more detail, which could also
    // swallow the shortcuts for pasting. The file "asked" tells that the request is out, and head
    // then waits for one line.
    await type(page, String.raw`printf '\e[=1u'; touch asked; head -n 1 > pasted`);
    await written('asked').toBe('');
    await page.evaluate(`navigator.clipboard.writeText('from elsewhere, ')`);
    await page.getByRole('textbox', { name: 'Terminal input' }).focus();
    // Both shortcuts have to paste once each. The copied text has no line end, so the two copies
    // join in one line, which Enter completes for head.
    await page.keyboard.press('Control+Shift+V');
    await page.keyboard.press('Shift+Insert');
    await page.keyboard.press('Enter');
    await written('pasted').toBe('from elsewhere, from elsewhere, \n');
  });

  browserTest('a Session is renamed, ends, goes on with what it showed, and is deleted', async () => {
    const page = await owner.open('/chat');
    await openShell(page);
    await choose(page, 'Rename');
    await page.getByRole('textbox', { name: 'Name' }).fill('Morning notes');
    await page.getByRole('dialog').getByRole('button', { name: 'Rename' }).click();
    await page.getByRole('heading', { name: 'Morning notes' }).waitFor();
    // This ends the shell itself, whereas "Pause" further down stops the Session from the page.
    await type(page, 'exit');
    await page.getByRole('button', { name: 'Resume' }).click();
    // Typing waits until the notice is gone, or the keys could come before the resumed shell.
    await page.getByText('This conversation is paused.').waitFor({ state: 'hidden' });
    await type(page, 'echo resumed > resumed');
    await written('resumed').toBe('resumed\n');
    await choose(page, 'Pause');
    await page.getByText('This conversation is paused.').waitFor();
    await pictured(page, 'session-paused');
    expect(await faultsOf(page)).toEqual([]);
    // The pause has to be known to the system and not just to this page, so it must still show
    // after a reload.
    await page.reload();
    await page.getByText('This conversation is paused.').waitFor();
    await choose(page, 'Delete');
    await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
    await expect.poll(() => page.getByText('Morning notes').count()).toBe(0);
    await pictured(page, 'sessions');
    expect(await faultsOf(page)).toEqual([]);
    expect(owner.problems).toEqual([]);
  });

  browserTest('whoever asks two agent programs the same can tell the conversations apart', async () => {
    const chat = { prompt: 'Is gold dear?', surface: 'terminal', targetWsId: '' };
    // Both conversations get the same prompt, so only the agent's name in front of it tells their
    // links apart.
    for (const agent of ['claude', 'codex']) await owner.system.post('/api/workspaces/quick-chat', { ...chat, agent });
    const page = await owner.open('/chat');
    await page.getByRole('link', { name: 'Claude Code: Is gold dear?' }).waitFor();
    await page.getByRole('button', { name: 'Find' }).click();
    await page.getByLabel('What to find').fill('gold');
    await page.getByRole('dialog').getByRole('link', { name: 'Codex: Is gold dear?' }).click();
    // An exact name is needed, because a heading with the agent in front would otherwise match
    // too.
    await page.getByRole('heading', { name: 'Is gold dear?', exact: true }).waitFor();
    await pictured(page, 'same-question');
  });

  browserTest('a background turn that wants an agent waits while its owner types; paused, the agent gets another model', async () => {
    const page = await owner.open('/chat');
    await openShell(page, 'Claude Code');
    await type(page, 'good morning');
    const { workspaces } = (await owner.system.get('/api/workspaces')).body as {
      workspaces: { sessions: { agent: string; resumeId: string }[] }[];
    };
    const resumeId = workspaces.flatMap(({ sessions }) => sessions).find(({ agent }) => agent === 'claude')?.resumeId;
    // Not awaited here: the request is answered only after the owner has decided below, so waiting
    // for it now would block the test.
    const turn = owner.system.post(`/api/workspaces/${workspace.id}/headless`, { prompt: 'Look at the market', resumeId });
    await page.getByRole('heading', { name: /^May an agent go on/ }).waitFor();
    await pictured(page, 'session-wanted');
    // Asks anew at each call, so that it can be polled, and takes the newest request.
    const deadline = async () => (await owner.system.get('/api/workspaces/session-takeovers')).body.requests.at(-1).deadline;
    const before = await deadline();
    // Typing has to push the deadline back, so that no turn takes the agent from an owner who is
    // busy with it.
    await type(page, 'one moment');
    await expect.poll(deadline).toBeGreaterThan(before);
    await page.getByRole('button', { name: 'Not now' }).click();
    await page.getByRole('heading', { name: /^May an agent go on/ }).waitFor({ state: 'hidden' });
    expect((await turn).body).toMatchObject({ error: 'resume_takeover_declined' });

    // The Issue of an open conversation says why "Run now" has not started it yet.
    const issue = `---\ntitle: Morning\nassignee: "@${resumeId}"\nwhen: { kind: every, every: 24h }\n---\nLook.\n`;
    await mkdir(path('.nerith/issues'), { recursive: true });
    // The Issue is assigned to the conversation that is open in the other page, by its resumeId,
    // so "Run now" meets the same question as the background turn.
    await writeFile(path('.nerith/issues/morning.md'), issue);
    const issuePage = await owner.open(`/issue/${workspace.id}/morning`);
    await issuePage.getByRole('button', { name: 'Run now' }).click();
    const question = issuePage.getByRole('article').filter({ hasText: 'May the agent work on “Morning”' }).last();
    await question.waitFor();
    await pictured(issuePage, 'issue-waits');
    await question.getByRole('button', { name: 'Not now' }).click();
    await question.waitFor({ state: 'detached' });

    // Back in the first page, whose Session is still the owner's after both refusals.
    await choose(page, 'Pause');
    await page.getByRole('button', { name: 'Default model' }).click();
    await page.getByRole('combobox', { name: 'Model' }).fill('another-model');
    await page.getByRole('button', { name: 'Go on with it' }).click();
    await page.getByRole('button', { name: 'another-model' }).waitFor();
  });

  browserTest('a phone has the keys that its keyboard lacks', async () => {
    const page = await owner.open('/chat', { ...phone, isMobile: true });
    await openShell(page);
    // The tap gives the terminal the focus, which the keyboard input below depends on.
    await page.locator('.terminal .screen').tap();
    await page.keyboard.type('cat > typed\none\n');
    // "Ctrl" holds for the next key: the d becomes Ctrl+D, which ends the input of cat with "one"
    // as the only line in the file.
    await page.getByRole('button', { name: 'Ctrl' }).tap();
    await page.keyboard.type('d');
    await written('typed').toBe('one\n');
    // "Up" brings back "cat > typed", and the typed ".again" completes it to "cat > typed.again".
    // That cat is not ended, but it writes each line as it comes.
    await page.getByRole('button', { name: 'Up' }).tap();
    await page.keyboard.type('.again\nonce more\n');
    await written('typed.again').toBe('once more\n');
    await pictured(page, 'terminal-phone');
  });

  browserTest('the network drops during 200,000 lines: none is missing, none comes twice', async () => {
    await using line = await breakableLine(owner.system.url);
    const page = await owner.open(line.url);
    const received: Buffer[] = [];
    // Listens before the shell is opened, so that its socket is caught from the first frame, as
    // are those opened after a drop. Only binary frames are gathered.
    page.on('websocket', (socket) =>
      socket.on('framereceived', ({ payload }) => {
        if (typeof payload !== 'string') received.push(payload);
      }),
    );
    await openShell(page);
    // Part 0 prints 1 to 1000, and part 199 prints 199001 to 200000. The pauses alone take 200 ×
    // 0.02 = 4 seconds, longer than the 5 × 0.7 = 3.5 seconds of waiting between drops, so the
    // drops fall into the output.
    await type(page, 'for part in {0..199}; do seq $((part * 1000 + 1)) $((part * 1000 + 1000)); sleep 0.02; done');
    for (let drop = 0; drop < 5; drop += 1) {
      await page.waitForTimeout(700);
      line.drop();
    }
    // The frames are joined before they are decoded, since a frame may end within a character or a
    // line.
    const output = () => Buffer.concat(received).toString();
    await expect.poll(output).toContain('\n200000\r\n');
    // Takes lines that are nothing but digits before the carriage return that the terminal adds,
    // which leaves out the typed command. A lost, doubled or swapped number makes the comparison
    // fail.
    const numbers = output().match(/^\d+(?=\r$)/gm) ?? [];
    expect(numbers.map(Number)).toEqual(Array.from({ length: 200_000 }, (_, index) => index + 1));

    // What the page shows of it is in order as well, and can be copied.
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
    const { x, y, height } = (await page.locator('.xterm-screen').boundingBox()) ?? { x: 0, y: 0, height: 0 };
    // A click at the top and one with Shift at the bottom select the text between them.
    await page.mouse.click(x + 2, y + 2);
    await page.keyboard.down('Shift');
    await page.mouse.click(x + 2, y + height - 2);
    await page.keyboard.up('Shift');
    await page.keyboard.press('Control+c');
    const shown = (await page.evaluate<string>('navigator.clipboard.readText()')).match(/^\d+$/gm) ?? [];
    // An empty list would pass the next comparison. That one counts back from the end: 30 lines
    // shown must be 199971 to 200000.
    expect(shown.length).toBeGreaterThan(20);
    expect(shown.map(Number)).toEqual(Array.from(shown, (_, index) => 200_001 - shown.length + index));
  });

  browserTest('what is typed after the device has changed its network arrives', async () => {
    await using line = await breakableLine(owner.system.url);
    const page = await owner.open(line.url);
    await openShell(page);
    await type(page, 'touch there');
    await expect.poll(() => existsSync(path('there'))).toBe(true);
    line.hush();
    await page.evaluate(`dispatchEvent(new Event('online'))`);
    // Follows the event at once, so the keys may be typed while the page is still connecting, and
    // must arrive all the same.
    await type(page, 'echo here > moved');
    await written('moved').toBe('here\n');
  });

  browserTest('what a program asked while nobody was there is answered once', async () => {
    await using line = await breakableLine(owner.system.url);
    const page = await owner.open(line.url);
    await openShell(page);
    // The sequence asks the terminal what it is. Four seconds later, read collects up to 99
    // characters for one second without showing them, so a second answer would end up in the file
    // as well.
    const ask = String.raw`touch ready; sleep 1; printf '\e[c'; touch asked; sleep 4; read -rst 1 -n 99 answers; printf %s "$answers" > answers`;
    await type(page, ask);
    await expect.poll(() => existsSync(path('ready'))).toBe(true);
    line.cut();
    await expect.poll(() => existsSync(path('asked'))).toBe(true);
    line.mend();
    await written('answers').toBe('\x1b[?1;2c');
  });

  browserTest('the desktop window opens its terminals through its own bridge', async () => {
    const page = await owner.open('/chat');
    // An init script takes effect with the next document. This page is already loaded, but
    // openShell goes to another address and so brings it in.
    await page.addInitScript(standInBridge);
    await openShell(page);
    // Device path and size show that a real terminal with rows and columns is behind the bridge.
    await type(page, 'tty > bridged; stty size >> bridged');
    await written('bridged').toMatch(/^\/dev\/pts\/\d+\n\d+ \d+\n$/);
    const { pathname } = new URL(page.url());
    // Exactly one connection is expected, for the Session whose id ends the page's path.
    expect(await page.evaluate('connected')).toEqual([expect.objectContaining({ sessionId: pathname.split('/').at(-1), takeover: false })]);
    // The init script belongs to the first page only, so this one connects without the bridge and
    // can still take over.
    const other = await owner.open(pathname);
    await other.getByRole('button', { name: 'Take over' }).click();
    await page.getByText('This terminal is open elsewhere.').waitFor();
  });
});
