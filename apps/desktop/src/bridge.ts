// Runs in the window before each page's own scripts, and gives the page what it may ask of the window.
import { contextBridge, ipcRenderer } from 'electron';
import type { RelayedBridge, RendererBridge, TerminalEvent, TerminalMessage, UpdaterStatus } from './renderer-bridge.ts';

declare const location: { protocol: string; host: string; hostname: string; pathname: string };

/** The toolkit puts its own words, and the kind of the error, before what the window says. */
const toolkitWords = /^Error invoking remote method '[^']*': (?:\w+(?: \[\w+\])?: )?/;

const ask = <T>(channel: string, ...given: unknown[]): Promise<T> =>
  (ipcRenderer.invoke(`brivora:${channel}`, ...given) as Promise<T>).catch((error: Error) => {
    throw new Error(error.message.replace(toolkitWords, ''));
  });

const tell = (channel: string, message: object) => ipcRenderer.send(`brivora:${channel}`, message);

function listen(channel: string, listener: (pushed: never) => void): () => void {
  const hear = (_event: unknown, pushed: unknown) => listener(pushed as never);
  ipcRenderer.on(`brivora:${channel}`, hear);
  return () => void ipcRenderer.removeListener(`brivora:${channel}`, hear);
}

function createListeners<T>() {
  const entries = new Set<{ hear: (event: T) => unknown }>();
  return {
    add(hear: (event: T) => unknown): () => void {
      const entry = { hear };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    /** Comes back when all of them are done with it. */
    tell: (event: T): Promise<unknown> => Promise.all(Array.from(entries, async ({ hear }) => hear(event))),
  };
}

const updaterListeners = createListeners<UpdaterStatus>();
const installStages = ['preparing', 'stopping-services', 'releasing-runtime', 'handing-off'] as const;

/** Undefined for what a page could not show. */
function knownStatus(pushed: unknown): UpdaterStatus | undefined {
  const { phase, version, releaseUrl, percent, stage, message } = Object(pushed) as Record<string, unknown>;
  const named = typeof version === 'string' && { version };
  const released = typeof releaseUrl === 'string' && { releaseUrl };
  switch (phase) {
    case 'available':
      return { phase, ...named, ...released };
    case 'downloading':
      return { phase, ...named, ...(typeof percent === 'number' && { percent }) };
    case 'downloaded':
      return named && released && version !== '' && releaseUrl !== '' ? { phase, ...named, ...released } : undefined;
    case 'installing': {
      const known = installStages.find((name) => name === stage);
      return named && version !== '' && known ? { phase, ...named, stage: known } : undefined;
    }
    case 'error':
      return { phase, message: typeof message === 'string' ? message : 'Update check failed.' };
    default:
      return undefined;
  }
}

const updater: RendererBridge['updater'] = {
  getStatus: () => ask('updater:get-status'),
  checkForUpdates: () => ask('updater:check-for-updates'),
  onStatus: (listener) => updaterListeners.add(listener),
  installAndRestart: () => ask('updater:install-and-restart'),
  openRelease: (version) => ask('updater:open-release', version),
};

const relayed: RelayedBridge = {
  updater,
  desktopConnection: {
    status: () => ask('desktop-connection:status'),
    fleet: () => ask('desktop-connection:fleet'),
    connect: (machine, project) => ask('desktop-connection:connect', machine, project),
    returnIntegrated: () => ask('desktop-connection:return-integrated'),
  },
  desktopMachine: {
    plan: (input) => ask('desktop-machine:plan', input),
    apply: (planId) => ask('desktop-machine:apply', planId),
    operation: () => ask('desktop-machine:operation'),
  },
  windowChrome: {
    platform: process.platform,
    setTheme: (colours) => (process.platform === 'win32' ? ask('window-chrome:theme', colours) : Promise.resolve()),
  },
};

const terminals = new Map<
  string,
  {
    messages: ReturnType<typeof createListeners<TerminalMessage>>;
    closings: ReturnType<typeof createListeners<{ code: number; reason: string }>>;
  }
>();

function hearTerminal(event: TerminalEvent): void {
  const { connectionId } = event;
  const terminal = terminals.get(connectionId);
  if (terminal === undefined) return;
  if (event.event === 'close') {
    terminals.delete(connectionId);
    void terminal.closings.tell({ code: event.code, reason: event.reason });
    return;
  }
  const { event: type, data } = event;
  const heard = terminal.messages.tell({ type, data } as TerminalMessage);
  // Without this word the program waits, however fast the page is.
  if (type === 'data') void heard.finally(() => pty.control(connectionId, JSON.stringify({ type: 'drawn', bytes: data.length })));
}

const pty: RendererBridge['pty'] = {
  connect(request) {
    const connectionId = crypto.randomUUID();
    terminals.set(connectionId, { messages: createListeners(), closings: createListeners() });
    tell('pty:connect', { ...request, connectionId });
    return connectionId;
  },
  send: (connectionId, data) => tell('pty:client-message', { connectionId, type: 'data', data }),
  resize: (connectionId, cols, rows) => tell('pty:client-message', { connectionId, type: 'resize', cols, rows }),
  control: (connectionId, data) => tell('pty:client-message', { connectionId, type: 'control', data }),
  close(connectionId) {
    tell('pty:client-close', { connectionId });
    terminals.delete(connectionId);
  },
  onMessage: (connectionId, listener) => terminals.get(connectionId)?.messages.add(listener) ?? (() => undefined),
  onClose: (connectionId, listener) => terminals.get(connectionId)?.closings.add(listener) ?? (() => undefined),
};

const whole: RendererBridge = {
  ...relayed,
  runtime: { info: () => ask('runtime:info') },
  keyboard: { getInputSourceId: () => ask('keyboard:get-input-source-id') },
  dataHome: {
    getStatus: () => ask('data-home:get-status'),
    chooseAndRestart: () => ask('data-home:choose-and-restart'),
    useRecentAndRestart: (path) => ask('data-home:use-recent-and-restart', path),
    setAskOnStartup: (wanted) => ask('data-home:set-ask-on-startup', wanted),
    openCurrent: () => ask('data-home:open-current'),
  },
  workspace: {
    listFiles: (file) => ask('workspace:list-files', file),
    readFile: (file) => ask('workspace:read-file', file),
  },
  companion: {
    getSound: () => ask('companion:sound:get'),
    updateSound: (change) => ask('companion:sound:update', change),
    resetSound: () => ask('companion:sound:reset'),
    onSound: (listener) => listen('companion:sound:changed', listener),
    getVisible: () => ask('companion:get-visible'),
    toggle: () => ask('companion:toggle'),
    onVisibility: (listener) => listen('companion:visibility', listener),
  },
  pty,
};

/** Files that a system serves lie among its pages, and may be anybody's. Servers decode a path before they look at it. */
function isServedFile(path: string): boolean {
  try {
    return /^\/+(?:api|relay)(?:\/|$)/.test(decodeURIComponent(path));
  } catch {
    return true;
  }
}

function bridgeFor({ protocol, host, hostname, pathname }: typeof location): RendererBridge | RelayedBridge | undefined {
  if (isServedFile(pathname)) return undefined;
  if (protocol === 'app:' && host === 'brivora') return whole;
  return protocol === 'http:' && hostname === '127.0.0.1' ? relayed : undefined;
}

const bridge = bridgeFor(location);
if (bridge !== undefined) {
  listen('updater:status', (pushed) => {
    const status = knownStatus(pushed);
    if (status !== undefined) void updaterListeners.tell(status);
  });
  if (bridge === whole) listen('pty:server-event', hearTerminal);
  contextBridge.exposeInMainWorld('brivora', bridge);
}
