// What the owner of a tested shell sees of his system through its window, and what is left of it afterwards.
import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { eventually } from '@corvask/testing/eventually.ts';
import { expect } from 'vitest';
import type { Desktop } from './start-desktop.ts';

/** Comes back once the window's page is there. */
export const waitForPage = (desktop: Desktop) => eventually(() => expect(desktop.output()).toContain('renderer bridge → ready'));

/** As the page asks for it. */
export async function requestFromPage(desktop: Desktop, method: string, path: string, json?: unknown) {
  const init = JSON.stringify({
    method,
    headers: { 'x-brivora-page': 'test', 'content-type': 'application/json' },
    body: json && JSON.stringify(json),
  });
  const script = `fetch('/api${path}', ${init}).then(async (answer) => [answer.status, await answer.json()])`;
  const [status, body] = (await desktop.evaluate(script)) as [number, Record<string, unknown>];
  expect(status, JSON.stringify(body)).toBeLessThan(300);
  // oxlint-disable-next-line typescript/no-explicit-any -- what is looked at is compared as a whole
  return body as any;
}

const ofProcess = (id: string, file: string) =>
  readFile(`/proc/${id}/${file}`, 'utf8').then(
    (text) => text.split('\0'),
    (): string[] => [], // it has ended meanwhile
  );

/** Processes that work on a home. */
export async function processesOf(home: string): Promise<string[]> {
  const lines = (await readdir('/proc')).map(async (id) => {
    const isOf = /^\d+$/.test(id) && (await ofProcess(id, 'environ')).includes(`BRIVORA_HOME=${home}`);
    return isOf ? [id, ...(await ofProcess(id, 'cmdline'))].join(' ') : '';
  });
  return (await Promise.all(lines)).filter(Boolean);
}

/** Processes, locks and sockets that a system has left behind. */
export async function leftoversOf(home: string): Promise<string[]> {
  const files = await readdir(home, { recursive: true });
  const isLeft = async (name: string) => name.endsWith('.lock') || (await lstat(join(home, name))).isSocket();
  const left = await Promise.all(files.map(async (name) => ((await isLeft(name)) ? name : '')));
  return [...(await processesOf(home)), ...left.filter(Boolean)];
}
