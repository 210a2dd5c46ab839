// A page without a browser: its address answers, its bridge script runs, and so do the shell's scripts. It has no document.
import { createContext, runInContext } from 'node:vm';
import { codec, pageBeginning } from './bridge-script.ts';
import { scriptFailure, type beginPage, type Outcome, type PageMessage } from './page-side.ts';
import type { Page, WebContents } from './windows.ts';

/** What scripts find in any browser, as far as Node has the same. */
const webGlobals = Object.fromEntries(
  ['URL', 'URLSearchParams', 'Headers', 'Request', 'Response', 'FormData', 'Blob', 'TextEncoder', 'TextDecoder', 'AbortController']
    .concat('crypto', 'performance', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'queueMicrotask', 'WebSocket')
    .map((name) => [name, (globalThis as Record<string, unknown>)[name]]),
);
/**
 * Maps the console methods of the page to the levels that the shell hears:
 * `console.warn('careful')` arrives as level 'warning', `console.log` as 'info'. The page's
 * console is built from these keys alone, so a method that is not listed here does not exist
 * there.
 */
const levels = { debug: 'debug', log: 'info', info: 'info', warn: 'warning', error: 'error' };

/**
 * `context` and `page` are shared by the methods below and replaced by each `load`. Before the
 * first one a script runs in an empty context and a message goes nowhere.
 */
export function openScriptPage(contents: WebContents): Page {
  let context = createContext({});
  let page: ReturnType<typeof beginPage> | undefined;
  return {
    async load(url) {
      const response = await contents.session.fetch(url);
      // The body is read to its end and dropped, since nothing here parses a document; only the
      // status is used further on. A fetch that fails rejects before the context is replaced, so
      // the former page stays.
      await response.arrayBuffer();
      const said =
        (level: string) =>
        (...words: unknown[]) =>
          contents.emit('console-message', { level, message: words.join(' '), lineNumber: 0, sourceId: url });
      context = createContext({
        ...webGlobals,
        fetch: (path: string | URL, init?: RequestInit) => contents.session.fetch(new URL(path, url).href, init),
        console: Object.fromEntries(Object.entries(levels).map(([name, level]) => [name, said(level)])),
      });
      runInContext('globalThis.window = globalThis.self = globalThis', context);
      contents.navigated(url, response.status);
      // Nothing that the shell says to it can come before the page's own turn is over.
      const post = (text: string) => queueMicrotask(() => void contents.hear(codec.unpack(text) as PageMessage));
      // Only packed text crosses between page and shell: `post` unpacks what the page says, and
      // `send` packs what it is told.
      const begin = runInContext(pageBeginning(contents.preferences.preload), context) as (...given: unknown[]) => typeof page;
      page = begin(codec.bytesToText, codec.textToBytes, post, { href: url });
      context['location'] = page?.location;
      contents.emit('dom-ready');
      contents.emit('did-finish-load');
    },
    send: (message) => page?.receive(codec.pack(message)),
    async evaluate(script) {
      let value: unknown;
      try {
        value = runInContext(script, context);
      } catch {
        // Reached when the script does not parse or throws at once. A promise that it returns is
        // handed on to `outcome` as it is, so a later rejection does not pass here.
        return scriptFailure;
      }
      return codec.unpack((await page?.outcome(value)) ?? '{}') as Outcome;
    },
    capture: () => Promise.reject(new Error('A page without a browser has no picture')),
    input: () => {},
    resize: () => {},
    forgetHistory: () => {},
    crash: () => {},
    close: () => void (page = undefined),
  };
}
