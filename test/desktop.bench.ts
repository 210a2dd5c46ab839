// What the desktop window adds to the system. Its page runs without a browser, which would take most of the time and be the same for both.
import { writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { DESKTOP_SOURCES, buildPrograms, PAGE_SCRIPT_SOURCES } from '@corvask/supervisor/program-build.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { startDesktop } from './desktop/start-desktop.ts';
import { median } from './measured-server.ts';
import { startRuntime, startSystem } from './servers.ts';

/**
 * Measured turns per comparison; compare runs two more before them and drops their times.
 */
const rounds = 15;
/**
 * The largest allowed factors between the times with and without the window, not milliseconds.
 */
const limits = { start: 2, request: 1.5, echo: 3 };

export default async function benchDesktop(): Promise<void> {
  const root = resolve(import.meta.dirname, '..');
  // Built once, before any clock runs, so building is in no measurement.
  const entry = (await buildPrograms(root, DESKTOP_SOURCES, PAGE_SCRIPT_SOURCES))('desktop');
  const failures: string[] = [];
  const check = (name: string, turns: readonly (readonly [window: number, plain: number])[], limit: number) => {
    const [window, plain] = [median(turns.map(([ms]) => ms)), median(turns.map(([, ms]) => ms))].map((ms) => ms.toPrecision(3));
    // The median of the factors of each turn, not the factor of the medians. Turns of 10/5, 12/12
    // and 20/10 ms give 2, 1 and 2, so 2, while the medians 12 and 10 would give 1.2.
    const factor = median(turns.map(([ours, bare]) => ours / bare));
    const text = `${name}: ${window} ms, ${plain} without the window, factor ${factor.toFixed(2)} (at most ${limit})`;
    console.log(`  ${text}`);
    // Written as a negation so that NaN, which is neither above nor below the limit, counts as a
    // failure.
    if (!(factor <= limit)) failures.push(text);
  };

  await using home = await tempHome();
  const open = (name: string) =>
    startDesktop({
      root: home.path(name),
      entry,
      hasBrowser: false,
      env: { BRIVORA_HOME: home.path(name, 'data'), BRIVORA_DISABLE_COMPANION: '1' },
    });
  const isShown = async (desktop: Awaited<ReturnType<typeof open>>) => {
    while (!desktop.output().includes('renderer bridge → ready')) await delay(2);
  };

  const starts: [number, number][] = [];
  // Eight rounds, of which round -1 only warms up. Each has folders of its own, so every start is
  // a first start.
  for (let round = -1; round < 7; round += 1) {
    const began = performance.now();
    await using desktop = await open(`window-${round}`);
    await isShown(desktop);
    const window = performance.now() - began;
    // The window is gone before the second clock starts, so it does not slow the plain system
    // down.
    await desktop.quit();
    const again = performance.now();
    await using system = await startSystem(home.path(`plain-${round}`), { BRIVORA_TRADING_MODE: 'lite' });
    // Reads the page to its end, as a response can arrive before its body does.
    await (await fetch(system.url)).text();
    if (round >= 0) starts.push([window, performance.now() - again]);
  }
  check('from the start to the first page', starts, limits.start);

  await using desktop = await open('window');
  await isShown(desktop);
  await using runtime = await startRuntime(home.path('plain'));
  // The function travels to the page as source text and its argument as JSON. It may use nothing
  // from this module, and the argument must survive JSON.
  const inPage = <Given, Value>(script: (given: Given) => Value, given: Given) =>
    desktop.evaluate(`(${script.toString()})(${JSON.stringify(given)})`) as Promise<Awaited<Value>>;
  /** Both in turns, so that whatever else the machine does meets both. */
  const compare = async (measure: (base: string) => Promise<number>) => {
    const turns: [number, number][] = [];
    for (let round = -2; round < rounds; round += 1) {
      // One after the other, never at once, so the two do not compete with each other.
      const turn: [number, number] = [await measure(''), await measure(runtime.url)];
      if (round >= 0) turns.push(turn);
    }
    return turns;
  };
  check('a request', await compare((base) => inPage(requestMs, base)), limits.request);

  // 80 bytes a line, 250,000 lines: 20 MB for each round of the loop below.
  await writeFile(home.path('flood'), `${'x'.repeat(79)}\n`.repeat(250_000));
  // The final \r is the Enter key, which makes the shell run the line.
  const flood = `while :; do cat ${home.path('flood')}; done\r`;
  const sessions = new Map<string, string[]>();
  // The shells are opened once for each side and used again in every turn.
  for (const base of ['', runtime.url]) sessions.set(base, await inPage(openShells, base));
  const echo = await compare((base) => inPage(echoMs, { base, flood, sessions: sessions.get(base) ?? [] }));
  check('the echo of a key beside a flood', echo, limits.echo);
  // Thrown only at the end, so all three comparisons are printed even when the first is too slow.
  if (failures.length > 0) throw new Error(failures.join('; '));
}

// These run in the page, and know nothing of this module. Without a base they go the way of the window.

async function requestMs(base: string): Promise<number> {
  // A hundred requests in a row, each read to its end; the result is the mean of one.
  const began = performance.now();
  for (let count = 0; count < 100; count += 1) await (await fetch(`${base}/api/version`)).text();
  return (performance.now() - began) / 100;
}

async function openShells(base: string): Promise<string[]> {
  const post = async (path: string, json: object) => {
    const headers = { 'content-type': 'application/json' };
    const answer = await fetch(`${base}/api/workspaces${path}`, { method: 'POST', headers, body: JSON.stringify(json) });
    if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`);
    return (await answer.json()) as { sessionId: string; workspace: { id: string } };
  };
  const { workspace } = await post('', { tag: 'terminals', template: 'chat' });
  const open = async () => (await post(`/${workspace.id}/sessions/spawn`, { agent: 'shell' })).sessionId;
  // Two shells in the same workspace: the first stays quiet, the second gets the flood.
  return [await open(), await open()];
}

async function echoMs({ base, flood, sessions }: { base: string; flood: string; sessions: string[] }): Promise<number> {
  type Hear = (data: Uint8Array) => void;
  interface Pty {
    connect: (request: object) => string;
    send: (id: string, data: Uint8Array) => void;
    close: (id: string) => void;
    onMessage: (id: string, hear: (message: { type: string; data: Uint8Array }) => void) => void;
  }
  const connect = async (sessionId: string, hear: Hear) => {
    // The window's page has a bridge to the terminals; the plain runtime is reached by a
    // WebSocket. Both are given the same two functions, type and leave, so the measurement below
    // is the same.
    if (base === '') {
      const { pty } = (globalThis as unknown as { brivora: { pty: Pty } }).brivora;
      const id = pty.connect({ sessionId, takeover: true });
      // The first message of whatever type shows that the terminal is attached; later calls of
      // done have no effect.
      const attached = new Promise<void>((done) =>
        pty.onMessage(id, ({ type, data }) => {
          if (type === 'data') hear(data);
          done();
        }),
      );
      await attached;
      return { type: (text: string) => pty.send(id, new TextEncoder().encode(text)), leave: () => pty.close(id) };
    }
    const socket = new WebSocket(`${base.replace('http', 'ws')}/api/workspaces/pty?session=${sessionId}&cols=80&rows=24&takeover=1`);
    socket.binaryType = 'arraybuffer';
    await new Promise<void>((done, fail) => {
      socket.addEventListener('error', () => fail(new Error('There is no such terminal')));
      socket.addEventListener('message', ({ data }) => {
        // Text messages are not terminal output, so they end the wait but are not passed on.
        if (typeof data !== 'string') hear(new Uint8Array(data as ArrayBuffer));
        done();
      });
    });
    return { type: (text: string) => socket.send(new TextEncoder().encode(text)), leave: () => socket.close() };
  };

  let heard: (() => void) | undefined;
  const [quiet = '', loud = ''] = sessions;
  // Looks up heard at each message, so the loop below can set a new listener for every key.
  const mine = await connect(quiet, () => heard?.());
  let flooded = 0;
  const isFlooded = Promise.withResolvers<void>();
  const other = await connect(loud, ({ length }) => {
    flooded += length;
    if (flooded > 1e6) isFlooded.resolve();
  });
  other.type(flood);
  // Waits for a million bytes, so the flood is surely running when the first key is timed.
  await isFlooded.promise;
  const times: number[] = [];
  for (let key = 0; key < 50; key += 1) {
    const began = performance.now();
    // The listener is set before the key is sent, since otherwise a quick echo could be missed.
    const echoed = new Promise<void>((done) => (heard = done));
    mine.type('x');
    await echoed;
    times.push(performance.now() - began);
  }
  // Ctrl-U clears the fifty typed letters and Ctrl-C ends the flood, as the next turn uses the
  // same shells.
  mine.type('\u0015');
  other.type('\u0003');
  // Gives these last keys time to arrive before the connections close.
  await new Promise((done) => setTimeout(done, 100));
  mine.leave();
  other.leave();
  // Of 50 sorted times, index 25 is the upper of the two in the middle.
  return times.toSorted((a, b) => a - b)[25] ?? Number.NaN;
}
