// Checks the companion in a real window, by real input: it is seen, pressed, read, turned and made larger.
import assert from 'node:assert/strict';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { succeeds } from '@corvask/base/error-code.ts';
import type { BrowserWindow } from 'electron';
import { resizeCompanionWindow } from './movement.ts';
import { COMPANION_SIZES, companionExtent, type CompanionSize } from './placement.ts';
import { runInPage } from '../page-script.ts';

/**
 * The types here describe by hand the little of the DOM that the scripts below use.
 */
interface Box {
  left: number;
  right: number;
  top: number;
  width: number;
  height: number;
}
interface Classes {
  className: string;
  classList: { contains(name: string): boolean };
}
interface PageElement extends Classes {
  textContent: string;
  dispatchEvent(event: Event): void;
  getBoundingClientRect(): Box & { toJSON(): Box };
}
interface Picture {
  naturalWidth: number;
  naturalHeight: number;
}

/* What the companion's page has, for the scripts that run there. */
declare const alpha: { data: Uint8ClampedArray; width: number };
/**
 * The functions that use these names run in the page, where the names are globals. They use no
 * values of this module, only its types.
 */
declare const bubble: PageElement & { querySelector(name: 'img'): Picture };
declare const portrait: PageElement;
declare const message: PageElement;
declare const pet: PageElement;
declare const mirror: PageElement;
declare const held: unknown;
declare const lines: string[];
declare const companion: unknown;
declare const innerWidth: number;
declare const innerHeight: number;
declare const document: { body: Classes; documentElement: { style: { backgroundColor: string } } };
declare const getComputedStyle: (element: unknown) => { transition: string; transformOrigin: string };
declare const addEventListener: (name: string, listener: (event: PointerEvent) => void, isCapturing: true) => void;
declare const KeyboardEvent: new (name: string, init: { key: string; bubbles: boolean }) => Event;
declare const OffscreenCanvas: new (
  width: number,
  height: number,
) => {
  getContext(kind: '2d'): {
    drawImage(picture: Picture, x: number, y: number): void;
    getImageData(x: number, y: number, width: number, height: number): { data: Uint8ClampedArray };
  };
};
interface PointerEvent {
  type: string;
  clientX?: number;
  clientY?: number;
}

/** Throws at the first thing that is wrong. Leaves its pictures in the directory, and gives what it has seen of the page. */
export async function checkCompanion(window: BrowserWindow, directory: string) {
  const picture = async (name: string) => writeFile(join(directory, name), (await window.webContents.capturePage()).toPNG());
  // Sends what the page hears through `onFlip`, then gives it time to finish turning.
  const flip = async (flipped: boolean) => {
    window.webContents.send('brivora:companion:flip', flipped);
    await delay(350);
  };

  // The page must have its bridge but no `require`, and the corner of the figure's picture must be
  // fully transparent.
  const probe = await runInPage(window, readPage);
  assert.equal(probe.bridge, true);
  assert.equal(probe.node, 'undefined');
  assert.equal(probe.alpha, 0);
  assert.equal(probe.width, 1254);
  const { corner, centre } = await runInPage(window, readBubble);
  assert.equal(corner, 0, 'Speech bubble exterior must be transparent');
  // Opacity goes up to 255, so this allows a trace of transparency.
  assert(centre >= 250, 'Speech bubble interior must be effectively opaque');
  assert(window.isAlwaysOnTop());

  window.focus();
  await delay(150);
  const point = await runInPage(window, preparePress);
  // Real input at the same point for both halves of the click, in the page's own coordinates as
  // preparePress measured them.
  const mouse = (type: 'mouseDown' | 'mouseUp') => window.webContents.sendInputEvent({ type, ...point, button: 'left', clickCount: 1 });
  mouse('mouseDown');
  await delay(280);
  await waitUntilPasses(async () => assert((await runInPage(window, readPress)).pressed.includes('pressed')));
  await picture('pressed.png');
  mouse('mouseUp');
  await delay(650);
  await waitUntilPasses(async () => {
    // What is left after `isOpen` is the message of a failure: the events heard, what is held and
    // the body's classes.
    const { isOpen, ...press } = await runInPage(window, readPress);
    assert(isOpen, JSON.stringify(press));
    assert(!press.pressed.includes('pressed'));
  });

  const { allLines, spokenLines } = await runInPage(window, readDialogue);
  // Eight lines and eight different ones: the two conditions together rule out a repeated line.
  const isWhole = new Set(allLines).size === 8 && allLines.length === 8;
  // Nine lines are read: the one that the press brought up, then one after each of eight key
  // presses. The last must be the first again, which shows that the dialogue starts over.
  assert.deepEqual([isWhole, spokenLines], [true, [...allLines, allLines[0]]], 'Dialogue must cycle through all eight English lines');
  await picture('bubble.png');
  // The outline and the tail can't be seen on a dark background.
  await runInPage(window, async () => void (document.documentElement.style.backgroundColor = '#f5f5f5'));
  await delay(50);
  await picture('bubble-light.png');
  await flip(true);
  await waitUntilPasses(async () => assert(await runInPage(window, async () => mirror.classList.contains('flipped'))));
  await picture('flipped.png');

  // Each size is checked facing both ways, since the bubble changes sides when the figure turns.
  for (const size of COMPANION_SIZES) {
    const { width, height } = companionExtent(size);
    resizeCompanionWindow(window, width, height);
    for (const flipped of [false, true]) {
      await flip(flipped);
      await waitUntilPasses(async () => checkLayout(await runInPage(window, readLayout), size, flipped));
    }
  }
  return probe;
}

