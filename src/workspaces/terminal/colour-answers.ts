// Programs ask their terminal for its colours, and change them. While no page is connected, the answers come from here.
import type { IParser } from '@xterm/headless';
import type { Rgb, TerminalViewAttributes } from './view-attributes.ts';

type ColourName = 'foreground' | 'background' | 'cursor';
/** OSC 10 to 12, and 110 to 112, which reset them. */
const names: readonly ColourName[] = ['foreground', 'background', 'cursor'];

/** What a program is told when the page changes between a dark and a light look. */
export const terminalColorSchemeUpdateSequence = (mode: TerminalViewAttributes['colorSchemeMode']): string =>
  `\x1b[?997;${mode === 'dark' ? 1 : 2}n`;

/** Answers colour queries on a terminal's parser, in place of the emulator. Gives the way to forget the colours that the program set. */
export function installTerminalViewAttributeResponder(
  parser: IParser,
  attributes: () => TerminalViewAttributes | undefined,
  reply: (text: string) => void,
) {
  const changedColours = new Map<ColourName | number, Rgb>();
  const colourOf = (slot: ColourName | number): Rgb | undefined => {
    const base = attributes();
    return base && (changedColours.get(slot) ?? (typeof slot === 'number' ? base.ansi[slot] : base[slot]));
  };
  const queryOrSet = (slot: ColourName | number, command: string, value: string): void => {
    const colour = value === '?' ? colourOf(slot) : parseXColorSpec(value);
    if (colour === undefined) return;
    if (value === '?') reply(`\x1b]${command};rgb:${colour.map(twice).join('/')}\x1b\\`);
    else changedColours.set(slot, colour);
  };

  for (const [index, name] of names.entries()) {
    parser.registerOscHandler(10 + index, (data) => {
      // Further values are for the colours that follow.
      const values = data.split(';', names.length - index);
      for (const [offset, value] of values.entries()) queryOrSet(names[index + offset] ?? name, String(10 + index + offset), value);
      return true;
    });
    parser.registerOscHandler(110 + index, () => {
      changedColours.delete(name);
      return true;
    });
  }
  parser.registerOscHandler(4, (data) => {
    const items = data.split(';');
    for (let at = 0; at + 1 < items.length; at += 2) {
      const [index = '', value = ''] = items.slice(at, at + 2);
      if (/^\d+$/.test(index) && Number(index) < 256) queryOrSet(Number(index), `4;${Number(index)}`, value);
    }
    return true;
  });
  parser.registerOscHandler(104, (data) => {
    const slots = data === '' ? Array.from({ length: 256 }, (_, index) => index) : data.split(';').filter((item) => /^\d+$/.test(item));
    for (const slot of slots) changedColours.delete(Number(slot));
    return true;
  });
  parser.registerCsiHandler({ prefix: '?', final: 'n' }, ([what]) => {
    if (what !== 996) return false;
    const [foreground, background] = [colourOf('foreground'), colourOf('background')];
    if (foreground && background)
      reply(terminalColorSchemeUpdateSequence(luminance(background) < luminance(foreground) ? 'dark' : 'light'));
    return true;
  });
  return { clearColorOverrides: () => changedColours.clear() };
}

const twice = (channel: number): string => channel.toString(16).padStart(2, '0').repeat(2);

/** Reads "rgb:ff/80/00" with one to four digits a channel, and "#f80" likewise. */
function parseXColorSpec(spec: string): Rgb | undefined {
  const parted = /^rgb:([\da-f]{1,4})\/([\da-f]{1,4})\/([\da-f]{1,4})$/i.exec(spec)?.slice(1);
  if (parted !== undefined) {
    const digits = parted[0]?.length ?? 0;
    if (parted.some(({ length }) => length !== digits)) return undefined;
    return parted.map((channel) => Math.round((Number.parseInt(channel, 16) / (16 ** digits - 1)) * 255)) as Rgb;
  }
  const joined = /^#((?:[\da-f]{3}){1,4})$/i.exec(spec)?.[1];
  if (joined === undefined) return undefined;
  const digits = joined.length / 3;
  return [0, 1, 2].map((index) => upperBits(joined.slice(index * digits, (index + 1) * digits))) as Rgb;
}

/** In this form a channel with one digit holds the upper half of its value. */
const upperBits = (channel: string): number => Number.parseInt(channel.padEnd(2, '0').slice(0, 2), 16);

/** How bright a colour looks, from 0 to 1. */
function luminance(colour: Rgb): number {
  const [red = 0, green = 0, blue = 0] = colour.map((value) => {
    const share = value / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
