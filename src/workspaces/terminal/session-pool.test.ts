import { EventEmitter } from 'node:events';
import { readFile } from 'node:fs/promises';
import { processStartedAt } from '@corvask/base/process-identity.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { afterEach, expect, test, vi } from 'vitest';
import type { ControllerClaim, TerminalClientSocket } from './client-socket.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { createAgyAdapter } from '../adapters/antigravity.ts';
import { shellAdapter } from '../adapters/shell.ts';
import { SessionPool, type TerminalSpawnContext } from './session-pool.ts';
import { terminalDriver } from './terminal-driver.ts';
import type { Rgb, TerminalViewAttributes } from './view-attributes.ts';

/** A page, as far as a terminal sees it. It takes all that it is sent unless it is frozen. */
class Client extends EventEmitter implements TerminalClientSocket {
  readonly OPEN = 1;
  readyState = 1;
  bufferedAmount = 0;
  frozen = false;
  output = Buffer.alloc(0);
  readonly controlMessages: Record<string, unknown>[] = [];
  closeReason: unknown[] | undefined;

  send(data: Uint8Array | string, _options: { binary: boolean }, done?: () => void): void {
    if (typeof data === 'string') this.controlMessages.push(JSON.parse(data) as Record<string, unknown>);
    else this.output = Buffer.concat([this.output, data]);
    if (this.frozen) this.bufferedAmount += data.length;
    else if (done) setImmediate(done);
  }

  close(code: number, reason: string): void {
    if (Buffer.byteLength(reason) > 123) throw new RangeError('A WebSocket refuses this');
    this.closeReason ??= [code, reason];
    this.readyState = 3;
  }

  type(keys: string): void {
    this.emit('message', Buffer.from(keys), true);
  }

  tell(message: object): void {
    this.emit('message', Buffer.from(JSON.stringify(message)), false);
  }

  hears = (type: string) => eventually(() => expect(this.controlMessages.map((message) => message['type'])).toContain(type));
  sees = (text: string) => eventually(() => expect(this.output.toString().slice(-100_000)).toContain(text));
  ends = () => eventually(() => expect(this.closeReason).toBeDefined());
}

const clock = manualClock();
const { logger } = recordedLogger();

/** Its terminals run shell scripts, and end with their test. */
const pool = new SessionPool({
  clock,
  log: logger,
  launch: (_wsId, { agentId, initialPrompt: script = '', initialReplayBytes }) => ({
    adapter: agentId === 'shell' ? shellAdapter : createAgyAdapter({ env: {} }),
    opts: {
      command: ['sh', '-c', script],
      cwd: '/',
      env: { PATH: process.env['PATH'] },
      initialCols: 80,
      initialRows: 24,
      logger,
      replayBufferBytes: 512 << 10,
      highWatermarkBytes: 1000,
      lowWatermarkBytes: 100,
      initialReplayBytes,
    },
  }),
});

afterEach(async () => {
  const sessions = started.splice(0).flatMap(({ recordId }) => pool.get(recordId) ?? []);
  await Promise.all(sessions.map((session) => session.disposeAndWait('the test is over')));
});

const started: { recordId: string }[] = [];
let terminals = 0;

function run(script: string, more: Partial<TerminalSpawnContext> = {}) {
  terminals += 1;
  const context = { recordId: `t${terminals}`, recordName: 'c1', agentId: 'agy', initialPrompt: script, ...more };
  started.push(context);
  return pool.spawn('ws', context);
}

function attach({ recordId }: { recordId: string }, since?: number, claim?: ControllerClaim) {
  const client = new Client();
  return Object.assign(client, { result: pool.attachById(recordId, client, 80, 24, since, claim) });
}

test('a page that leaves and comes back at any moment misses nothing and gets nothing twice', async () => {
  const lines = Array.from({ length: 60_000 }, (_, line) => `\x1b[3${line % 8}m${line} ${'é'.repeat(line % 60)}\r\n`).join('');
  const all = Buffer.from(lines);
  await using home = await tempHome({ lines });
  const session = run(`stty raw -echo; head -c 1 > /dev/null; cat '${home.path('lines')}'; cat`);
  const first = attach(session);
  await first.hears('attached');
  first.type('x');
  first.emit('close');

  const parts: Buffer[] = [];
  let visits = 0;
  for (let seq = 0; seq < all.length; visits += 1) {
    const client = attach(session, seq);
    const enough = Math.min(all.length - seq, Math.random() * 400_000);
    await eventually(() => expect(client.output.length).toBeGreaterThanOrEqual(enough));
    await client.hears('attached');
    client.emit('close');
    expect(client.controlMessages[0]).toMatchObject({ replayFromSeq: seq, scrollbackTruncated: false });
    parts.push(client.output);
    seq += client.output.length;
  }
  expect(Buffer.concat(parts).equals(all)).toBe(true);
  expect(visits).toBeGreaterThan(5);
});

