// Preloaded with `--import`, it lets a process on Linux take itself for one on a Mac, or on what AS_PLATFORM names, and its children, too,
// when NODE_OPTIONS has it. Native packages are those of Linux: ESBUILD_BINARY_PATH has to name esbuild's, and no terminal opens.
import childProcess from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import { syncBuiltinESMExports } from 'node:module';

const { env } = process;
Object.defineProperty(process, 'platform', { value: env.AS_PLATFORM || 'darwin' });

// The name of the computer, which may change while the system runs.
if (env.AS_HOST_FILE) os.hostname = () => fs.readFileSync(env.AS_HOST_FILE, 'utf8').trim();

for (const owner of [fs, fs.promises]) {
  for (const call of ['readFileSync', 'readdirSync', 'readlinkSync', 'readFile', 'readdir', 'readlink']) {
    const real = owner[call];
    if (real) owner[call] = (path, ...rest) => real.call(owner, String(path).startsWith('/proc') ? '/nowhere' : path, ...rest);
  }
}

// What a Mac tells of its hardware. Without AS_COMPUTER it tells nothing, as there is no such program here.
const { execFileSync } = childProcess;
childProcess.execFileSync = (file, ...rest) =>
  file === '/usr/sbin/ioreg' && env.AS_COMPUTER ? `  "IOPlatformUUID" = "${env.AS_COMPUTER}"\n` : execFileSync(file, ...rest);

syncBuiltinESMExports();
