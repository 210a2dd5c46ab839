// A page without a browser: its address answers, its bridge script runs, and so do the scripts that are given to it. It has no document.
import { createContext, runInContext } from 'node:vm';
import { bridgeScript, codec } from './bridge-script.ts';
import type { PageMessage, ShellMessage } from './page-side.ts';
import type { Page, WebContents } from './windows.ts';

/** What a page's scripts find in any browser, as far as Node has the same. */
const webGlobals = Object.fromEntries(
  ['URL', 'URLSearchParams', 'Headers', 'Request', 'Response', 'FormData', 'Blob', 'TextEncoder', 'TextDecoder', 'AbortController']
    .concat('crypto', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'queueMicrotask', 'WebSocket')
    .map((name) => [name, (globalThis as Record<string, unknown>)[name]]),
);

export function openScriptPage(contents: WebContents): Page {
  let context = createContext({});
  let receive: ((text: string) => void) | undefined;
  return {
    async load(url) {
      const response = await contents.session.fetch(url);
      await response.arrayBuffer();
      const asked = (path: string | URL, init?: RequestInit) => contents.session.fetch(new URL(path, url).href, init);
      context = createContext({
        ...webGlobals,
        fetch: asked,
        location: new URL(url),
        console: Object.fromEntries(
          Object.entries({ debug: 'debug', log: 'info', info: 'info', warn: 'warning', error: 'error' }).map(([name, level]) => [
            name,
            (...said: unknown[]) => contents.emit('console-message', { level, message: said.join(' '), lineNumber: 0, sourceId: url }),
          ]),
        ),
      });
      runInContext('globalThis.window = globalThis.self = globalThis', context);
      contents.navigated(url, response.status);
      // Nothing that the shell says to it can come before the page's own turn is over.
      const post = (text: string) => queueMicrotask(() => void contents.hear(codec.unpack(text) as PageMessage));
      const { script, path } = bridgeScript(contents.preferences.preload);
      const run = runInContext(script, context) as (...args: unknown[]) => { receive: (text: string) => void; failure?: Error };
      const bridge = run(codec.bytesToText, codec.textToBytes, post, process.platform);
      receive = bridge.receive;
      if (bridge.failure) contents.emit('preload-error', {}, path, bridge.failure);
      contents.emit('dom-ready');
      contents.emit('did-finish-load');
    },
    send: (message: ShellMessage) => receive?.(codec.pack(message)),
    // As from a browser, nothing that a script gives is the page's own object.
    evaluate: async (script) => codec.unpack(codec.pack(await (runInContext(script, context) as unknown))),
    capture: () => Promise.reject(new Error('A page without a browser has no picture')),
    input: () => {},
    resize: () => {},
    close: () => void (receive = undefined),
  };
}
