// Random clients with the published agents and a stand-in for their model: npm run try:sessions -- [minutes] [seed]
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chown, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { serverPrograms } from '@corvask/supervisor/program-build.ts';
import { checkIsolation, isolated, ordinaryUser } from './try-agents/isolation.ts';
import { installProgram, openCache } from './try-agents/programs.ts';

const root = fileURLToPath(new URL('..', import.meta.url));
// Comes before the installations, which would be wasted if the check stopped the script.
checkIsolation();
const cache = await openCache();
const bins: string[] = [];
for (const id of ['claude', 'opencode', 'codex', 'pi']) bins.push((await installProgram(cache, id)).bin);
await serverPrograms(root); // the clients may not write here
/**
 * A new home for each run, so that nothing of an earlier run is found in it.
 */
const home = await mkdtemp(join(cache, 'home-'));
await mkdir(join(home, 'tmp'));
// `mkdtemp` makes a directory that only its owner may enter, so it has to belong to the user as
// whom the clients run.
if (ordinaryUser !== undefined) for (const path of [home, join(home, 'tmp')]) await chown(path, ordinaryUser, ordinaryUser);
/**
 * Only these variables are passed on; of the caller's environment just `PATH` is kept, behind the
 * installed agents, so that these are found first.
 */
const env = {
  HOME: home,
  TMPDIR: join(home, 'tmp'),
  PATH: [...bins, dirname(process.execPath), process.env['PATH'] ?? ''].join(delimiter),
  LANG: 'C.UTF-8',
};
const clients = join(root, 'scripts/try-agents/random-clients.ts');
const [command = '', ...args] = isolated([process.execPath, clients, ...process.argv.slice(2)]);
const child = spawn(command, args, { cwd: root, env, stdio: 'inherit' });
[process.exitCode] = (await once(child, 'exit')) as [number];
// After a failure the home is kept, for a look at what the clients left.
if (process.exitCode === 0) await rm(home, { recursive: true, force: true });
else console.log(`Everything is in ${home}`);
