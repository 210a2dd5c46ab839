// What runs in a page beside its own scripts. Their text is sent there, so these functions use nothing of this module.

/** Values between page and shell as text. What the toolkit can't clone, such as a function, throws as there. */
export function valueCodec(bytesToText: (bytes: Uint8Array) => string, textToBytes: (text: string) => Uint8Array) {
  const mark = '\u0000kind';
  const plain = (value: unknown): unknown => {
    if (value === undefined) return { [mark]: 'undefined' };
    if (typeof value === 'function' || typeof value === 'symbol') throw new Error('An object could not be cloned.');
    if (typeof value === 'bigint') return { [mark]: 'bigint', text: `${value}` };
    if (typeof value === 'number' && !Number.isFinite(value)) return { [mark]: 'number', text: `${value}` };
    if (typeof value !== 'object' || value === null) return value;
    const name = Object.prototype.toString.call(value).slice(8, -1);
    if (ArrayBuffer.isView(value)) {
      return { [mark]: 'bytes', text: bytesToText(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) };
    }
    if (name === 'ArrayBuffer') return { [mark]: 'buffer', text: bytesToText(new Uint8Array(value as ArrayBuffer)) };
    if (name === 'Date') return { [mark]: 'date', text: `${(value as Date).getTime()}` };
    if (name === 'Error') return { [mark]: 'error', text: (value as Error).message };
    if (Array.isArray(value)) return value.map(plain);
    if (name !== 'Object') throw new Error(`The stand-in for the window toolkit carries no ${name}`);
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, plain(member)]));
  };
  const revive = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map(revive);
    const { [mark]: kind, text = '' } = value as Record<string, string>;
    if (kind === undefined) return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, revive(member)]));
    if (kind === 'bigint') return BigInt(text);
    if (kind === 'number') return Number(text);
    if (kind === 'bytes') return new Uint8Array(textToBytes(text));
    if (kind === 'buffer') return new Uint8Array(textToBytes(text)).buffer;
    if (kind === 'date') return new Date(Number(text));
    if (kind === 'error') return new Error(text);
    return undefined;
  };
  return { pack: (value: unknown) => JSON.stringify(plain(value)), unpack: (text: string) => revive(JSON.parse(text)) };
}

/** What a page says to the shell. */
export type PageMessage = { ask?: number; channel: string; args: unknown[] } | { bridgeFailure: string };
/** What it hears: an answer to an ask, or a message of the shell. */
export type ShellMessage = { ask: number; value?: unknown; failure?: string } | { channel: string; args: unknown[] };
/** What a script in the page came to. */
export type Outcome = { value: unknown } | { failure: string };
/** For one that fails at once; the toolkit tells the reason only of what fails later. */
export const scriptFailure: Outcome = {
  failure: 'Script failed to execute, this normally means an error was thrown. Check the renderer console for the error.',
};

interface PageLocation {
  href: string;
  reload?: () => void;
  assign?: (url: string) => void;
  replace?: (url: string) => void;
}
type Listener = (event: object, ...args: unknown[]) => void;

/**
 * Runs the bridge script `script` of a new page, and gives the ways in for the shell. Of a bridge the page gets copies only: plain
 * values, and functions whose arguments and results are copied on their way.
 */
export function beginPage(
  codec: ReturnType<typeof valueCodec>,
  post: (text: string) => void,
  real: PageLocation,
  script: (require: (name: string) => unknown, location: object) => void,
) {
  const listeners = new Map<string, Set<Listener>>();
  const asks = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  // An answer to the page before this one must not find an ask here.
  let asked = Math.floor(Math.random() * 2 ** 40);
  const copy = (value: unknown): unknown => {
    if (typeof value === 'function') return (...args: unknown[]) => copy(value(...args.map(copy)));
    if (value instanceof Promise) return value.then(copy);
    if (Array.isArray(value)) return value.map(copy);
    if (Object.prototype.toString.call(value) !== '[object Object]') return value;
    return Object.fromEntries(Object.entries(value as object).map(([key, member]) => [key, copy(member)]));
  };
  const freeze = (value: unknown): unknown => {
    if (ArrayBuffer.isView(value)) return value;
    if (typeof value === 'object' && value !== null) Object.values(value).forEach(freeze);
    return Object.freeze(value);
  };
  const say = (message: PageMessage) => post(codec.pack(message));
  const ipcRenderer = {
    send: (channel: string, ...args: unknown[]) => say({ channel, args }),
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        say({ ask: ++asked, channel, args });
        asks.set(asked, { resolve, reject });
      }),
    on(channel: string, listener: Listener) {
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener));
      return ipcRenderer;
    },
    off(channel: string, listener: Listener) {
      listeners.get(channel)?.delete(listener);
      return ipcRenderer;
    },
    removeListener: (channel: string, listener: Listener) => ipcRenderer.off(channel, listener),
  };
  const contextBridge = {
    exposeInMainWorld(name: string, api: unknown) {
      if (name in globalThis) throw new Error('Cannot bind an API on top of an existing property on the window object');
      Object.defineProperty(globalThis, name, { value: freeze(copy(api)), enumerable: true });
    },
  };

  // Chromium knows no schemes of ours: app://brivora is http://brivora.localhost there.
  const address = () => new URL(real.href.replace(/^http:\/\/([a-z]+)\.localhost\//, 'app://$1/'));
  const location = {
    assign: (url: string) => real.assign?.(url),
    replace: (url: string) => real.replace?.(url),
    reload: () => real.reload?.(),
    toString: () => address().href,
    get href() {
      return address().href;
    },
    set href(url: string) {
      real.href = url;
    },
    get origin() {
      return `${address().protocol}//${address().host}`;
    },
  };
  for (const part of ['protocol', 'host', 'hostname', 'port', 'pathname', 'search', 'hash'] as const) {
    Object.defineProperty(location, part, { get: () => address()[part], enumerable: true });
  }

  try {
    script((name) => {
      if (name === 'electron') return { contextBridge, ipcRenderer };
      throw new Error(`A bridge script can only import the toolkit, not ${name}`);
    }, location);
  } catch (error) {
    say({ bridgeFailure: error instanceof Error ? error.message : String(error) });
  }
  return {
    location,
    receive(text: string) {
      const message = codec.unpack(text) as ShellMessage;
      if ('channel' in message) {
        for (const listener of listeners.get(message.channel) ?? []) listener({ sender: ipcRenderer }, ...message.args);
        return;
      }
      const ask = asks.get(message.ask);
      asks.delete(message.ask);
      if (message.failure === undefined) ask?.resolve(message.value);
      else ask?.reject(new Error(message.failure));
    },
    /** What a script of the shell came to, as text. */
    async outcome(value: unknown): Promise<string> {
      try {
        return codec.pack({ value: await value } satisfies Outcome);
      } catch (error) {
        return codec.pack({ failure: error instanceof Error ? error.message : String(error) } satisfies Outcome);
      }
    },
  };
}
