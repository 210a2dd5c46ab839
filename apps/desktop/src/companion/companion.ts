// The companion: a small window of its own beside the main one, in which Nerith keeps the owner company.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { app, BrowserWindow, screen, type Rectangle } from 'electron';
import { openCompanionChannels, push } from './channels.ts';
import { watchCursor } from './cursor.ts';
import { companionMenu } from './menu.ts';
import { companionMovement, workAreaOf } from './movement.ts';
import { companionExtent, settleCompanion, type CompanionSize } from './placement.ts';
import { companionPreferenceWriter, readCompanionPreferences, type CompanionPreferences } from './preferences.ts';
import { createCompanionSoundStore, DEFAULT_SOUND, type CompanionSound } from './sound.ts';
import { preloadScript } from '../preload-script.ts';

/** From the edges of the screen, where it first appears. */
const MARGIN = 24;

export interface CompanionOptions {
  env: NodeJS.ProcessEnv;
  /** Of a checkout, or where a packaged application has the same. */
  appHome: string;
}

/** It lives as long as its owner's window, and is shown once its page is ready. Gives nothing when it is switched off, or can't be. */
export function createCompanion(owner: BrowserWindow, { env, appHome }: CompanionOptions): BrowserWindow | undefined {
  if (env['BRIVORA_DISABLE_COMPANION'] === '1') return undefined;
  if (isOnWayland(env)) {
    console.log('[companion] none on Wayland; --ozone-platform=x11 brings it');
    return undefined;
  }
  const preferences = readCompanionPreferences(savedFile('companion.json'));
  const { bounds, flipped } = firstPlace(preferences, workAreaOf(owner.getBounds()));
  const window = createCompanionWindow(bounds);
  // A throw in runCompanion, such as for a click sound that can't be read, would leave a hidden
  // window behind. Destroying it also fires 'closed', which undoes whatever was set up by then.
  try {
    const assets = join(appHome, app.isPackaged ? 'ui/dist/companion' : 'ui/public/companion');
    runCompanion({ owner, window, flipped, preferences, assets });
  } catch (error) {
    window.destroy();
    throw error;
  }
  return window;
}

/**
 * There no window may choose its place, stay on top or know where the cursor is: the companion would lie over whatever the owner
 * reads, and he couldn't grasp it.
 */
const isOnWayland = (env: NodeJS.ProcessEnv): boolean =>
  process.platform === 'linux' && env['XDG_SESSION_TYPE'] === 'wayland' && app.commandLine.getSwitchValue('ozone-platform') !== 'x11';

/**
 * A saved position is pulled into the work area of the nearest screen, since its own may be gone.
 * Without one, a work area of 1920 by 1040 at 0,0 and size 220 (594 by 363) give x = 1920 - 594 -
 * 24 = 1302 and y = 1040 - 363 - 24 = 653. Snapping stays off: the figure is so near the foot
 * there that y would become 677 and the margin would be lost.
 */
function firstPlace({ size, position }: CompanionPreferences, area: Rectangle) {
  const { width, height } = companionExtent(size);
  const { x, y } = position ?? { x: area.x + area.width - width - MARGIN, y: area.y + area.height - height - MARGIN };
  const bounds = { x, y, width, height };
  return settleCompanion(bounds, workAreaOf(bounds), false);
}

function createCompanionWindow(bounds: Rectangle): BrowserWindow {
  const window = new BrowserWindow({
    ...bounds,
    show: false,
    title: 'Nerith',
    frame: false,
    transparent: true,
    hasShadow: false,
    resizable: false,
    maximizable: false,
    fullscreenable: false,
    skipTaskbar: true,
    alwaysOnTop: true,
    ...(process.platform === 'win32' && { useContentSize: true, thickFrame: false, type: 'toolbar' }),
    webPreferences: {
      preload: preloadScript('companion-bridge'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: false,
      autoplayPolicy: 'no-user-gesture-required',
    },
  });
  if (process.platform === 'darwin') {
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true });
  }
  passPressesThrough(window);
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.webContents.on('will-navigate', (event) => event.preventDefault());
  // A page that goes wrong before it is ready is never seen.
  window.webContents.on('preload-error', (_event, path, error) => console.error('[companion]', path, error));
  window.webContents.on('console-message', ({ level, message }) => {
    if (level === 'warning' || level === 'error') console.error(`[companion] ${message}`);
  });
  return window;
}

/** Presses go to the windows beneath; the page still hears of the pointer. */
const passPressesThrough = (window: BrowserWindow) => window.setIgnoreMouseEvents(true, { forward: true });

interface Companion {
  owner: BrowserWindow;
  window: BrowserWindow;
  flipped: boolean;
  preferences: CompanionPreferences;
  /** Its page, with all that belongs to it. */
  assets: string;
}

/**
 * Ties the parts together through closures: size, enabled, flipped and isReady are shared state,
 * to be read anew at each use. Whatever outlives a call is deferred on resources and undone in
 * reverse order once the window has closed, so a clean-up must do without the window.
 */
