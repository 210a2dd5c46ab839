import type { ITheme } from '@xterm/xterm';
import type { Rgb, TerminalViewAttributes } from '../../../src/workspaces/terminal/view-attributes.ts';
import { put } from '../api.ts';
import { onColourChange } from '../appearance.ts';

/** Black, red, green, yellow, blue, magenta, cyan and white, then the same bright, as they are read on the page's own paper. */
const basicColours = {
  light: '252629 b12b36 17713f a5460a 2456a8 8b3a9e 0f6e7c 66676e 66676e b12b36 17713f a5460a 2456a8 8b3a9e 0f6e7c 252629',
  dark: '333333 ff9090 6bd095 ffa35a 8ab4f8 d7a1e6 7fd0da d0d0d0 a0a0a0 ff9090 6bd095 ffa35a 8ab4f8 d7a1e6 7fd0da eeeeee',
};

/** The colours of all terminals on this page as it looks now. */
function terminalColours(): TerminalViewAttributes {
  const { color, backgroundColor } = getComputedStyle(document.documentElement);
  const [foreground, background] = [rgbOf(color), rgbOf(backgroundColor)];
  const colorSchemeMode = background[1] < foreground[1] ? 'dark' : 'light';
  const steps = [0, 95, 135, 175, 215, 255] as const;
  const cube = steps.flatMap((red) => steps.flatMap((green) => steps.map((blue): Rgb => [red, green, blue])));
  const greys = Array.from({ length: 24 }, (_, index): Rgb => [8 + index * 10, 8 + index * 10, 8 + index * 10]);
  const ansi = [...basicColours[colorSchemeMode].split(' ').map(fromHex), ...cube, ...greys];
  return { foreground, background, cursor: foreground, ansi, colorSchemeMode, cursorStyle: 'block', cursorBlink: false };
}

const rgbOf = (css: string): Rgb => {
  const [red = 0, green = 0, blue = 0] = (css.match(/\d+/g) ?? []).map(Number);
  return [red, green, blue];
};
const css = (rgb: Rgb | undefined) => `rgb(${rgb?.join(',')})`;
const fromHex = (hex: string): Rgb => [0, 2, 4].map((start) => Number.parseInt(hex.slice(start, start + 2), 16)) as Rgb;

/** The same as the emulator takes them. */
export function terminalTheme(): ITheme {
  const { foreground, background, ansi } = terminalColours();
  const names = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'];
  const bright = names.map((name) => `bright${name.slice(0, 1).toUpperCase()}${name.slice(1)}`);
  return {
    foreground: css(foreground),
    background: css(background),
    cursor: css(foreground),
    cursorAccent: css(background),
    overviewRulerBorder: css(background),
    selectionBackground: `rgba(${foreground.join(',')},0.25)`,
    ...Object.fromEntries([...names, ...bright].map((name, index) => [name, css(ansi[index])])),
  };
}

const reportColours = () => void put('/workspaces/terminal-view-attributes', terminalColours()).catch(() => undefined);

/**
 * Reports the colours to the server, which answers programs that ask for them, also while no page is connected. Returns a function that
 * stops it.
 */
export function reportTerminalColours(): () => void {
  reportColours();
  return onColourChange(reportColours);
}
