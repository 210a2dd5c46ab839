/*
 * Runs the acceptance checks against an imitated window: their scripts execute in a `node:vm`
 * context that holds a small bridge, a page with one or two buttons and a `fetch` answering from a
 * table. `checkedWindow` switches checks on through the environment and gathers what they print,
 * and `pageWindow` records the requests and the closing of the terminal. A test emits the load
 * event itself, then polls until the printed lines match. Console spies and the exit code belong
 * to the whole process, so they are reset after each test.
 */
import { EventEmitter } from 'node:events';
import { readdir, readFile } from 'node:fs/promises';
import { createContext, runInContext } from 'node:vm';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { afterEach, expect, test, vi } from 'vitest';
import type { WorkspaceAcceptanceReceipt } from './acceptance/workspace-run.ts';
import { startAcceptanceRuns } from './acceptance-runs.ts';

/**
 * Status, runtime info and button text all use this one path, so the data-home check passes unless
 * a test changes a part.
 */
const home = '/homes/one';
const dataHomeStatus = { currentHome: home, source: 'environment', selectionLocked: true, selectionLock: 'brivora-home-env' };
/**
 * The id `ws 1` has a space on purpose: the later paths match only if it is encoded as `ws%201`.
 */
const answers: Record<string, unknown> = {
  'POST /api/workspaces': { workspace: { id: 'ws 1' } },
  'POST /api/workspaces/ws%201/sessions/spawn': { sessionId: 's1' },
  'GET /api/trading/status': { mode: 'readonly', available: true },
};
/**
 * Stands for the settings card as well as the chooser: its text is the home, and it is disabled to
 * agree with `selectionLocked`.
 */
const button = { tagName: 'BUTTON', textContent: home, disabled: true };
const attached = { type: 'control', data: '{"type":"attached","kittyKeyboardFlags":0}' };

interface Parts {
  /** By method and path; without one the answer is 500. */
  answers?: Record<string, unknown>;
  /** Instead of groups of the whole bridge. */
  bridge?: object;
  /** What a new terminal connection tells. */
  terminal?: { message?: object; closing?: object };
  /**
   * Null means that the page has no chooser; left out, it is the disabled `button`.
   */
  choose?: object | null;
}

/** A window whose page runs the scripts of the checks, with as much of a page as they use. */
function pageWindow({ terminal = { message: attached }, choose = button, ...parts }: Parts = {}) {
  const called: string[] = [];
  // Parts go over the defaults, and a key set to undefined takes a default answer away, so that
  // call gets 500 with the text `broken`.
  const fetch = (path: string, { method }: { method: string }) => {
    const call = `${method} ${path}`;
    called.push(call);
    const answer = { ...answers, ...parts.answers }[call];
    return Promise.resolve(answer === undefined ? new Response('broken', { status: 500 }) : Response.json(answer));
  };
  // oxlint-disable-next-line unicorn/consistent-function-scoping
  const listen = (event: object | undefined) => (_id: string, listener: (event: object) => void) => {
    // The event arrives during the registration itself, so the caller's state must exist before it
    // adds the listener.
    if (event) listener(event);
    return () => undefined;
  };
  const pty = {
    connect: () => 'c1',
    close: () => called.push('close'),
    onMessage: listen(terminal.message),
    onClose: listen(terminal.closing),
  };
  const brivora = {
    pty,
    updater: {},
    runtime: { info: () => Promise.resolve({ userDataHome: home }) },
    keyboard: { getInputSourceId: () => Promise.resolve(null) },
    dataHome: { getStatus: () => Promise.resolve(dataHomeStatus) },
    ...parts.bridge,
  };
  // Each selector finds something: the chooser for `data-home-choose`, otherwise `button`.
  const document = { querySelector: (selector: string) => (selector.includes('data-home-choose') ? choose : button) };
  const history = { pushState: () => undefined };
  const browser = {
    Error,
    console: { warn: () => undefined },
    setTimeout,
    TextDecoder,
    TextEncoder,
    PopStateEvent: Event,
    dispatchEvent: () => undefined,
  };
  // Scripts find just these names besides the language's built-ins; a check that uses another
  // browser global needs it added to `browser`.
  const page = createContext({ ...browser, brivora, document, history, fetch });
  // Being async, it turns a script that throws at once into a rejected promise.
  const executeJavaScript = async (code: string) => runInContext(code, page) as unknown;
  // `brivora` is the very object the page sees, so a test can complete the bridge while a check is
  // waiting.
  return { webContents: Object.assign(new EventEmitter(), { executeJavaScript }), called, brivora };
}

afterEach(() => {
  vi.restoreAllMocks();
  // Failing checks set the exit code of this process, which would otherwise make the test run
  // itself end as failed.
  process.exitCode = undefined;
});

/** A window for which these checks are switched on, with what is printed of it. */
function checkedWindow(parts: Parts, runs: string[], env: Record<string, string> = {}) {
  const lines: string[] = [];
  // Shortens `[guardian] electron smoke pty → ok` to `pty → ok`; output and errors land in the
  // same list.
  const print = (line: string) => void lines.push(line.replace('[guardian] ', '').replace('electron smoke ', ''));
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockImplementation(print);
  const window = pageWindow(parts);
  const shutdown = vi.fn<() => void>();
  // `PTY` becomes `BRIVORA_DESKTOP_SMOKE_PTY` with the value `1`; `env` is laid over it and may
  // hold other values.
  const switches = Object.fromEntries(runs.map((run) => [`BRIVORA_DESKTOP_SMOKE_${run}`, '1']));
  startAcceptanceRuns({ window, env: { ...switches, ...env }, shutdown });
  return {
    called: window.called,
    brivora: window.brivora,
    shutdown,
    load: () => window.webContents.emit('did-finish-load'),
    // Sorted on both sides, since checks run side by side and may finish in any order. Duplicates
    // still count, which shows how often a check ran.
    printed: (expected: string[]) => eventually(() => expect(lines.toSorted()).toEqual(expected.toSorted())),
  };
}

