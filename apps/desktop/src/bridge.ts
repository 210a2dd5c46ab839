// Runs in the window before each page's own scripts, and gives the page what it may ask of the window.
import { contextBridge, ipcRenderer } from 'electron';
import type { RelayedBridge, RendererBridge, PtyServerEvent, TerminalMessage, UpdaterStatus } from './renderer-bridge.ts';
import { isServedPath } from './window-page.ts';

/**
 * Just the parts of the address that bridgeFor reads.
 */
declare const location: { protocol: string; host: string; hostname: string; pathname: string };

/** The toolkit puts its own words, and the kind of the error, before what the window says. */
const toolkitErrorPrefix = /^Error invoking remote method '[^']*': (?:\w+(?: \[\w+\])?: )?/;

/**
 * The toolkit's prefix is taken off once. "Error invoking remote method 'brivora:runtime:info':
 * Error: spawn ENOENT: no such file" becomes "spawn ENOENT: no such file": the later colon belongs
 * to the message and stays.
 */
const invoke = <T>(channel: string, ...input: unknown[]): Promise<T> =>
  (ipcRenderer.invoke(`brivora:${channel}`, ...input) as Promise<T>).catch((error: Error) => {
    throw new Error(error.message.replace(toolkitErrorPrefix, ''));
  });

/**
 * Gets no answer, so the caller does not learn whether the message was acted on.
 */
const send = (channel: string, message: object) => ipcRenderer.send(`brivora:${channel}`, message);

/**
 * The page's listener gets the value without the event. The wrapper is kept in a constant because
 * removeListener needs the very function that was added.
 */
function listen(channel: string, listener: (pushed: never) => void): () => void {
  const onPushed = (_event: unknown, pushed: unknown) => listener(pushed as never);
  ipcRenderer.on(`brivora:${channel}`, onPushed);
  return () => void ipcRenderer.removeListener(`brivora:${channel}`, onPushed);
}

