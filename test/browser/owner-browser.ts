// The interface as its owner meets it: real processes and a real browser. Without Chromium these tests are left out.
import { mkdir, readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join, resolve } from 'node:path';
import { buildInterface } from '@corvask/supervisor/interface-build.ts';
import { browserPath as executablePath, hasBrowser } from '@corvask/testing/machine-tools.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { AxeResults, RunOptions } from 'axe-core';
import { chromium, type BrowserContextOptions, type Page } from 'playwright-core';
import { test } from 'vitest';
import { startSystem } from '../servers.ts';

export { hasBrowser };

/** For tests that open the interface. Some open ten pages, and a busy machine takes half a minute for each. */
export const browserTest = (name: string, run: () => Promise<void>) => test.skipIf(!hasBrowser)(name, { timeout: 480_000 }, run);

const axe = createRequire(import.meta.url).resolve('axe-core');
export const phone = { viewport: { width: 390, height: 844 }, hasTouch: true } satisfies BrowserContextOptions;

/** A running system on a fresh home, or on the given one, with a browser that opens its pages. */
export async function openInterface({ home, env }: { home?: string; env?: Record<string, string> } = {}) {
  await buildInterface(resolve(import.meta.dirname, '../..'));
  const own = home === undefined ? await tempHome() : undefined;
  const system = await startSystem(home ?? own?.root ?? '', env);
  const opened = await openBrowser(system.url);
  return {
    system,
    ...opened,
    async [Symbol.asyncDispose]() {
      await opened.browser.close();
      await system[Symbol.asyncDispose]();
      await own?.[Symbol.asyncDispose]();
    },
  };
}

/** A browser for the pages at an address. */
export async function openBrowser(baseURL: string) {
  const browser = await chromium.launch({ executablePath, args: ['--no-sandbox', '--force-device-scale-factor=1'] });
  /** What the browser's console told of errors on any page. */
  const problems: string[] = [];
  return {
    browser,
    problems,
    async open(path: string, options: BrowserContextOptions = {}) {
      const page = await (await browser.newContext({ baseURL, ...options })).newPage();
      page.setDefaultTimeout(60_000);
      page.on('pageerror', ({ message }) => problems.push(message));
      page.on('console', (message) => {
        // An answer that is no success is told there as well; the page shows what it means.
        if (message.type() === 'error' && !message.text().startsWith('Failed to load resource')) problems.push(message.text());
      });
      await page.goto(path);
      return page;
    },
  };
}

/** What keeps a user from working with the page as it is now, and what of it is too wide for a phone. */
export async function faultsOf(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in globalThis))) {
    // As the browser's own script: the page allows no others.
    const session = await page.context().newCDPSession(page);
    await session.send('Runtime.evaluate', { expression: await readFile(axe, 'utf8') });
  }
  const { violations } = await page.evaluate(() =>
    (globalThis as unknown as { axe: { run: (options: RunOptions) => Promise<AxeResults> } }).axe.run({ resultTypes: ['violations'] }),
  );
  const size = page.viewportSize();
  await page.setViewportSize(phone.viewport);
  // Whatever reaches over the edge, unless a part of the page scrolls by itself.
  const wide = await page.evaluate<string[]>(`
    document.documentElement.scrollWidth <= innerWidth ? [] : [...document.querySelectorAll('main *')]
      .filter((element) => element.getBoundingClientRect().right > innerWidth && !element.closest('.scroll, pre'))
      .map((element) => element.outerHTML.slice(0, 100))`);
  if (size) await page.setViewportSize(size);
  return [
    ...violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html).join(' ')}`),
    ...wide.map((element) => `wider than a phone: ${element}`),
  ];
}

/** With SCREENSHOTS=directory the tests leave pictures there: light, dark and on a phone. */
export async function pictured(page: Page, name: string): Promise<void> {
  const directory = process.env['SCREENSHOTS'];
  if (directory === undefined) return;
  await mkdir(directory, { recursive: true });
  const size = page.viewportSize();
  for (const [look, colorScheme, viewport] of [
    ['light', 'light', size],
    ['dark', 'dark', size],
    ['phone', 'light', phone.viewport],
  ] as const) {
    await page.emulateMedia({ colorScheme });
    if (viewport) await page.setViewportSize(viewport);
    await page.screenshot({ path: join(directory, `${name}-${look}.png`), fullPage: true });
  }
  await page.emulateMedia({ colorScheme: null });
  if (size) await page.setViewportSize(size);
}
