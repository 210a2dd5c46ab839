/*
 * Writes logs into a temporary home and reads them back, with a new instance for each further
 * start of the shell, since only the constructor checks the size.
 */
import { readFile, stat, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { DesktopDiagnostics } from './desktop-diagnostics.ts';

test('the log is for its owner alone, without keys, and begins anew once it is too long', async () => {
  await using home = await tempHome({});
  const path = home.path('logs/desktop.log');
  const log = new DesktopDiagnostics(path, 100);
  log.write('nerith:stderr', 'apiKey=sk-abcdefghijklmnop\nsecond line');
  const text = await readFile(path, 'utf8');
  expect(text).toMatch(/^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] \[nerith:stderr\] apiKey=\[REDACTED\]\nsecond line\n$/);
  expect((await stat(path)).mode & 0o777).toBe(0o600);

  // Exactly 100 bytes are still within the limit, so the next start appends. That line takes the
  // file past it, and the start after that moves it aside.
  await writeFile(path, 'x'.repeat(100));
  new DesktopDiagnostics(path, 100).write('desktop', 'one more');
  expect(await readFile(path, 'utf8')).toMatch(/^x{100}\[.*one more\n$/);
  new DesktopDiagnostics(path, 100).write('desktop', 'anew');
  expect(await readFile(path, 'utf8')).toMatch(/^\[[^x]*anew\n$/);
  expect(await readFile(`${path}.previous`, 'utf8')).toContain('one more');
});

test('a log that cannot be written ends nothing', async () => {
  // Here 'file' is no directory, so both the constructor and the write fail inside.
  await using home = await tempHome({ file: 'x' });
  expect(() => new DesktopDiagnostics(home.path('file/desktop.log')).write('desktop', 'x')).not.toThrow();
});
