/*
 * Opens terminals on two servers, the built program and the small one held as source in
 * `bareServer`, runs the same shell scripts in both and throws if the first does too badly. Speed
 * and echo are judged against the bare server turn by turn; the stop of a flood and the memory
 * have fixed limits. A failed check is printed and collected, so that the later ones still run.
 * Pages are WebSocket clients that count bytes and remember the end of the output, and every
 * measurement waits on one of these two. A page has room for one waiter, so waits on the same page
 * must follow one another.
 */
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { WebSocket } from 'ws';
import { median, megabytesOf, startMeasured, type MeasuredServer } from './measured-server.ts';
import { testProgram } from './test-programs.ts';

const leastShare = 0.85;
const maxMoreMs = 0.1;
/**
 * At 8000 bytes drawn per ms, 25 ms are 200,000 bytes, which bounds how much output may still be
 * queued ahead of the program's last word.
 */
const maxStopMs = 25;
const maxGrowth = 20;
const rounds = 11;
/** Bytes, as measured in a browser. */
const drawnPerMs = 8000;

/** What terminals cost beside a server that does nothing else, how soon they answer, and the memory that they take. */
export default async function benchTerminals(): Promise<void> {
  await using home = await tempHome();
  const program = pathToFileURL(await testProgram('terminal-server')).href;
  await using ours = await startMeasured({ script: `import '${program}'` }, '/');
  await using bare = await startMeasured({ script: bareServer }, '/');
  const failures: string[] = [];
  const check = (holds: boolean, text: string) => {
    console.log(`  ${text}`);
    if (!holds) failures.push(text);
  };

  const log = await outputOf(home.path('log'), 40e6, (n) => `2030-01-02T12:34:56Z INFO request ${n} was answered in ${n % 97} ms\r\n`);
  // Rows 1 to 24, and at most 69 bars in a row, stay within the 80 by 24 terminal, so that no line
  // wraps or scrolls.
  const redraws = await outputOf(home.path('redraws'), 20e6, (n) => `\x1b[${(n % 24) + 1};1H\x1b[3${n % 8}m${'|'.repeat(n % 70)}\x1b[K`);
  for (const [name, output] of Object.entries({ 'log text': log, 'coloured redraws': redraws })) {
    const speed = await compare([ours, bare], async (server) => {
      const page = await openPage(server, output.script);
      return () => output.megabytesPerSecond(page);
    });
    // The share is taken within each turn before the median, so a slow spell that meets both
    // servers cancels out: 90 against 100 MB/s and 45 against 50 both give 0.9.
    const share = median(speed.turns.map(([our = 0, plain = 0]) => our / plain));
    check(share >= leastShare, `${name}: ${speed.text} MB/s: ${(100 * share).toFixed(0)} % (at least ${100 * leastShare} %)`);
  }

  for (const beside of ['', ' beside a flood']) {
    const echo = await compare([ours, bare], async (server) => {
      const page = await openPage(server, 'stty raw -echo; exec cat');
      const other = await openPage(server, log.script);
      return async () => {
        // Not awaited yet, since the keys must be timed while the flood runs. It is awaited after
        // them, or its rest would run into the other server's turn.
        const flood = beside === '' ? undefined : log.megabytesPerSecond(other);
        const time = await echoMs(page);
        await flood;
        return time;
      };
    });
    const more = median(echo.turns.map(([our = 0, plain = 0]) => our - plain));
    check(more <= maxMoreMs, `the echo of a key${beside}: ${echo.text} ms (at most ${maxMoreMs} more)`);
  }

  const stopMs = await stopOfFloodMs(ours);
  check(stopMs <= maxStopMs, `Ctrl-C in a flood is seen after ${stopMs.toFixed(1)} ms (at most ${maxStopMs})`);

  // How far the heap grows in a flood depends on how busy the machine is. What isn't given back shows each time.
  const growths: number[] = [];
  for (let round = 0; round < 3; round += 1) growths.push(await growthUnwatched(ours, log.file));
  const memory = Math.min(...growths);
  check(memory <= maxGrowth, `200 MB of output that nobody watches leave ${memory.toFixed(0)} MB more in memory (at most ${maxGrowth})`);
  if (failures.length > 0) throw new Error(failures.join('; '));
}

