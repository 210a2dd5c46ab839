// Preloaded with `--import`, it lets a process live at the time that the file MOVED_CLOCK tells, and its children, too, when NODE_OPTIONS
// has it. Each line of the file lets time pass at once: the real time, and by how much the clock is ahead from then on, in milliseconds. The
// time of day, what programs count from their start and the times of files follow, and timers come when they are due, but for short ones:
// those limit what takes its real time, such as a request.
import fs, { fstatSync, openSync, readSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import timers from 'node:timers';
import timersPromises from 'node:timers/promises';

const LONG_MS = 20_000;
const LOOK_MS = 10;

const moves = [{ from: -Infinity, ahead: 0 }];
const file = openSync(process.env.MOVED_CLOCK, 'r');
let readTo = 0;
function readMoves() {
  const { size } = fstatSync(file);
  if (size === readTo) return;
  const added = Buffer.alloc(size - readTo);
  readSync(file, added, 0, added.length, readTo);
  const lines = added.subarray(0, added.lastIndexOf('\n') + 1); // the last one may be half written
  readTo += lines.length;
  for (const line of lines.toString().split('\n').filter(Boolean)) {
    const [from, ahead] = line.split(' ').map(Number);
    moves.push({ from, ahead });
  }
}
readMoves();
const ahead = () => moves.at(-1).ahead;
const aheadAtStart = ahead();

const RealDate = Date;
const now = () => RealDate.now() + ahead();
globalThis.Date = new Proxy(RealDate, {
  construct: (target, given, self) => Reflect.construct(target, given.length === 0 ? [now()] : given, self),
  apply: () => new RealDate(now()).toString(),
  get: (target, name) => (name === 'now' ? now : target[name]),
});
const realElapsed = performance.now.bind(performance);
Object.defineProperties(performance, {
  now: { value: () => realElapsed() + ahead() - aheadAtStart },
  timeOrigin: { value: performance.timeOrigin + aheadAtStart },
});

/* oxlint-disable no-underscore-dangle -- so Node calls what it keeps of a timer: when it was set and for how long, in real milliseconds */
const longTimers = new Set();
const { setTimeout: realTimeout, setInterval: realInterval } = timers;
for (const [name, start] of Object.entries({ setTimeout: realTimeout, setInterval: realInterval })) {
  const startMovable = (task, ms, ...given) => {
    const timer = start(task, ms, ...given);
    if (ms >= LONG_MS) longTimers.add(timer);
    return timer;
  };
  timers[name] = globalThis[name] = Object.assign(startMovable, start);
}
const realPause = timersPromises.setTimeout;
timersPromises.setTimeout = async (ms, value, options = {}) => {
  if (!(ms >= LONG_MS)) return realPause(ms, value, options);
  const { signal, ref = true } = options;
  signal?.throwIfAborted();
  const { promise, resolve, reject } = Promise.withResolvers();
  const timer = setTimeout(() => resolve(), ms);
  if (!ref) timer.unref();
  const end = () => reject(signal.reason);
  signal?.addEventListener('abort', end);
  await promise.finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', end);
  });
  return value;
};

function passTime(ms) {
  const sample = realTimeout(() => undefined, 1);
  const left = ({ _idleStart: start, _idleTimeout: pause }) => start + pause - sample._idleStart - ms;
  clearTimeout(sample);
  for (const timer of [...longTimers].toSorted((a, b) => left(a) - left(b))) {
    if (timer._destroyed || timer._idleTimeout < 0) longTimers.delete(timer);
    else {
      timer._idleTimeout = Math.max(1, left(timer));
      timer.refresh();
    }
  }
}
realInterval(() => {
  const before = ahead();
  readMoves();
  if (ahead() !== before) passTime(ahead() - before);
}, LOOK_MS).unref();

/** A file has the time at which it was written, not the one that is as long ago in real time. */
function moveStats(stats) {
  for (const name of stats ? ['atime', 'mtime', 'ctime', 'birthtime'] : []) {
    const ms = stats[`${name}Ms`];
    const by = moves.findLast(({ from }) => from <= Number(ms)).ahead;
    if (typeof ms === 'number') stats[`${name}Ms`] = ms + by;
    else {
      stats[`${name}Ms`] = ms + BigInt(by);
      stats[`${name}Ns`] += BigInt(by) * 1_000_000n;
    }
  }
  return stats;
}
/** In seconds, of a time that a file is given. */
function realTime(time) {
  const moved = typeof time === 'number' ? time * 1000 : Number(time);
  const index = moves.findLastIndex((move) => moved >= move.from + move.ahead);
  return Math.min(moved - moves[index].ahead, moves[index + 1]?.from ?? Infinity) / 1000;
}
const change = (owner, name, make) => {
  const real = owner[name];
  if (real) owner[name] = Object.assign(make(real), real);
};
for (const name of ['statSync', 'lstatSync', 'fstatSync'])
  change(
    fs,
    name,
    (real) =>
      (...given) =>
        moveStats(real(...given)),
  );
for (const name of ['stat', 'lstat', 'fstat']) {
  change(fs, name, (real) => (...given) => {
    const done = given.pop();
    real(...given, (error, stats) => done(error, moveStats(stats)));
  });
}
const handle = await fs.promises.open(process.env.MOVED_CLOCK);
const FileHandle = Object.getPrototypeOf(handle);
await handle.close();
for (const owner of [fs.promises, FileHandle]) {
  for (const name of ['stat', 'lstat']) {
    change(
      owner,
      name,
      (real) =>
        async function stat(...given) {
          return moveStats(await real.apply(this, given));
        },
    );
  }
}
for (const [owner, name] of [
  [fs, 'utimesSync'],
  [fs, 'futimesSync'],
  [fs.promises, 'utimes'],
]) {
  change(
    owner,
    name,
    (real) =>
      (path, ...given) =>
        real(path, ...given.map(realTime)),
  );
}
syncBuiltinESMExports();
