// Weeks of the whole system in some twenty minutes: npm run try:weeks -- [weeks]. The clock of all its processes, and that of their files, is
// moved on from one due time to the next.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const [weeks = '6'] = process.argv.slice(2);
const directory = await mkdtemp(join(tmpdir(), 'brivora-weeks-'));
const clock = join(directory, 'clock');
await writeFile(clock, '');
const life = fileURLToPath(new URL('try-weeks/life.ts', import.meta.url));
const preload = `--import=${new URL('../test/moved-clock.mjs', import.meta.url).href}`;
const env = { ...process.env, MOVED_CLOCK: clock, NODE_OPTIONS: preload };
const child = spawn(process.execPath, [life, weeks], { env, stdio: 'inherit' });
[process.exitCode] = (await once(child, 'exit')) as [number];
await rm(directory, { recursive: true });