const ready = 'renderer bridge → ready';
const terminal = 'pty → ok workspace=ws 1 session=s1 inputSource=unknown';

test('each load tells of the bridge and opens a terminal; the other checks run once', async () => {
  // The trading check stays off here, as its variable holds `true` and just `1` switches a check
  // on.
  const window = checkedWindow({}, ['PTY', 'DATA_HOME'], { BRIVORA_DESKTOP_SMOKE_TRADING_MODE: 'true' });
  const dataHome = `data home → ok source=environment lock=brivora-home-env data=${home}`;
  window.load();
  await window.printed([ready, dataHome, terminal]);
  window.load();
  // The second load adds the bridge line and the terminal line, but no second data-home line.
  await window.printed([ready, dataHome, terminal, ready, terminal]);
  // The terminal's line is printed after its cleanup, so these calls are complete by now: close,
  // then pause, then delete.
  expect(window.called.slice(-3)).toEqual(['close', 'POST /api/workspaces/ws%201/sessions/s1/pause', 'DELETE /api/workspaces/ws%201']);
  expect(window.shutdown).not.toHaveBeenCalled();
});

test('without the whole bridge only the first steps begin, which wait for it', async () => {
  const dataHome = { getStatus: () => Promise.resolve({ ...dataHomeStatus, source: 'default' }) };
  // The missing updater alone makes the bridge incomplete. Of the four checks, onboarding is the
  // one that starts regardless.
  const window = checkedWindow({ bridge: { updater: undefined, dataHome } }, ['PTY', 'DATA_HOME', 'ONBOARDING', 'TRADING_MODE']);
  window.load();
  await window.printed(['renderer bridge → missing']);
  // Lets the waiting check go on without another load; it then stops at the source `default`,
  // which shows that it had really been waiting.
  window.brivora.updater = {};
  await window.printed(['renderer bridge → missing', 'onboarding → failed: isolated packaged smoke should be locked by BRIVORA_HOME']);
});

// Each row spoils one thing and names the message that must come of it. The trading row needs no
// change, because the default answer already says `readonly`, and the last row fails for lack of
// its two settings.
test.for<[name: string, run: string, parts: Parts, problem: string]>([
  ['pty', 'PTY', { terminal: { closing: { code: 4404 } } }, 'PTY closed before attach: 4404'],
  ['pty', 'PTY', { terminal: { message: { type: 'control', data: '{"type":"attached"}' } } }, 'PTY attach omitted Kitty keyboard flags'],
  ['pty', 'PTY', { answers: { 'POST /api/workspaces': undefined } }, '500 broken'],
  ['data home', 'DATA_HOME', { choose: { ...button, disabled: false } }, 'environment-locked data-home chooser remained enabled'],
  ['data home', 'DATA_HOME', { choose: null }, 'data-home choose button missing'],
  ['data home', 'DATA_HOME', { bridge: { runtime: { info: () => ({}) } } }, 'runtime and data-home status disagree'],
  ['trading mode', 'TRADING_MODE', {}, 'expected fresh lite mode without UTA, got {"mode":"readonly","available":true}'],
  ['workspace acceptance', 'WORKSPACE_ACCEPTANCE', {}, 'AI base URL or receipt path missing'],
])('%s fails with what is wrong, and ends the shell as failed when it is to end: %#', async ([name, run, parts, problem]) => {
  const window = checkedWindow(parts, [run], { BRIVORA_DESKTOP_SMOKE_EXIT: '1' });
  window.load();
  await window.printed([ready, `${name} → failed: ${problem}`]);
  await eventually(() => expect(window.shutdown).toHaveBeenCalledOnce());
  expect(process.exitCode).toBe(1);
});

// Creation and deletion are the calls answered here. Writing the agent's configuration gets 500,
// so the run breaks off after `workspaceCreated` and still has to clean up.
test('the receipt of a workspace tells how far it got, and that nothing was left behind', async () => {
  await using directory = await tempHome();
  const path = directory.path('receipt.json');
  const settings = { BRIVORA_WORKSPACE_ACCEPTANCE_AI_BASE_URL: 'http://model', BRIVORA_SMOKE_RECEIPT_PATH: path };
  const deletion = { 'DELETE /api/workspaces/ws%201': { ok: true } };
  const window = checkedWindow({ answers: deletion }, ['WORKSPACE_ACCEPTANCE'], settings);
  window.load();
  await eventually(async () => expect(await readdir(directory.root)).toEqual(['receipt.json']));
  const { error, checks } = JSON.parse(await readFile(path, 'utf8')) as WorkspaceAcceptanceReceipt;
  // Keeps the names of the passed checks in the order the receipt lists them.
  const passed = Object.entries(checks).flatMap(([check, isPassed]) => (isPassed ? check : []));
  expect({ error, passed }).toEqual({ error: '500 broken', passed: ['workspaceCreated', 'cleanupComplete'] });
});