test('a terminal knows when somebody typed into it, which its page does not do by itself', async () => {
  const session = run('stty raw -echo; cat > /dev/null');
  const client = attach(session);
  await clock.advance(5000);
  for (const answer of ['\x1b[?1u', '\x1b]11;rgb:00/00/00\x1b\\', '\x1b[<35;10;5M', '\x1b[I']) client.type(answer);
  expect(session.lastInputAt).toBeUndefined();
  for (const key of ['y', '\r', '\x1b[13;1u']) {
    await clock.advance(1000);
    client.type(key);
    expect(session.lastInputAt).toBe(clock.now());
  }
});

const claim = (controllerId: string, takeover = false): ControllerClaim => ({ controllerId, controllerKind: '', takeover });

test('one page at a time has a terminal, and only a claim keeps out another claim', async () => {
  const session = run('cat');
  const cases: [before: ControllerClaim | undefined, after: ControllerClaim | undefined, wins: boolean][] = [
    [undefined, undefined, true],
    [claim('a'), claim('b'), false],
    [claim('a'), claim('b', true), true],
    [claim('a'), claim('a'), true],
    [claim('a'), undefined, true],
    [undefined, claim('b'), true],
  ];
  for (const [before, after, wins] of cases) {
    const first = attach(session, undefined, before);
    const second = attach(session, undefined, after);
    const [winner, loser] = wins ? [second, first] : [first, second];
    await winner.hears('attached');
    expect(loser.closeReason).toEqual(wins ? [4001, 'kicked by new attach'] : [4409, 'session locked by another controller']);
    expect(second.result).toEqual(wins ? { ok: true } : { ok: false, reason: 'locked', owner: { id: 'a', kind: 'unknown' } });
    expect(winner.closeReason).toBeUndefined();
    winner.emit('close');
  }
});

test('a program that fails or is killed has failed; a shell that is left has not', async () => {
  const cases: [agentId: string, script: string, code: number, signal: number | null, failed: boolean, words?: string][] = [
    ['agy', 'exit 0', 0, null, false],
    ['agy', 'exit 3', 3, null, true],
    ['agy', String.raw`printf "\033[31munknown\033[0m\r\n option"; exit 3`, 3, null, true, ': unknown option'],
    ['agy', 'kill -9 $$', 0, 9, true],
    ['shell', 'exit 3', 3, null, false],
  ];
  for (const [agentId, script, code, signal, failed, words = ''] of cases) {
    const session = run(`read go; ${script}`, { agentId });
    const client = attach(session);
    client.type('\r');
    expect(await session.completed).toEqual({ reason: `child-exit:${code}:${signal ?? 'none'}${words}`, failed });
    expect(client.controlMessages.map(({ type }) => type)).toEqual(['attached', 'lifecycle']);
    expect(client.controlMessages.at(-1)).toEqual({ type: 'lifecycle', kind: 'child-exit', code, signal });
    expect(client.closeReason).toEqual([1000, 'disposed: child exited']);
    expect(attach(session).result).toEqual({ ok: false, reason: 'missing' });
  }
  expect(pool.size).toBe(0);
});

test('an agent whose launcher was killed is ended before its Session is free', async () => {
  const session = run('trap "" HUP; sleep 600 & echo "pid=$!."; kill -9 $$');
  const client = attach(session);
  expect(await session.completed).toMatchObject({ failed: true });
  const pid = Number(/pid=(\d+)\./.exec(client.output.toString())?.[1]);
  expect([pid > 0, processStartedAt(pid)]).toEqual([true, undefined]);
});

test('a page that takes nothing holds the program for ten seconds, and never the end of its output', async () => {
  const flood = run("printf begin; read go; while :; do printf '%01000d' 0; done");
  const page = attach(flood);
  await page.sees('begin');
  page.frozen = true;
  page.type('\r');
  await eventually(() => expect(page.bufferedAmount).toBeGreaterThan(1000));
  await clock.advance(9999);
  expect(page.closeReason).toBeUndefined();
  const shown = page.output.length;
  await clock.advance(1);
  expect(page.closeReason?.[0]).toBe(1013);
  const next = attach(flood, shown);
  await eventually(() => expect(next.output.length).toBeGreaterThan(shown + 10_000));

  const brief = run("read go; printf '%01000d' 0; sleep 0.2; printf '%03000d' 0");
  const frozen = attach(brief);
  await frozen.hears('attached');
  frozen.frozen = true;
  frozen.type('\r');
  await frozen.ends();
  expect(frozen.output.toString().replace(/\s/g, '')).toBe('0'.repeat(4000));
});

