import type { Clock } from '@corvask/base/clock.ts';
import { screen, type BrowserWindow, type Point } from 'electron';

const POLL_MS = 50;

interface CursorWatch {
  window: BrowserWindow;
  clock: Clock;
  /** At each look, with the place on the screen. */
  onLook: (cursor: Point) => void;
  /** When it has moved, seen from the window's upper left corner. */
  onMove: (cursor: Point) => void;
}

/**
 * Tells where the cursor is, also outside the window, for as long as the window is shown. Not every system tells a window that lets
 * presses through.
 */
export function watchCursor({ window, clock, onLook, onMove }: CursorWatch) {
  let last: Point | undefined;
  let stop: (() => void) | undefined;
  const look = () => {
    stop?.();
    if (window.isDestroyed() || !window.isVisible()) return;
    const cursor = screen.getCursorScreenPoint();
    onLook(cursor);
    const { x, y } = window.getBounds();
    const position = { x: cursor.x - x, y: cursor.y - y };
    if (position.x !== last?.x || position.y !== last.y) onMove(position);
    last = position;
    stop = clock.after(POLL_MS, look);
  };
  return { start: look, stop: () => stop?.() };
}