/** Measures the servers in turns, so that whatever else the machine does meets both. The first turns only warm them up. */
async function compare(servers: readonly MeasuredServer[], open: (server: MeasuredServer) => Promise<() => Promise<number>>) {
  const measures = await Promise.all(servers.map(open));
  const turns: number[][] = [];
  // Rounds -2 and -1 are measured but not kept, which leaves 11 turns of 13.
  for (let round = -2; round < rounds; round += 1) {
    const turn: number[] = [];
    // One after another, so that the servers don't compete with each other while they are timed.
    for (const measure of measures) turn.push(await measure());
    if (round >= 0) turns.push(turn);
  }
  const [our, plain] = measures.map((_, index) => median(turns.map((turn) => turn[index] ?? 0)).toPrecision(2));
  return { turns, text: `${our}, a bare server ${plain}` };
}

/** Output to be measured: a script that prints it at each key, and its speed from the key to the last byte. */
async function outputOf(file: string, length: number, part: (index: number) => string) {
  const parts: string[] = [];
  // `push` returns the new length, so that less one is the index of the part just added. The last
  // part is kept whole, and the text may exceed `length` by a little.
  for (let index = 0, size = 0; size < length; index += 1) size += parts[parts.push(part(index)) - 1]?.length ?? 0;
  const text = parts.join('');
  await writeFile(file, text);
  return {
    file,
    script: `stty raw -echo; while head -c 1 > /dev/null; do cat ${file}; done`,
    async megabytesPerSecond(page: Page) {
      const began = performance.now();
      page.type('x');
      // Characters stand for bytes here, so the parts must be ASCII. Raw mode matters too:
      // otherwise the terminal would rewrite line ends and the count would be off.
      await page.takes(text.length);
      // Bytes per ms divided by 1000 are MB/s: 40e6 bytes in 500 ms give 40,000 / 500 = 80.
      return text.length / 1000 / (performance.now() - began);
    },
  };
}

async function echoMs(page: Page): Promise<number> {
  const times: number[] = [];
  for (let key = 0; key < 300; key += 1) {
    const began = performance.now();
    page.type('x');
    await page.takes(1);
    times.push(performance.now() - began);
    await nextTurn();
  }
  return median(times);
}

async function stopOfFloodMs(server: MeasuredServer): Promise<number> {
  // This goes between double quotes of a shell command, so it may hold no double quotes, dollar
  // signs or backticks. The shell leaves the backslash before the n alone, and Node reads the two
  // as a line end.
  const flood = `const line = 'x'.repeat(79) + '\\n';
    const flood = () => process.stdout.write(line.repeat(100), () => setImmediate(flood));
    process.on('SIGINT', () => process.stdout.write('stopped', () => process.exit()));
    flood();`;
  const times: number[] = [];
  for (let round = 0; round < rounds; round += 1) {
    const page = await openPage(server, `exec '${process.execPath}' -e "${flood}"`, drawnPerMs);
    await page.takes(4e6);
    const began = performance.now();
    // This terminal was not made raw, so the byte becomes a SIGINT for the program instead of
    // input.
    page.type('\x03');
    await page.sees('stopped');
    times.push(performance.now() - began);
  }
  return median(times);
}

async function growthUnwatched(server: MeasuredServer, file: string): Promise<number> {
  // The file is printed once before the first reading, so that what a terminal keeps anyway is
  // already counted. Then it comes five times, 5 × 40 MB = 200 MB, and the last `cat` keeps the
  // terminal open to be looked at.
  const page = await openPage(
    server,
    `stty raw -echo; cat ${file}; printf first; head -c 1 > /dev/null; cat${` ${file}`.repeat(5)}; printf second; cat`,
  );
  await page.sees('first');
  const before = megabytesOf(server);
  page.type('x');
  page.leave();
  // Nobody is attached to see the end, so short looks ask for it. The pause also follows the look
  // that finds it, so memory is read 100 ms later.
  for (let seen = false; !seen; await delay(100)) {
    const look = await attach(server, page.id);
    await look.takes(1);
    seen = look.shows('second');
    look.leave();
  }
  return megabytesOf(server) - before;
}

