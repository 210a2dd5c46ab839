/*
 * Drives the logger through in-memory outputs, and the file writer through real paths in a
 * temporary home. The first tests read back what reached the console and the file to check
 * thresholds, merged fields and values that JSON cannot hold. The last one checks the order of
 * appended lines and that failing paths throw nothing.
 */
import { readFile } from 'node:fs/promises';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect, test } from 'vitest';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { createLogger, LEVELS, logFile, logThreshold, type LogFields, type StructuredLogger } from './logger.ts';

function recorded(threshold: number = LEVELS.info) {
  const shown: string[] = [];
  const lines: string[] = [];
  const logger = createLogger({ threshold, console: (level, line) => shown.push(`${level} ${line}`), file: (line) => lines.push(line) });
  // Parses the newest line; with none written, the empty text makes JSON.parse throw and the test
  // fails.
  const last = () => JSON.parse(lines.at(-1) ?? '') as LogFields;
  return { logger, shown, lines, last };
}

const callAll = (logger: StructuredLogger) => (['debug', 'info', 'warn', 'error', 'event'] as const).forEach((name) => logger[name](name));

// An event reaches the file at each threshold but the console only at debug, where it is shown as
// info. So the debug row ends with a second info, and the others show one entry less than they
// write.
test.for([
  ['debug', ['debug', 'info', 'warn', 'error', 'event'], ['debug', 'info', 'warn', 'error', 'info']],
  ['WARN', ['warn', 'error', 'event'], ['warn', 'error']],
  ['verbose', ['info', 'warn', 'error', 'event'], ['info', 'warn', 'error']],
  [undefined, ['info', 'warn', 'error', 'event'], ['info', 'warn', 'error']],
] as const)('the level %s decides what is written and shown', ([name, written, shownLevels]) => {
  const { logger, lines, shown } = recorded(logThreshold(name));
  callAll(logger);
  expect(lines.map((line) => (JSON.parse(line) as LogFields)['msg'])).toEqual(written);
  expect(shown.map((line) => line.split(' ')[0])).toEqual(shownLevels);
});

test('the fields of a call win over those of the logger, for that line only and in their place', () => {
  const { logger, lines, last } = recorded();
  const child = logger.child({ scope: 'a', wsId: 'w' }).child({ scope: 'b' });
  child.info('x.y', { n: 1, scope: 'c', none: undefined });
  // Spreading a later scope replaces the value but keeps the key's first place, so scope stays
  // before wsId. JSON.stringify drops the undefined member.
  expect(lines[0]).toMatch(/^\{"ts":"\d{4}-\d\d-\d\dT[\d:.]+Z","level":"info","msg":"x.y","scope":"c","wsId":"w","n":1\}\n$/);
  child.info('x.y');
  expect(last()).toMatchObject({ scope: 'b', wsId: 'w' });
});

test('errors are told in full at any depth, and nothing that is passed makes a call fail', () => {
  const { logger, last } = recorded();
  logger.warn('x', { list: [{ err: new TypeError('no') }], big: 5n });
  expect(last()).toMatchObject({
    list: [{ err: { name: 'TypeError', message: 'no', stack: expect.stringContaining('logger.test') } }],
    big: '5',
  });
  // JSON.stringify throws on a cycle, and lineOf then writes the head alone with the reason.
  const ring: LogFields = {};
  ring['self'] = ring;
  logger.warn('cyclic', ring);
  expect(last()).toMatchObject({ level: 'warn', msg: 'cyclic' });
});

test('the file gets its lines in order, and one that cannot be written is given up silently', async () => {
  await using home = await tempHome({ taken: 'a file', 'old/logs/a.log': 'before\n' });
  const write = logFile(home.path('old/logs/a.log'));
  for (let n = 0; n < 100; n += 1) write(`${n}\n`);
  const expected = `before\n${Array.from({ length: 100 }, (_, n) => `${n}\n`).join('')}`;
  await eventually(async () => expect(await readFile(home.path('old/logs/a.log'), 'utf8')).toBe(expected));
  // The first path needs a directory where a file lies, so mkdirSync throws at once. The second is
  // itself a directory, so the stream reports its error later, as an event.
  for (const path of [home.path('taken/logs/a.log'), home.path('old/logs')]) {
    const refused = logFile(path);
    refused('a\n');
    // Leaves time for that event, so that the next write meets a writer that has already given up.
    await new Promise((done) => setTimeout(done, 5));
    refused('b\n');
  }
});