test('a program waits for what its page has not drawn yet, and the page gets all of it', async () => {
  const flood = run("read go; head -c 1000000 /dev/zero | tr '\\0' 0; printf end; cat");
  const page = attach(flood);
  await page.hears('attached');
  page.tell({ type: 'drawn', bytes: 1 });
  page.type('\r');
  for (let drawn = 0, held = 0; drawn < 1_000_000; drawn = held) {
    await eventually(() => expect(page.output.length).toBeGreaterThan(Math.min(1_000_000, drawn + 100_000)));
    await new Promise((done) => setTimeout(done, 20));
    held = page.output.length;
    expect(held - drawn).toBeLessThan(200_000);
    page.tell({ type: 'drawn', bytes: held - drawn });
  }
  await page.sees('end');
  expect(page.output.toString().replace(/\s/g, '')).toBe(`${'0'.repeat(1_000_000)}end`);
});

const look: TerminalViewAttributes = {
  foreground: [255, 255, 255],
  background: [0, 0, 0],
  cursor: [1, 2, 3],
  ansi: Array.from({ length: 256 }, (_, index): Rgb => [index, 0, 0]),
  colorSchemeMode: 'dark',
  cursorStyle: 'block',
  cursorBlink: false,
};

test('a program that asks its terminal hears the page, or in its absence the mirror', async () => {
  const other = attach(run('cat'));
  other.tell({ type: 'terminal-view-attributes', attributes: { ...look, ansi: [] } });
  expect(pool.setTerminalViewAttributes(look)).toBe(true);
  other.tell({ type: 'terminal-view-attributes', attributes: { ...look, background: [0, 17, 34] } });

  const ask = String.raw`printf '\033]11;?\007'; head -c 25 | tr '\033' '^'`;
  const session = run(`stty raw -echo; ${ask}; head -c 1; ${ask}; cat`);
  const alone = await eventually(() => {
    expect(session.dumpReplayBuffer().toString()).toContain('^]11;rgb:0000/1111/2222^\\');
    return session.dumpReplayBuffer().length;
  });
  const page = attach(session, alone);
  page.type('x');
  await page.sees('x\x1b]11;?\x07');
  // All that the mirror has to say has been said when it gives the next page its screen.
  const next = attach(session);
  await next.hears('attached');
  next.type('the answer of a page, end');
  await next.sees('the answer of a page, end');
});

test('a shell that was stopped in an editor shows what it had shown, and is a shell again', async () => {
  const initialReplayBytes = Buffer.from('$ vim\r\n\x1b[?1049h\x1b[?1002h\x1b[?1006h\x1b[>1u\x1b[?1htext');
  const session = run('printf "$ "; cat', { initialReplayBytes });
  await eventually(() => expect(session.dumpReplayBuffer().toString()).toMatch(/\$ $/));
  const page = attach(session);
  await page.hears('attached');
  expect(page.output.toString()).toBe('$ vim\r\n$ ');
  expect(page.controlMessages[0]).toMatchObject({ kittyKeyboardFlags: 0, replayFromSeq: 0, seq: session.dumpReplayBuffer().length });
});

test('runs an execution, and ends it with all that it started', async () => {
  const launch = { signal: AbortSignal.any([]), launched: vi.fn(), report: () => Promise.resolve() };
  const driver = (script: string) =>
    terminalDriver(pool, 'ws', { recordId: 'driven', recordName: 'c1', agentId: 'agy', initialPrompt: script });
  await expect(driver('exit 7').start(launch)).rejects.toThrow('agent exited during startup (code=7)');

  const execution = driver('sleep 1000 & echo $! ready; cat');
  const starting = execution.start(launch);
  const page = attach({ recordId: 'driven' });
  await page.sees('ready');
  await clock.advance(800);
  const { value: session, pid, completed } = await starting;
  expect(launch.launched).toHaveBeenLastCalledWith(session.pid);
  expect(() => run('cat', { recordId: 'driven' })).toThrow('Session already owns a PTY');
  await execution.stop(`of ${'é'.repeat(100)}`);
  const child = Number.parseInt(page.output.toString(), 10);
  expect([pid, child].map((id) => processStartedAt(id ?? 0))).toEqual([undefined, undefined]);
  expect(await completed).toMatchObject({ reason: expect.any(String) });
  expect(pool.size).toBe(0);
});

test('a shell, which does not end when asked to, ends as with its window', async () => {
  await using home = await tempHome();
  const shell = run(`trap '' TERM; trap 'echo hung up > ${home.path('end')}; exit' HUP; printf ready; read line`, { agentId: 'shell' });
  await attach(shell).sees('ready');
  await shell.disposeAndWait('paused');
  expect(await readFile(home.path('end'), 'utf8')).toBe('hung up\n');
});
