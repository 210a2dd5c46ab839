/*
 * Runs the start program as a child process with temporary homes and compares its exit, its output
 * and its log with what an owner should get. One start has to fail at its port; the other is
 * followed from its first answer on the port to its end by SIGINT.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import { freePorts } from '@corvask/testing/free-ports.ts';
import { startProgram } from '@corvask/testing/program.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';

test('whoever starts a checkout that still holds its own data is told, and a port that cannot be ends the start', async () => {
  await using root = await tempHome({ 'checkout/data/config/trading.json': {} });
  // 65536 is one above the highest TCP port, so the start fails late enough for the notice about
  // the old data to be printed first.
  await using system = await startProgram(join(import.meta.dirname, 'start.ts'), {
    cwd: root.path('checkout'),
    env: { HOME: root.root, BRIVORA_WEB_PORT: '65536' },
    readyLine: 'Brivora is running',
  });
  // An exit code and no signal: the program shut itself down with 1.
  expect(await system.ended).toEqual([1, null]);
  expect(system.output()).toContain(`mv "${root.path('checkout/data')}" "${root.path('.brivora/data')}"`);
  expect(system.output()).toContain('Invalid port');
});

test('the terminal shows sentences for the owner, and the log has what the supervisor notes', async () => {
  await using home = await tempHome();
  const [port] = await freePorts(1);
  // Not awaited yet, since the answers given before the ready line are part of the test.
  const starting = startProgram(join(import.meta.dirname, 'start.ts'), {
    env: { HOME: home.root, BRIVORA_HOME: home.root, BRIVORA_WEB_PORT: String(port) },
    readyLine: 'Brivora is running',
  });
  // From the first answer on there is always one: from the supervisor, and then from the runtime alone.
  const ask = async () => (await callLoopback(`http://127.0.0.1:${port}/`)).status;
  await eventually(ask);
  const answers = new Set<number>();
  while (!answers.has(200)) answers.add(await ask());
  // A set keeps the order of first arrival, so this also proves that 503 came before 200 and that
  // no other status was seen.
  expect([...answers]).toEqual([503, 200]);
  await using system = await starting;
  expect(await Promise.all(Array.from({ length: 20 }, ask))).toEqual(Array(20).fill(200));
  system.child.kill('SIGINT');
  expect(await system.ended).toEqual([0, null]);
  expect(system.output()).toContain('Brivora is stopping');
  expect(system.output()).not.toContain('[guardian]');
  expect(await readFile(home.path('logs/server.log'), 'utf8')).toContain('[guardian] shutting down');
});