/** A busy machine takes its time with what the page is to show. */
async function waitUntilPasses(check: () => Promise<void>): Promise<void> {
  // Tries every 50 ms for five seconds. The attempts in the loop swallow their errors, so the one
  // after it is there to throw the error that explains the failure.
  for (const end = Date.now() + 5000; Date.now() < end; await delay(50)) {
    if (await succeeds(check())) return;
  }
  await check();
}

/**
 * One pixel either way, for rounding.
 */
const isNear = (value: number, wanted: number) => Math.abs(value - wanted) <= 1;
const middle = ({ left, right }: Box) => (left + right) / 2;
type Layout = Awaited<ReturnType<typeof readLayout>>;

/**
 * The lengths follow from the size. At 220 the window is 594 by 363: the portrait is 198 wide, the
 * middle of the bubble is 176 beside that of the portrait, and the bubble's top is at 0.26 * 363 -
 * 55, about 39.
 */
function checkLayout({ bubbleBox, portraitBox, width, height }: Layout, size: CompanionSize, flipped: boolean): void {
  // The bubble is to the left of the figure and, once flipped, to the right. The sign makes the
  // offset positive both ways, so a bubble on the wrong side fails too.
  const offset = (middle(bubbleBox) - middle(portraitBox)) * (flipped ? 1 : -1);
  assert(bubbleBox.left >= -1 && bubbleBox.right <= width + 1, 'Bubble clipped');
  assert(isNear(portraitBox.width, 0.9 * size), 'Portrait size changed');
  assert(isNear(offset, 0.8 * size), 'Bubble offset changed');
  assert(isNear(bubbleBox.top, 0.26 * height - 55), 'Bubble must sit above-left of Nerith');
  assert(bubbleBox.top >= 0, 'Raised bubble must remain inside the window');
}

/** `alpha` and `width` are those of the figure's picture: how opaque its corner is, and how many pixels it has. */
async function readPage() {
  // These two are not checked, just handed back with the rest for the preview to print.
  const { transition, transformOrigin } = getComputedStyle(document.body);
  return {
    bridge: typeof companion === 'object',
    node: typeof Reflect.get(globalThis, 'require'),
    alpha: alpha.data[3],
    width: alpha.width,
    transition,
    origin: transformOrigin,
  };
}

async function readBubble() {
  const image = bubble.querySelector('img');
  const { naturalWidth: width, naturalHeight: height } = image;
  const canvas = new OffscreenCanvas(width, height).getContext('2d');
  canvas.drawImage(image, 0, 0);
  const { data } = canvas.getImageData(0, 0, width, height);
  // The number of the middle pixel, counted row by row. A pixel takes four bytes with its opacity
  // last: in a picture of 4 by 4 the middle is pixel 10, and its opacity is byte 43.
  const centre = Math.floor(height / 2) * width + Math.floor(width / 2);
  return { corner: data[3] ?? 0, centre: data[4 * centre + 3] ?? 0 };
}

/** Gives where to press, and writes down what the page will hear of it. */
async function preparePress() {
  const events: PointerEvent[] = [];
  // Kept as a global because readPress runs later as a script of its own and has to find the same
  // list.
  Object.assign(globalThis, { events });
  for (const name of ['pointerdown', 'pointerup', 'pointercancel', 'lostpointercapture', 'blur']) {
    // Listens while capturing, so it hears an event before the elements inside the window do.
    // Plain copies of three fields are kept; a blur has no coordinates.
    addEventListener(name, ({ type, clientX, clientY }) => events.push({ type, clientX, clientY } as PointerEvent), true);
  }
  const { left, top, width, height } = portrait.getBoundingClientRect();
  // A little below the middle, in whole pixels.
  return { x: Math.round(left + width / 2), y: Math.round(top + height * 0.6) };
}

async function readPress() {
  // Needs preparePress to have run in this page.
  const { events } = globalThis as unknown as { events: PointerEvent[] };
  return { isOpen: bubble.classList.contains('open'), events, held, pressed: document.body.className };
}

async function readDialogue() {
  const next = () => {
    // The text is read right after the event, so the page has to change it while handling the key.
    // It bubbles, so a listener further up hears it as well.
    pet.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    return message.textContent;
  };
  return { allLines: lines, spokenLines: [message.textContent, ...lines.map(next)] };
}

async function readLayout() {
  // toJSON makes plain objects of the boxes, to be handed out of the page.
  const [bubbleBox, portraitBox] = [bubble, portrait].map((element) => element.getBoundingClientRect().toJSON()) as [Box, Box];
  return { bubbleBox, portraitBox, width: innerWidth, height: innerHeight };
}
