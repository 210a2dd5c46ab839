// The companion in motion: dragged by its owner, gliding to an edge, and kept on a screen that is there.
import type { Clock } from '@corvask/base/clock.ts';
import { screen, type BrowserWindow, type Point, type Rectangle } from 'electron';
import { settleCompanion, snapEase, wholePixels, type Extent } from './placement.ts';

const SNAP_MS = 160;
const SNAP_STEP_MS = 16;
/** The pointer may move this far during a click without dragging. */
const STILL_PIXELS = 3;

/** The work area of the screen with the window's centre, or of the nearest screen. */
export function workAreaOf({ x, y, width, height }: Rectangle): Rectangle {
  return screen.getDisplayNearestPoint({ x: wholePixels(x + width / 2), y: wholePixels(y + height / 2) }).workArea;
}

/** So that the page has the same size on every system. */
export function resizeCompanionWindow(window: BrowserWindow, width: number, height: number): void {
  if (process.platform === 'win32') window.setContentSize(width, height);
  else window.setSize(width, height);
}

function moveWindow(window: BrowserWindow, bounds: Rectangle): void {
  if (process.platform === 'win32') {
    window.setContentSize(bounds.width, bounds.height);
    window.setPosition(bounds.x, bounds.y);
  } else window.setBounds(bounds);
}

interface MovementOptions {
  window: BrowserWindow;
  extent: () => Extent;
  clock: Clock;
  /** The companion stands where it will stay. */
  onSettled: () => void;
  /** Called with whether the figure looks the other way, also when that has not changed. */
  onFlip: (flipped: boolean) => void;
}

export function companionMovement({ window, extent, clock, onSettled, onFlip }: MovementOptions) {
  let drag: { cursor: Point; bounds: Rectangle; moved: boolean } | undefined;
  let stopGliding: (() => void) | undefined;
  let isReduced = false;
  // With its size: on a scaled screen the window tells a larger one than it was given, and would grow with each step.
  const moveTo = (x: number, y: number) => window.setBounds({ x: wholePixels(x), y: wholePixels(y), ...extent() });

  const settle = ({ snap }: { snap: boolean }) => {
    stopGliding?.();
    const start = { ...window.getBounds(), ...extent() };
    const { bounds: end, flipped } = settleCompanion(start, workAreaOf(start), snap);
    onFlip(flipped);
    const arrive = () => {
      moveTo(end.x, end.y);
      onSettled();
    };
    const began = clock.elapsed();
    const glide = () => {
      const progress = (clock.elapsed() - began) / SNAP_MS;
      if (progress < 1) {
        const eased = snapEase(progress);
        moveTo(start.x + (end.x - start.x) * eased, start.y + (end.y - start.y) * eased);
        stopGliding = clock.after(SNAP_STEP_MS, glide);
      } else arrive();
    };
    if (snap && !isReduced) glide();
    else arrive();
  };

  const follow = (cursor = screen.getCursorScreenPoint()) => {
    if (drag === undefined) return;
    const x = cursor.x - drag.cursor.x;
    const y = cursor.y - drag.cursor.y;
    drag.moved ||= x ** 2 + y ** 2 >= STILL_PIXELS ** 2;
    if (drag.moved) moveTo(drag.bounds.x + x, drag.bounds.y + y);
  };

  return {
    settle,
    follow,
    isDragged: () => drag !== undefined,
    reduceMotion(reduced: boolean) {
      isReduced = reduced;
    },
    beginDrag() {
      stopGliding?.();
      drag = { cursor: screen.getCursorScreenPoint(), bounds: window.getBounds(), moved: false };
    },
    /** Gives whether the owner has moved the companion. */
    endDrag(cancelled: boolean): boolean {
      follow();
      const lastDrag = drag;
      drag = undefined;
      if (cancelled && lastDrag) moveTo(lastDrag.bounds.x, lastDrag.bounds.y);
      const moved = lastDrag?.moved ?? false;
      if (moved && !cancelled) settle({ snap: true });
      return moved;
    },
    /** To be called when the extent has changed. The feet stay where they are. */
    resized() {
      const { width, height } = extent();
      const old = window.getBounds();
      moveWindow(window, { x: wholePixels(old.x + (old.width - width) / 2), y: old.y + old.height - height, width, height });
      settle({ snap: false });
    },
    stop: () => stopGliding?.(),
  };
}
