// A page in Chromium, with the manners of the window toolkit: its bridge script runs first, and the shell says where it may go.
import type { MouseInputEvent } from 'electron';
import { codec, pageBeginning } from './bridge-script.ts';
import { fromChromium, toChromium, type Chromium } from './chromium.ts';
import { scriptFailure, type Outcome, type PageMessage } from './page-side.ts';
import { protocol } from './sessions.ts';
import type { Page, WebContents } from './windows.ts';

/** What the page's beginning leaves for the shell, and the way back to it. The page's own scripts find no other trace. */
const way = '__shell';
/**
 * The keys cover both the kinds of console calls and the levels of log entries. Those not listed,
 * such as `table` or `verbose`, become `info` where they are looked up.
 */
const levels: Record<string, string> = { debug: 'debug', log: 'info', info: 'info', warning: 'warning', error: 'error', assert: 'error' };
const pressed: Record<string, string> = { mouseDown: 'mousePressed', mouseUp: 'mouseReleased', mouseMove: 'mouseMoved' };

/**
 * Only a frame within another has a `parentId`. `unreachableUrl` is there when the browser shows
 * its own error page, and the fragment comes apart from `url`, with its `#`.
 */
interface Frame {
  id: string;
  parentId?: string;
  urlFragment?: string;
  unreachableUrl?: string;
  url: string;
}
/**
 * Plain values come in `value`, those that JSON can't hold, such as `NaN`, in
 * `unserializableValue`, and objects by `objectId` as a handle into the page.
 */
interface Evaluated {
  result: { objectId?: string; value?: unknown; unserializableValue?: string };
  exceptionDetails?: object;
}
/**
 * A document's request that waits for a word from here. It can pause twice, before it is sent and
 * once its answer is in.
 */
interface Asked {
  requestId: string;
  frameId: string;
  redirectedRequestId?: string;
  /** Either stands in an answer, before the page takes it. */
  responseStatusCode?: number;
  responseErrorReason?: string;
  request: { url: string };
}

/**
 * The page is returned at once, while its window still opens. Its methods wait for `opened`, so a
 * failure to open reaches those who await `load`, `evaluate` or `capture`, and is dropped for the
 * rest.
 */
