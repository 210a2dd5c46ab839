// What the system around a shell shows and knows: here it is recorded, and answered by the test.
import type { EventEmitter } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { MessageBoxOptions, OpenDialogOptions, Rectangle } from 'electron';

/** The text of a button for a message box, the folder for a folder picker; null closes either without a choice. */
export type Answer = string | null;
export type Box =
  | ({ kind: 'message' } & MessageBoxOptions)
  | ({ kind: 'open' } & OpenDialogOptions)
  | { kind: 'error'; title: string; message: string };
type Tray = EventEmitter & { tooltip: string; image: unknown };
/** A menu item as the owner meets it. `click` presses it. */
export interface ShownItem {
  label: string;
  type: string;
  role: string | undefined;
  checked: boolean;
  submenu: ShownItem[];
  click: () => void;
}

const freshSystem = () => ({
  /** `app.getPath` leads to directories in it: userData, logs, home and the others. A temporary one unless it is given. */
  root: '',
  version: '0.1.0',
  isPackaged: false,
  /** Of the command line. */
  switches: {} as Record<string, string>,
  /** For the next boxes, in order. A box without an answer stays open until `answer` gives one. */
  answers: [] as Answer[],
  /** Every box so far. */
  boxes: [] as Box[],
  /** Addresses and paths given to the system's browser and file manager. */
  opened: [] as string[],
  notifications: [] as { title: string; body: string }[],
  /** Those in the task bar. A test clicks one with `emit('click')`. */
  trays: [] as Tray[],
  /** Menus that popped up. */
  menus: [] as ShownItem[][],
  /** Null once the shell has taken it away. */
  applicationMenu: undefined as ShownItem[] | null | undefined,
  /** What the shell has sent to pages. */
  sent: [] as { url: string; channel: string; args: unknown[] }[],
  /** The exit code of each end of the application. In a vitest run the process itself goes on. */
  exits: [] as number[],
  relaunches: 0,
  cursor: { x: 0, y: 0 },
  /** One for each display. */
  workAreas: [{ x: 0, y: 0, width: 1920, height: 1040 }] as Rectangle[],
  /** Of every display. */
  scaleFactor: 1,
  isDark: false,
  /** The proxy rules that the system has for every address. */
  proxy: 'DIRECT',
});
export type System = ReturnType<typeof freshSystem>;

export const system = freshSystem();
/** The application's own course. In a vitest run it is ready, and never ends. */
export const life = { ready: Promise.resolve(), isReady: true, mayRegister: true, end: (_code: number) => {} };
let wake = () => {};

let ownRoot = '';
const removeOwnRoot = () => ownRoot !== '' && rmSync(ownRoot, { recursive: true, force: true });
process.once('exit', removeOwnRoot);

export function resetSystem(known: Partial<System> = {}): void {
  removeOwnRoot();
  ownRoot = '';
  Object.assign(system, freshSystem(), known);
}

/** A directory that the toolkit provides. */
export function systemPath(name: string): string {
  if (system.root === '') system.root = ownRoot = mkdtempSync(join(tmpdir(), 'brivora-desktop-'));
  const path = join(system.root, name);
  mkdirSync(path, { recursive: true });
  return path;
}

/** Answers the box that is open, or the next one. */
export function answer(given: Answer): void {
  system.answers.push(given);
  wake();
}

/** Shows a box and gives the owner's answer. */
export async function showBox(box: Box): Promise<Answer> {
  system.boxes.push(box);
  while (system.answers.length === 0) {
    console.info(`A box waits for its answer: ${box.title ?? ''} ${box.message ?? ''}`);
    await new Promise<void>((resolve) => (wake = resolve));
  }
  return system.answers.shift() ?? null;
}
