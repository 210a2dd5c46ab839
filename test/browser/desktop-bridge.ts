interface BrowserPage {
  location: { host: string };
  WebSocket: typeof WebSocket | undefined;
}
interface Connection {
  sessionId: string;
  controllerId: string;
  cols: number;
  rows: number;
  takeover: boolean;
  since?: number;
}
type Listener = (event: object) => void;

/**
 * Runs in a page: what the desktop window gives it for its terminals, with the system's own endpoint behind. The page itself has
 * no WebSocket then. What it asked for stands in `connected`.
 */
export function standInBridge(): void {
  const page = globalThis as unknown as BrowserPage;
  const Socket = page.WebSocket;
  if (Socket === undefined) return;
  const sockets = new Map<string, WebSocket>();
  const connected: Connection[] = [];
  const pty = {
    connect(request: Connection) {
      const { sessionId: session, controllerId: client, cols, rows, takeover, since } = request;
      const query = new URLSearchParams({
        session,
        client,
        kind: 'window',
        cols: `${cols}`,
        rows: `${rows}`,
        takeover: takeover ? '1' : '',
      });
      if (since !== undefined) query.set('since', `${since}`);
      const socket = new Socket(`ws://${page.location.host}/api/workspaces/pty?${query.toString()}`);
      socket.binaryType = 'arraybuffer';
      const id = `connection-${connected.push(request)}`;
      sockets.set(id, socket);
      return id;
    },
    send: (id: string, data: Uint8Array<ArrayBuffer>) => sockets.get(id)?.send(data),
    resize: (id: string, cols: number, rows: number) => sockets.get(id)?.send(JSON.stringify({ type: 'resize', cols, rows })),
    close: (id: string) => sockets.get(id)?.close(),
    onMessage: (id: string, listener: Listener) =>
      sockets
        .get(id)
        ?.addEventListener('message', ({ data }) =>
          listener(typeof data === 'string' ? { type: 'control', data } : { type: 'data', data: new Uint8Array(data as ArrayBuffer) }),
        ),
    onClose: (id: string, listener: Listener) =>
      sockets.get(id)?.addEventListener('close', ({ code, reason }) => listener({ code, reason })),
  };
  Object.assign(globalThis, { brivora: { pty }, connected, WebSocket: undefined });
}

/** Runs in a page: what the desktop window gives it beside the terminals. What the page asked for stands in `asked`. */
export function standInWindow(): void {
  const asked: unknown[] = [];
  const status = { currentHome: '/homes/one', recentHomes: ['/homes/one', '/homes/two'], askOnStartup: false, selectionLocked: false };
  const asks = (name: string, answer: unknown) => (given?: unknown) => {
    asked.push(given === undefined ? [name] : [name, given]);
    return Promise.resolve(answer);
  };
  const dataHome = {
    getStatus: () => Promise.resolve({ ...status }),
    setAskOnStartup: (ask: boolean) => Promise.resolve(Object.assign(status, { askOnStartup: ask })),
    useRecentAndRestart: asks('use', { outcome: 'restarting', status }),
    chooseAndRestart: () => Promise.resolve({ outcome: 'cancelled', status: Object.assign(status, { selectionLocked: true }) }),
    openCurrent: asks('open', 'No file manager is there.'),
  };
  const heard: Record<string, (value: unknown) => void> = {};
  const listen = (name: string) => (listener: (value: unknown) => void) => {
    heard[name] = listener;
    return () => delete heard[name];
  };
  const shipped = { enabled: true, volume: 0.5, source: { name: 'Shipped.wav', dataUrl: '' } };
  let sound: object = shipped;
  let isVisible = true;
  const companion = {
    getVisible: () => Promise.resolve(isVisible),
    toggle: () => {
      isVisible = !isVisible;
      heard['visible']?.(isVisible);
      return Promise.resolve(isVisible);
    },
    onVisibility: listen('visible'),
    getSound: () => Promise.resolve(sound),
    updateSound: (change: { source?: { dataUrl: string } }) => {
      if (change.source?.dataUrl.includes('mpeg')) return Promise.reject(new Error('Choose a sound.'));
      return Promise.resolve((sound = { ...sound, ...change }));
    },
    resetSound: () => Promise.resolve((sound = shipped)),
    onSound: listen('sound'),
  };
  /** A release that loads until the page asks for it a second time. */
  let release: object | null = null;
  const updater = {
    getStatus: () => Promise.resolve(release),
    onStatus: listen('release'),
    checkForUpdates() {
      release = { phase: 'downloading', version: '9.1.0', percent: 37.26 };
      heard['release']?.(release);
      return Promise.resolve({ supported: true });
    },
    openRelease: asks('release', { ok: true }),
    installAndRestart: asks('install', { ok: true }),
  };
  Object.assign(globalThis, {
    asked,
    heard,
    brivora: { runtime: {}, companion, dataHome, updater, windowChrome: { platform: 'win32', setTheme: asks('theme', undefined) } },
  });
}