export function openChromiumPage(browser: Chromium, contents: WebContents, size: { width: number; height: number }): Page {
  const opened = open();
  opened.catch(() => undefined); // each use tells it
  /** The address that the shell itself has asked for. */
  let wanted: string | undefined;
  // Settled by the load event, or rejected by the next `load`. When the page itself goes
  // somewhere, it finds a settled promise here, and nothing happens.
  let loading: PromiseWithResolvers<void> | undefined;
  let isClosed = false;
  // The main frame's own script context. Each new document brings another, so an id kept from
  // before would reach a document that is gone.
  let context = 0;
  /** That of the document which is on its way. */
  let status = 200;

  // Listeners come before the domains are enabled, because `Runtime.enable` at once reports the
  // contexts that already exist, and `context` would miss the first.
  async function open() {
    const target = await browser.openWindow(size);
    const { call, events } = target;
    events.on('Runtime.bindingCalled', ({ payload, executionContextId }: { payload: string; executionContextId: number }) => {
      // The binding exists in frames too. What they post carries another context id and is
      // dropped.
      if (executionContextId === context) void contents.hear(codec.unpack(payload) as PageMessage);
    });
    events.on('Runtime.executionContextCreated', ({ context: { id, auxData } }) => {
      // Isolated worlds and inner frames report contexts as well. The main frame bears the same id
      // as its target.
      if (auxData.isDefault === true && auxData.frameId === target.id) context = id as number;
    });
    events.on('Page.frameNavigated', ({ frame }: { frame: Frame }) => {
      if (frame.parentId !== undefined) return;
      // An error page in place of the wanted one is no navigation for the shell.
      if (frame.unreachableUrl === undefined) contents.navigated(fromChromium(frame.url + (frame.urlFragment ?? '')), status);
    });
    events.on('Page.navigatedWithinDocument', ({ frameId, url }: { frameId: string; url: string }) => {
      // A changed hash or history entry keeps the document, so only the address follows and no
      // navigation is told.
      if (frameId === target.id) contents.mainFrame.url = fromChromium(url);
    });
    events.on('Page.domContentEventFired', () => contents.emit('dom-ready'));
    events.on('Page.loadEventFired', () => {
      contents.emit('did-finish-load');
      loading?.resolve();
    });
    events.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
      const message = (args as { value?: unknown; description?: string }[])
        .map(({ value, description }) => description ?? String(value))
        .join(' ');
      tell(levels[type as string] ?? 'info', message, stackTrace?.callFrames[0]);
    });
    events.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, ...place } }) =>
      tell('error', `${text} ${exception?.description ?? ''}`, place),
    );
    events.on('Log.entryAdded', ({ entry: { level, text, ...place } }) => tell(levels[level as string] ?? 'info', text as string, place));
    events.on('Inspector.targetCrashed', () => contents.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 }));
    events.on('Fetch.requestPaused', (asked: Asked) => {
      const { requestId, frameId, redirectedRequestId, responseStatusCode, responseErrorReason, request } = asked;
      const isMain = frameId === target.id;
      let may = true;
      if (responseStatusCode !== undefined || responseErrorReason !== undefined) {
        // The answer pauses before the frame navigates, so `status` is ready when `navigated` is
        // told. After a redirect the last answer counts, and a failed request leaves 0.
        if (isMain) status = responseStatusCode ?? 0;
      } else if (isMain) {
        const event = redirectedRequestId === undefined ? 'will-navigate' : 'will-redirect';
        // What the shell loads itself is let through without asking. That holds for one request:
        // `wanted` is cleared, so a redirect from there is asked about as `will-redirect`.
        // Documents of inner frames are never asked about here.
        may = request.url === wanted || contents.mayNavigate(fromChromium(request.url), event);
        wanted = undefined;
      }
      // Each paused request needs one of these two answers, or it would hang.
      const answer = may ? call('Fetch.continueRequest', { requestId }) : call('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      answer.catch(() => undefined); // the page has gone elsewhere
    });
    browser.browserEvents.on(
      'Target.targetCreated',
      ({ targetInfo }: { targetInfo: { targetId: string; openerId?: string; url: string } }) => {
        // New windows are told to the browser, not to this page's session. One opened by this page
        // is closed again, and the shell hears of the wish through `Page.windowOpen`.
        if (targetInfo.openerId === target.id) void browser.ask('Target.closeTarget', { targetId: targetInfo.targetId });
      },
    );
    events.on('Page.windowOpen', ({ url }: { url: string }) => contents.mayOpen(fromChromium(url)));

    // This runs in every frame before the page's scripts. All lose the raw binding, but only the
    // top one begins a bridge. The outer block keeps `post` and `begin` out of the page's globals,
    // and the property defined last can't be overwritten or listed.
    const source = `{
      const post = globalThis.${way};
      delete globalThis.${way};
      const begin = ${pageBeginning(contents.preferences.preload)};
      if (top === self) {
        const page = begin((bytes) => bytes.toBase64(), (text) => Uint8Array.fromBase64(text), post, location);
        Object.defineProperty(globalThis, '${way}', { value: page });
      }
    }`;
    // `opened` resolves only after all of these, so the first `load` already meets the script, the
    // binding and the request stops.
    await Promise.all([
      ...['Page', 'Runtime', 'Log'].map((domain) => call(`${domain}.enable`)),
      call('Runtime.addBinding', { name: way }),
      call('Page.addScriptToEvaluateOnNewDocument', { source }),
      call('Fetch.enable', { patterns: ['Request', 'Response'].map((requestStage) => ({ resourceType: 'Document', requestStage })) }),
      call('Emulation.setFocusEmulationEnabled', { enabled: true }),
      call('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false }),
      contents.isTransparent && call('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } }),
    ]);
    return target;
  }

  function tell(level: string, message: string, { url = '', lineNumber = 0 }: { url?: string; lineNumber?: number } = {}): void {
    contents.emit('console-message', { level, message, lineNumber: lineNumber + 1, sourceId: fromChromium(url) });
  }

  /** For what the shell doesn't wait for. */
  const later = (method: string, params: () => object) => {
    // `params` is called only when the command goes out, so `context` is the one of that moment
    // and not of the call.
    opened.then(({ call }) => (isClosed ? undefined : call(method, params()))).catch(() => undefined);
  };

  return {
    async load(url) {
      const { call } = await opened;
      loading?.reject(new Error('ERR_ABORTED'));
      const mine = Promise.withResolvers<void>();
      mine.promise.catch(() => undefined); // told below, once the browser has answered
      loading = mine;
      const target = new URL(toChromium(url));
      // Chromium would ask whichever session answers, and need no registration of the scheme.
      const isKnown = contents.session.schemes.has('app') && protocol.privileged.some(({ scheme }) => scheme === 'app');
      if (url.startsWith('app:') && !isKnown) throw new Error('ERR_UNKNOWN_URL_SCHEME');
      wanted = target.href.slice(0, target.href.length - target.hash.length);
      const { errorText, loaderId } = await call<{ errorText?: string; loaderId?: string }>('Page.navigate', { url: target.href });
      if (errorText !== undefined) throw new Error(errorText.replace('net::', ''));
      // Another place of the same document needs no loading.
      if (loaderId === undefined) contents.mainFrame.url = url;
      else await mine.promise;
    },
    send: (message) =>
      later('Runtime.callFunctionOn', () => ({
        executionContextId: context,
        functionDeclaration: `(text) => globalThis.${way}?.receive(text)`,
        arguments: [{ value: codec.pack(message) }],
      })),
    // Plain results return at once. Others take a second call, in which the page waits for a
    // promise and packs the value as text.
    async evaluate(script, userGesture) {
      const { call } = await opened;
      // The browser's own location would tell of http.
      const expression = script.includes('location') ? `{ const location = globalThis.${way}.location; ${script}\n}` : script;
      const { result, exceptionDetails } = await call<Evaluated>('Runtime.evaluate', { expression, userGesture });
      if (exceptionDetails) return scriptFailure;
      // With a plain value there is no need to ask a page that may be leaving.
      if (result.objectId === undefined && result.unserializableValue === undefined) return { value: result.value };
      const outcome = await call<Evaluated>('Runtime.callFunctionOn', {
        executionContextId: context,
        functionDeclaration: `(value) => globalThis.${way}.outcome(value)`,
        arguments: [result.objectId === undefined ? result : { objectId: result.objectId }],
        awaitPromise: true,
        returnByValue: true,
      });
      return codec.unpack(outcome.result.value as string) as Outcome;
    },
    async capture() {
      const { call } = await opened;
      const { data } = await call<{ data: string }>('Page.captureScreenshot', { format: 'png' });
      return Buffer.from(data, 'base64');
    },
    input({ type, x, y, button = 'left', clickCount = 0 }: MouseInputEvent) {
      // A move names no button, or the default `left` would go along with it.
      later('Input.dispatchMouseEvent', () => ({ type: pressed[type], x, y, clickCount, button: type === 'mouseMove' ? 'none' : button }));
    },
    resize: (width, height) => later('Emulation.setDeviceMetricsOverride', () => ({ width, height, deviceScaleFactor: 1, mobile: false })),
    forgetHistory: () => later('Page.resetNavigationHistory', () => ({})),
    crash: () => later('Page.crash', () => ({})),
    close() {
      // Set at once, so that commands still waiting for the window are dropped. A window that is
      // still opening is closed as soon as it is there.
      isClosed = true;
      opened.then((target) => target.close()).catch(() => undefined);
    },
  };
}