type Page = Awaited<ReturnType<typeof attach>>;
/**
 * Shared by both servers, so that no page joins a terminal of an earlier measurement.
 */
let started = 0;

async function openPage(server: MeasuredServer, script: string, speed?: number): Promise<Page> {
  const id = `t${(started += 1)}`;
  // Must be answered before the page attaches: the bare server looks up the command when the
  // socket connects.
  await fetch(`http://127.0.0.1:${server.port}/start/${id}?command=${encodeURIComponent(JSON.stringify(['sh', '-c', script]))}`);
  const page = await attach(server, id, speed);
  await delay(300); // until the program has set its terminal
  return page;
}

/** A client without a screen, the same for both servers. With a speed it sees each byte when a page would have drawn it, and tells so. */
async function attach({ port }: MeasuredServer, id: string, speed?: number) {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/api/workspaces/pty?session=${id}&cols=80&rows=24`, { perMessageDeflate: false });
  let taken = 0;
  let end = '';
  let look: (() => void) | undefined;
  let drawnAt = 0;
  const show = (data: Buffer, binary: boolean) => {
    if (binary) {
      taken += data.length;
      // Keeps 100 characters across messages, so that a word split between two is still found, and
      // decodes no more than that of a large message.
      end = (end + data.toString('latin1', Math.max(0, data.length - 100))).slice(-100);
    }
    look?.();
  };
  socket.on('message', (data: Buffer, binary) => {
    if (!binary || speed === undefined) {
      show(data, binary);
      return;
    }
    // Drawing starts when the previous message is done, or now if the page is idle. Two messages
    // of 16,000 bytes that arrive together are drawn after 2 and 4 ms.
    drawnAt = Math.max(drawnAt, performance.now()) + data.length / speed;
    const draw = () => {
      // Only for pages with a speed, which the bare server must not get: it would write this text
      // into its terminal as input.
      socket.send(JSON.stringify({ type: 'drawn', bytes: data.length }));
      show(data, binary);
    };
    setTimeout(draw, drawnAt - performance.now());
  });
  await once(socket, 'open');
  const until = (holds: () => boolean) =>
    new Promise<void>((done) => {
      // Checked at once and again after each message. A second wait replaces the first, which
      // would then never end.
      look = () => (holds() ? done() : undefined);
      look();
    });
  return {
    id,
    type: (keys: string) => socket.send(Buffer.from(keys)),
    /** Waits for so many bytes after those that were waited for before. */
    async takes(bytes: number) {
      await until(() => taken >= bytes);
      taken -= bytes;
    },
    shows: (text: string) => end.includes(text),
    sees: (text: string) => until(() => end.includes(text)),
    leave: () => socket.terminate(),
  };
}

/**
 * Starts the program when a page connects and kills it when the page closes. With `encoding: null`
 * the output comes as buffers and goes out as binary messages, the only ones that a page counts.
 * The terminal is paused once 1 MiB waits in the socket and resumed at 256 KiB, so that a flood
 * doesn't pile up here.
 */
const bareServer = `
  import { createServer } from 'node:http';
  import pty from '@lydell/node-pty';
  import { WebSocketServer } from 'ws';
  const commands = new Map();
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url, 'http://localhost');
    commands.set(pathname.split('/')[2], JSON.parse(searchParams.get('command')));
    response.end();
  }).listen(process.env.PORT, '127.0.0.1');
  new WebSocketServer({ server }).on('connection', (page, request) => {
    const [program, ...args] = commands.get(new URL(request.url, 'http://localhost').searchParams.get('session'));
    const terminal = pty.spawn(program, args, { encoding: null });
    let paused = false;
    terminal.onData((data) => {
      page.send(data, () => {
        if (paused && page.bufferedAmount <= 262144) terminal.resume(paused = false);
      });
      if (!paused && page.bufferedAmount >= 1048576) terminal.pause(paused = true);
    });
    page.on('message', (data) => terminal.write(data));
    page.on('close', () => terminal.kill('SIGKILL'));
  });`;
