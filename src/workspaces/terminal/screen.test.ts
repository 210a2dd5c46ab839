import emulator from '@xterm/headless';
import { expect, test } from 'vitest';
import { HeadlessTerminalSnapshot } from './screen.ts';
import type { Rgb, TerminalViewAttributes } from './view-attributes.ts';

const look: TerminalViewAttributes = {
  foreground: [255, 255, 255],
  background: [0, 0, 0],
  cursor: [1, 2, 3],
  ansi: Array.from({ length: 256 }, (_, index): Rgb => [index, 0, 0]),
  colorSchemeMode: 'dark',
  cursorStyle: 'block',
  cursorBlink: false,
};
const light: TerminalViewAttributes = { ...look, foreground: [0, 0, 0], background: [255, 255, 255], colorSchemeMode: 'light' };

function openScreen(attributes?: TerminalViewAttributes) {
  const replies: string[] = [];
  const screen = new HeadlessTerminalSnapshot({ cols: 20, rows: 5, attributes, onQueryReply: (text) => replies.push(text) });
  const ask = (output: string) => {
    screen.write(Buffer.from(output));
    return replies.splice(0).join('').replaceAll('\x1b', '^');
  };
  return { screen, ask };
}

/** All that a page shows of this output, and how its mouse and keys talk. */
async function renderedScreen(output: string) {
  const terminal = new emulator.Terminal({ cols: 20, rows: 5, scrollback: 100, allowProposedApi: true });
  await new Promise<void>((done) => terminal.write(output, done));
  const { active } = terminal.buffer;
  const cells = Array.from({ length: active.length }, (_line, y) =>
    Array.from({ length: 20 }, (_cell, x) => {
      const cell = active.getLine(y)?.getCell(x);
      return cell && [cell.getChars(), cell.getFgColor(), cell.getBgColor(), cell.isBold(), cell.isUnderline()].join();
    }).join('|'),
  );
  const sent: string[] = [];
  terminal.onData((data) => sent.push(data));
  await new Promise<void>((done) => terminal.write('\x1b[?1006$p\x1bP$q q\x1b\\', done));
  return { cells, cursor: [active.cursorX, active.cursorY], modes: terminal.modes, sent };
}

test.for<[what: string, output: string]>([
  ['a log that has scrolled', Array.from({ length: 40 }, (_, line) => `\x1b[3${line % 8}mline ${line}\x1b[0m\r\n`).join('')],
  ['wide, joined and wrapped characters', '漢字かな e\u0301 👍 '.repeat(8)],
  [
    'an editor above a shell',
    '$ vim\r\n\x1b[?1049h\x1b[?1h\x1b=\x1b[?1002h\x1b[?1006h\x1b[2 q\x1b[2;4r\x1b[?25l\x1b[7mtext\x1b[0m\x1b[4;3H',
  ],
  ['an editor with colours of its own', '$ vim\r\n\x1b[?1049h\x1b[48;2;1;2;3m\x1b[2J\x1b[Htext\x1b[K\r\n~'],
  ['half a line with a bar as its cursor', '\x1b[1;4mbold\x1b[5 q\x1b[41m'],
])('draws %s anew', async ([, output]) => {
  const { screen } = openScreen();
  // However the output is cut.
  for (const byte of Buffer.from(output)) screen.write(Buffer.of(byte));
  for (const next of ['', 'more\r\n', '\x1b[?1049lmore\r\n']) {
    expect(await renderedScreen(screen.draw() + next)).toEqual(await renderedScreen(output + next));
  }
});

test('answers as the page would, and forgets the colours of a program with a new look', () => {
  const { screen, ask } = openScreen();
  expect(ask('\x1b]11;?\x1b\\\x1b[?996n')).toBe('');
  expect(ask('\x1b[c')).toContain('^[?');
  screen.setViewAttributes(look);
  const cases: [asked: string, answer: string][] = [
    [']11;?\x07', '^]11;rgb:0000/0000/0000^\\'],
    [']10;?;?;?;?\x07', '^]10;rgb:ffff/ffff/ffff^\\^]11;rgb:0000/0000/0000^\\^]12;rgb:0101/0202/0303^\\'],
    [']4;1;#ff0000;1;?;256;?;x;?;7;?\x07', '^]4;1;rgb:ffff/0000/0000^\\^]4;7;rgb:0707/0000/0000^\\'],
    [']104;1\x07\x1b]4;1;?\x07', '^]4;1;rgb:0101/0000/0000^\\'],
    [']11;rgb:f/8/0\x07\x1b]11;?\x07', '^]11;rgb:ffff/8888/0000^\\'],
    [']11;#fff\x07\x1b]11;?\x07', '^]11;rgb:f0f0/f0f0/f0f0^\\'],
    [']11;rgb:ffff/8000/0\x07\x1b]11;#fffff\x07\x1b]11;?\x07', '^]11;rgb:f0f0/f0f0/f0f0^\\'],
    [']10;#000000000000\x07\x1b[?996n', '^[?997;2n'],
    [']110\x07\x1b]111\x07\x1b[?996n', '^[?997;1n'],
    [']11;#123456\x07\x1b[?2031h', ''],
  ];
  for (const [asked, answer] of cases) expect(ask(`\x1b${asked}`), asked).toBe(answer);
  screen.setViewAttributes(light);
  expect(ask('')).toBe('^[?997;2n');
  expect(ask('\x1b]11;?\x07')).toBe('^]11;rgb:ffff/ffff/ffff^\\');
});

test('endless repetitions end', () => {
  const { screen } = openScreen();
  for (const final of 'ILMSTZ^b@PX') screen.write(Buffer.from(`x\x1b[2147483647${final}`));
  screen.write(Buffer.from('\x1b[2J\x1b[Hend'));
  expect(screen.draw()).toContain('end');
  screen.write(Buffer.from(`e${'\u0301'.repeat(100_000)}`));
  expect(screen.draw().length).toBeLessThan(1000);
}, 20_000);
