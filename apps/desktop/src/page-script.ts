// Scripts that the shell runs in a window's page. Each is sent as its own text: it can use its parameters and what every page has,
// and nothing else of its module.
import type { BrowserWindow } from 'electron';
import type { RendererBridge } from './renderer-bridge.ts';

export type PageWindow = { webContents: Pick<BrowserWindow['webContents'], 'executeJavaScript'> };
export type PageTools = ReturnType<typeof pageTools>;

/** Resolves to the script's result, or rejects with its error. The page treats the call like a user's action. */
export function runInPage<Input, Result>(
  { webContents }: PageWindow,
  script: (tools: PageTools, input: Input) => Promise<Result>,
  ...[input]: undefined extends Input ? [] : [given: Input]
): Promise<Result> {
  return webContents.executeJavaScript(
    `(${script.toString()})((${pageTools.toString()})(), ${JSON.stringify(input)})`,
    true,
  ) as Promise<Result>;
}

export interface PageElement {
  tagName: string;
  textContent: string;
  disabled?: boolean;
  getAttribute(name: string): string | null;
  click(): void;
  dispatchEvent(event: Event): void;
}

interface Page {
  brivora?: Partial<RendererBridge>;
  document: { querySelector(selector: string): PageElement | null; querySelectorAll(selector: string): Iterable<PageElement> };
  history: { pushState(state: null, title: string, path: string): void };
  PopStateEvent: new (type: string) => Event;
  dispatchEvent(event: Event): void;
}

type Found<T> = Exclude<T, false | null | undefined>;

/* oxlint-disable unicorn/consistent-function-scoping -- the page gets this function alone */
/** What the scripts share. */
function pageTools() {
  const page = globalThis as unknown as Page;
  const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

  const send = (method: string, path: string, json?: unknown) =>
    fetch(path, {
      method,
      headers: { 'x-brivora-page': 'acceptance', ...(json !== undefined && { 'content-type': 'application/json' }) },
      ...(json !== undefined && { body: JSON.stringify(json) }),
    });

  /** Fails with status and text unless the answer is a success. */
  async function readAnswer<T>(response: Response): Promise<T> {
    const text = await response.text();
    if (!response.ok) throw new Error(`${response.status} ${text}`);
    return jsonOrText(text) as T;
  }

  /** What is no JSON stays text, and an empty text gives null. */
  function jsonOrText(text: string): unknown {
    try {
      return text === '' ? null : JSON.parse(text);
    } catch {
      return text;
    }
  }

  /** Calls `look` until it gives a value. An error in `look` ends the wait. */
  async function until<T>(look: () => T | Promise<T>, ms: number, problem: string | (() => string)): Promise<Found<T>> {
    for (const end = Date.now() + ms; ; await pause(100)) {
      const found = await look();
      if (found) return found as Found<T>;
      if (Date.now() >= end) throw new Error(typeof problem === 'string' ? problem : problem());
    }
  }

  /** Calls `look` until it gives a value. Errors in `look` are only reported if the time runs out. */
  async function waitFor<T>(label: string, look: () => T | Promise<T>, ms: number): Promise<Found<T>> {
    let failure = '';
    const patient = async () => {
      try {
        return await look();
      } catch (error) {
        failure = `: ${error instanceof Error ? error.message : String(error)}`;
        return undefined;
      }
    };
    return until(patient, ms, () => `Timed out waiting for ${label}${failure}`);
  }

  return {
    page,
    pause,
    send,
    readAnswer,
    jsonOrText,
    requestJson: async <T>(method: string, path: string, json?: unknown): Promise<T> => readAnswer<T>(await send(method, path, json)),
    until,
    waitFor,
    all: (selector: string) => [...page.document.querySelectorAll(selector)],
    byTestId: (id: string) => page.document.querySelector(`[data-testid="${id}"]`),
  };
}
