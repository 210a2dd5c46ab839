import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { connect, createServer, type AddressInfo, type Socket } from 'node:net';
import { join } from 'node:path';
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect } from 'vitest';
import { browserTest, faultsOf, hasBrowser, openInterface, phone, pictured } from './owner-browser.ts';

// What a terminal shows is painted, so that the tests look at what the typed commands did.
describe.skipIf(!hasBrowser)('the terminals of Sessions', () => {
  let owner: Awaited<ReturnType<typeof openInterface>>;
  let workspace: { id: string; dir: string };
  const written = (name: string) => expect.poll(() => readFile(join(workspace.dir, name), 'utf8').catch(() => ''));

  beforeAll(async () => {
    // Enough is kept for a line that is away for long, as it is on a busy machine.
    owner = await openInterface({ env: { WEB_TERMINAL_REPLAY_BYTES: String(8 << 20) } });
    ({ workspace } = (await owner.system.post('/api/workspaces/chat/initialize')).body as { workspace: typeof workspace });
  }, 120_000);
  afterAll(() => owner[Symbol.asyncDispose]());

  /** A shell in a terminal of the page. */
  const openShell = async (page: Page) => {
    await page.goto(new URL('/chat', page.url()).href);
    await page.getByRole('button', { name: 'New Session in chat' }).click();
    await page.getByRole('combobox', { name: 'Agent' }).selectOption('Shell');
    await page.getByRole('button', { name: 'Start' }).click();
    await page.getByRole('textbox', { name: 'Terminal input' }).waitFor({ state: 'attached' });
  };
  const type = async (page: Page, command: string) => {
    await page.getByRole('textbox', { name: 'Terminal input' }).focus();
    await page.keyboard.type(`${command}\n`);
  };

  browserTest('a terminal outlives its page, and another window takes it over', async () => {
    const page = await owner.open('/chat');
    await openShell(page);
    await type(page, 'echo $$ > process');
    await written('process').toMatch(/^\d+\n$/);
    const shell = await readFile(join(workspace.dir, 'process'), 'utf8');
    await page.reload();
    await type(page, 'echo $$ > reloaded');
    await written('reloaded').toBe(shell);

    const other = await owner.open(new URL(page.url()).pathname, phone);
    await other.getByText('This terminal is open elsewhere.').waitFor();
    await pictured(other, 'terminal-elsewhere');
    expect(await faultsOf(other)).toEqual([]);
    await other.getByRole('button', { name: 'Take over' }).click();
    await type(other, 'echo $$ > taken');
    await written('taken').toBe(shell);
    await page.getByText('This terminal is open elsewhere.').waitFor();
    expect(await faultsOf(page)).toEqual([]);
    await page.getByRole('button', { name: 'Take over' }).click();
    await other.getByText('This terminal is open elsewhere.').waitFor();
  });

  browserTest('the network drops during 200,000 lines: none is missing, none comes twice', async () => {
    await using line = await breakableLine(owner.system.url);
    const page = await owner.open(line.url);
    const received: Buffer[] = [];
    page.on('websocket', (socket) =>
      socket.on('framereceived', ({ payload }) => (typeof payload === 'string' ? undefined : received.push(payload))),
    );
    await openShell(page);
    await type(page, 'for part in $(seq 0 199); do seq $((part * 1000 + 1)) $((part * 1000 + 1000)); sleep 0.02; done; touch counted');
    const isCounted = expect.poll(() => readFile(join(workspace.dir, 'counted')).catch(() => undefined)).toBeDefined();
    for (let drop = 0; drop < 5; drop += 1) {
      await page.waitForTimeout(700);
      line.drop();
    }
    await isCounted;
    await expect.poll(() => Buffer.concat(received).toString()).toContain('\n200000\r\n');
    const numbers = Buffer.concat(received)
      .toString()
      .match(/^\d+(?=\r$)/gm);
    expect(numbers?.map(Number)).toEqual(Array.from({ length: 200_000 }, (_, index) => index + 1));
  });

  browserTest('what a program asked while nobody was there is answered once', async () => {
    await using line = await breakableLine(owner.system.url);
    const page = await owner.open(line.url);
    await openShell(page);
    const ask = String.raw`touch ready; sleep 1; printf '\e[c'; touch asked; sleep 4; read -rst 1 -n 99 answers; printf %s "$answers" > answers`;
    await type(page, ask);
    await expect.poll(() => existsSync(join(workspace.dir, 'ready'))).toBe(true);
    line.cut();
    await expect.poll(() => existsSync(join(workspace.dir, 'asked'))).toBe(true);
    line.mend();
    await written('answers').toBe('\x1b[?1;2c');
  });
});

/** Stands between a page and the system, and breaks as networks do. */
async function breakableLine(system: string) {
  const port = Number(new URL(system).port);
  const ends = new Set<Socket>();
  let isCut = false;
  const line = createServer((page) => {
    if (isCut) {
      page.destroy();
      return;
    }
    const server = connect(port, '127.0.0.1');
    for (const [end, other] of [
      [page, server],
      [server, page],
    ] as const) {
      ends.add(end);
      end.on('error', () => undefined).on('close', () => (ends.delete(end), other.destroy()));
      end.pipe(other);
    }
  });
  line.listen(0, '127.0.0.1');
  await once(line, 'listening');
  const drop = () => {
    for (const end of ends) end.destroy();
  };
  return {
    url: `http://127.0.0.1:${(line.address() as AddressInfo).port}/chat`,
    drop,
    cut() {
      isCut = true;
      drop();
    },
    mend: () => (isCut = false),
    async [Symbol.asyncDispose]() {
      drop();
      line.close();
      await once(line, 'close');
    },
  };
}