function createListeners<T>() {
  const entries = new Set<{ listener: (event: T) => unknown }>();
  return {
    add(listener: (event: T) => unknown): () => void {
      // A fresh object for each call, since a Set would keep the same function just once. Added
      // twice, a listener is called twice, and each returned function ends its own registration.
      const entry = { listener };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    /** Resolves when all listeners have handled the event. */
    callAll: (event: T): Promise<unknown> => Promise.all(Array.from(entries, async ({ listener }) => listener(event))),
  };
}

const updaterListeners = createListeners<UpdaterStatus>();
const installStages = ['preparing', 'stopping-services', 'releasing-runtime', 'handing-off'] as const;

/** Undefined for a status that the page does not know. */
function readUpdaterStatus(pushed: unknown): UpdaterStatus | undefined {
  // Object() turns null and undefined into an empty object, so taking it apart can't throw and the
  // phase falls through to the default.
  const { phase, version, releaseUrl, percent, stage, message } = Object(pushed) as Record<string, unknown>;
  // Either an object with the field or false. Spreading false adds nothing, so a field of the
  // wrong type is left out: `{ phase: 'available', version: 2 }` becomes `{ phase: 'available' }`.
  const named = typeof version === 'string' && { version };
  const released = typeof releaseUrl === 'string' && { releaseUrl };
  switch (phase) {
    case 'available':
      return { phase, ...named, ...released };
    case 'downloading':
      return { phase, ...named, ...(typeof percent === 'number' && { percent }) };
    case 'downloaded':
      // Here both fields must be there and not empty; otherwise the whole status is dropped, not
      // just the field.
      return named && released && version !== '' && releaseUrl !== '' ? { phase, ...named, ...released } : undefined;
    case 'installing': {
      // Searching the list gives the stage its narrow type, and undefined for a stage that is not
      // in it.
      const installStage = installStages.find((name) => name === stage);
      return named && version !== '' && installStage ? { phase, ...named, stage: installStage } : undefined;
    }
    case 'error':
      return { phase, message: typeof message === 'string' ? message : 'Update check failed.' };
    default:
      return undefined;
  }
}

const updater: RendererBridge['updater'] = {
  getStatus: () => invoke('updater:get-status'),
  checkForUpdates: () => invoke('updater:check-for-updates'),
  onStatus: (listener) => updaterListeners.add(listener),
  installAndRestart: () => invoke('updater:install-and-restart'),
  openRelease: (version) => invoke('updater:open-release', version),
};

const relayedBridge: RelayedBridge = {
  updater,
  desktopConnection: {
    status: () => invoke('desktop-connection:status'),
    fleet: () => invoke('desktop-connection:fleet'),
    connect: (machine, project) => invoke('desktop-connection:connect', machine, project),
    returnIntegrated: () => invoke('desktop-connection:return-integrated'),
  },
  desktopMachine: {
    plan: (input) => invoke('desktop-machine:plan', input),
    apply: (planId) => invoke('desktop-machine:apply', planId),
    operation: () => invoke('desktop-machine:operation'),
  },
  windowChrome: {
    platform: process.platform,
    // Elsewhere than on Windows nothing is asked of the main process, and the promise resolves at
    // once.
    setTheme: (colours) => (process.platform === 'win32' ? invoke('window-chrome:theme', colours) : Promise.resolve()),
  },
};

/**
 * The connections that are open as far as the page knows, by the id that connect made. An entry
 * goes when either side closes, and later events for that id are ignored.
 */
const terminals = new Map<
  string,
  {
    messages: ReturnType<typeof createListeners<TerminalMessage>>;
    closings: ReturnType<typeof createListeners<{ code: number; reason: string }>>;
  }
>();

function onTerminalEvent(event: PtyServerEvent): void {
  const { connectionId } = event;
  const terminal = terminals.get(connectionId);
  if (terminal === undefined) return;
  if (event.event === 'close') {
    // Removed before the listeners run, so a listener that asks for this connection again finds it
    // gone.
    terminals.delete(connectionId);
    void terminal.closings.callAll({ code: event.code, reason: event.reason });
    return;
  }
  const { event: type, data } = event;
  // Acknowledged when the listeners are done, and also when one of them fails, because of
  // `finally`; otherwise the program would stay held back. With no listener yet, the data is
  // acknowledged at once and not kept for one that comes later.
  const handled = terminal.messages.callAll({ type, data } as TerminalMessage);
  // The program is held back until this acknowledgement arrives.
  if (type === 'data') void handled.finally(() => pty.control(connectionId, JSON.stringify({ type: 'drawn', bytes: data.length })));
}

const pty: RendererBridge['pty'] = {
  connect(request) {
    // Made here, so that connect can return the id at once and the page can add its listeners
    // without waiting for an answer.
    const connectionId = crypto.randomUUID();
    // Must come before the request is sent: onTerminalEvent drops events whose id is not in the
    // map.
    terminals.set(connectionId, { messages: createListeners(), closings: createListeners() });
    send('pty:connect', { ...request, connectionId });
    return connectionId;
  },
  send: (connectionId, data) => send('pty:client-message', { connectionId, type: 'data', data }),
  resize: (connectionId, cols, rows) => send('pty:client-message', { connectionId, type: 'resize', cols, rows }),
  control: (connectionId, data) => send('pty:client-message', { connectionId, type: 'control', data }),
  close(connectionId) {
    send('pty:client-close', { connectionId });
    // A close event that follows finds no entry, so onClose listeners are not called for a close
    // that the page asked for itself.
    terminals.delete(connectionId);
  },
  // For an unknown or closed connection the page still gets a function that it can call to stop
  // listening; it does nothing.
  onMessage: (connectionId, listener) => terminals.get(connectionId)?.messages.add(listener) ?? (() => undefined),
  onClose: (connectionId, listener) => terminals.get(connectionId)?.closings.add(listener) ?? (() => undefined),
};

const ownBridge: RendererBridge = {
  ...relayedBridge,
  runtime: { info: () => invoke('runtime:info') },
  keyboard: { getInputSourceId: () => invoke('keyboard:get-input-source-id') },
  dataHome: {
    getStatus: () => invoke('data-home:get-status'),
    chooseAndRestart: () => invoke('data-home:choose-and-restart'),
    useRecentAndRestart: (path) => invoke('data-home:use-recent-and-restart', path),
    setAskOnStartup: (wanted) => invoke('data-home:set-ask-on-startup', wanted),
    openCurrent: () => invoke('data-home:open-current'),
  },
  workspace: {
    listFiles: (file) => invoke('workspace:list-files', file),
    readFile: (file) => invoke('workspace:read-file', file),
  },
  companion: {
    getSound: () => invoke('companion:sound:get'),
    updateSound: (change) => invoke('companion:sound:update', change),
    resetSound: () => invoke('companion:sound:reset'),
    onSound: (listener) => listen('companion:sound:changed', listener),
    getVisible: () => invoke('companion:get-visible'),
    toggle: () => invoke('companion:toggle'),
    onVisibility: (listener) => listen('companion:visibility', listener),
  },
  pty,
};

function bridgeFor({ protocol, host, hostname, pathname }: typeof location): RendererBridge | RelayedBridge | undefined {
  // Comes first, so that such a path gets no bridge even on a host that would otherwise have one.
  if (isServedPath(pathname)) return undefined;
  if (protocol === 'app:' && host === 'brivora') return ownBridge;
  return protocol === 'http:' && hostname === '127.0.0.1' ? relayedBridge : undefined;
}

const bridge = bridgeFor(location);
if (bridge !== undefined) {
  // The one subscription for updates in the page. It checks each status before it hands it to the
  // listeners that onStatus has gathered.
  listen('updater:status', (pushed) => {
    const status = readUpdaterStatus(pushed);
    if (status !== undefined) void updaterListeners.callAll(status);
  });
  // bridgeFor returns the constant itself, so comparing identity is enough. Relayed pages have no
  // `pty` and need no terminal events.
  if (bridge === ownBridge) listen('pty:server-event', onTerminalEvent);
  contextBridge.exposeInMainWorld('brivora', bridge);
}