function runCompanion({ owner, window, flipped, preferences: { size, enabled }, assets }: Companion): void {
  const resources = new DisposableStack();
  window.once('closed', () => resources.dispose());

  const keepPreferences = companionPreferenceWriter(savedFile('companion.json'));
  const save = () => {
    if (window.isDestroyed()) return;
    const [x = 0, y = 0] = window.getPosition();
    keepPreferences({ position: { x, y }, size, enabled });
  };
  const movement = companionMovement({
    window,
    extent: () => companionExtent(size),
    clock: systemClock,
    onSettled: save,
    onFlip(flip) {
      flipped = flip;
      push(window, 'flip', flipped);
    },
  });
  resources.defer(movement.stop);

  // Each look also carries on a drag, so the window follows the cursor even when the page sends no
  // 'move-drag'. Outside a drag, follow does nothing.
  const cursor = watchCursor({
    window,
    clock: systemClock,
    onLook: movement.follow,
    onMove: (position) => push(window, 'cursor', position),
  });
  resources.defer(cursor.stop);

  let isReady = false;
  // The order matters: the watch ends at once if the window isn't visible yet. Hiding needs no
  // stop, since the next look finds the window hidden and ends by itself.
  const show = () => {
    window.showInactive();
    cursor.start();
  };
  // Before the page is ready this changes just the wish, which 'ready' then carries out. It uses
  // menu, declared further down, so it mustn't be called until that exists.
  const toggle = () => {
    enabled = !enabled;
    if (enabled && isReady) {
      movement.settle({ snap: false });
      show();
    } else window.hide();
    save();
    menu.refresh();
    push(owner, 'visibility', enabled);
    return enabled;
  };
  const openOwner = () => {
    if (owner.isDestroyed()) return;
    if (owner.isMinimized()) owner.restore();
    owner.show();
    owner.focus();
  };

  const sound = createCompanionSoundStore(savedFile('companion-sound.json'), shippedSound(join(assets, 'click.wav')));
  // A change that is refused rejects at the await: neither window is told, and the error goes back
  // to whoever asked.
  const publishSound = async (change: Promise<CompanionSound>) => {
    const settings = await change;
    for (const listener of [owner, window]) push(listener, 'sound:changed', settings);
    return settings;
  };
  resources.defer(
    openCompanionChannels({
      owner: {
        window: owner,
        requests: {
          'sound:update': (change) => publishSound(sound.update(change)),
          'sound:reset': () => publishSound(sound.reset()),
          'get-visible': () => enabled,
          toggle,
        },
      },
      shared: { 'sound:get': sound.get },
      companion: {
        window,
        messages: {
          interactive(interactive) {
            if (typeof interactive !== 'boolean') return;
            // During a drag the window keeps taking presses whatever the page says: the cursor can
            // run ahead of it, and the release would otherwise go to what lies beneath.
            if (interactive || movement.isDragged()) window.setIgnoreMouseEvents(false);
            else passPressesThrough(window);
          },
          'begin-drag': () => {
            movement.beginDrag();
            window.setIgnoreMouseEvents(false);
          },
          'move-drag': () => movement.follow(),
          menu: () => menu.popUpOver(window),
          open: openOwner,
          ready() {
            isReady = true;
            push(window, 'flip', flipped);
            if (enabled) show();
          },
          'reduced-motion': (reduced) => movement.reduceMotion(reduced === true),
        },
      },
      endDrag: (cancelled) => movement.endDrag(cancelled),
    }),
  );
  const menu = companionMenu({
    picture: join(assets, 'nerith.png'),
    state: () => ({ enabled, size }),
    openOwner,
    toggle,
    resize(choice: CompanionSize) {
      // Set before resized(), which asks extent() for the new size. From 220 to 280 the window
      // grows from 594 by 363 to 756 by 462, so it moves 81 left and 99 up to keep the feet in
      // place. Settling then calls save, so none is needed here.
      size = choice;
      movement.resized();
      menu.refresh();
    },
  });
  resources.defer(menu.remove);

  const stayOnScreen = () => movement.settle({ snap: false });
  screen.on('display-removed', stayOnScreen);
  screen.on('display-metrics-changed', stayOnScreen);
  // The screen object outlives the window: a listener left on it would ask a destroyed window for
  // its bounds and throw.
  resources.defer(() => {
    screen.off('display-removed', stayOnScreen);
    screen.off('display-metrics-changed', stayOnScreen);
  });
  owner.once('closed', () => {
    if (!window.isDestroyed()) window.destroy();
  });
  window.loadURL(pathToFileURL(join(assets, 'index.html')).href).catch((error: unknown) => {
    // Destroying the window while it loads can end the load with an error too, and that one needs
    // no report.
    if (window.isDestroyed()) return;
    console.error(`[companion] load failed: ${errorMessage(error)}`);
    window.destroy();
  });
}

/**
 * Read at once and made a data address, the one form that the sound store accepts. A missing file
 * throws, and createCompanion then fails as well.
 */
const shippedSound = (file: string): CompanionSound => ({
  ...DEFAULT_SOUND,
  source: {
    name: 'Brivora default (Soft double).wav',
    dataUrl: `data:audio/wav;base64,${readFileSync(file, 'base64')}`,
  },
});

const savedFile = (name: string) => join(app.getPath('userData'), name);
