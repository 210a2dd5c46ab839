// What the companion's page gets of the shell, as its global `companion`.
import { contextBridge, ipcRenderer, type Point } from 'electron';
import type { CompanionSound } from './companion/sound.ts';

interface CompanionBridge {
  getSound(): Promise<CompanionSound>;
  onSound(listener: (sound: CompanionSound) => void): void;
  /** Whether the figure is under the pointer; elsewhere a press goes to the window beneath. */
  interactive(interactive: boolean): void;
  beginDrag(): void;
  moveDrag(): void;
  /** Gives whether the owner has moved the companion. */
  endDrag(cancelled?: boolean): Promise<boolean>;
  /** Opens the menu at the pointer. */
  menu(): void;
  /** Brings the main window to the front. */
  open(): void;
  /** The page can be shown. */
  ready(): void;
  reducedMotion(reduced: boolean): void;
  /** Seen from the page's upper left corner, also outside it. */
  onCursor(listener: (cursor: Point) => void): void;
  /** Whether the figure looks the other way. */
  onFlip(listener: (flipped: boolean) => void): void;
}

const invoke = (name: string, ...input: unknown[]) => ipcRenderer.invoke(`brivora:companion:${name}`, ...input);
const send = (name: string, ...input: unknown[]) => ipcRenderer.send(`brivora:companion:${name}`, ...input);
const listen = (name: string, listener: (value: never) => void) => {
  ipcRenderer.on(`brivora:companion:${name}`, (_event, value) => listener(value as never));
};

const bridge: CompanionBridge = {
  getSound: () => invoke('sound:get'),
  onSound: (listener) => listen('sound:changed', listener),
  interactive: (interactive) => send('interactive', interactive),
  beginDrag: () => send('begin-drag'),
  moveDrag: () => send('move-drag'),
  endDrag: (cancelled = false) => invoke('end-drag', cancelled),
  menu: () => send('menu'),
  open: () => send('open'),
  ready: () => send('ready'),
  reducedMotion: (reduced) => send('reduced-motion', reduced),
  onCursor: (listener) => listen('cursor', listener),
  onFlip: (listener) => listen('flip', listener),
};
contextBridge.exposeInMainWorld('companion', bridge);
