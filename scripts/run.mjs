// Runs one command with the project's own Node and tools first on PATH, installing them when they are missing or
// older than the lockfile. Plain JavaScript: it must start under whatever Node the machine has.
import { spawn, spawnSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { createHash } from 'node:crypto';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const parent = process.ppid;
const root = fileURLToPath(new URL('..', import.meta.url));
const bin = join(root, 'node_modules', '.bin');
const stampFile = join(root, 'node_modules', '.installed-lock');
const env = { ...process.env };
const pathName = Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';
env[pathName] = [bin, env[pathName] ?? ''].join(delimiter);
const windows = process.platform === 'win32';
// A start takes less when its sources were compiled before.
env.NODE_COMPILE_CACHE ??= join(root, '.cache', 'compiled');

const wanted = createHash('sha256')
  .update(readFileSync(join(root, 'package-lock.json')))
  .digest('hex');
const installed = () => {
  try {
    return readFileSync(stampFile, 'utf8') === wanted;
  } catch {
    return false;
  }
};

function install() {
  process.stderr.write('Installing the packages named in package-lock.json ...\n');
  // npm leaves out optional packages that its Node is too old for; the second time it runs on the one that came with the first.
  for (const task of [['ci'], ['install', '--no-save']]) {
    const { status } = spawnSync('npm', [...task, '--no-audit', '--no-fund', '--loglevel=error'], {
      cwd: root,
      env,
      stdio: ['ignore', 2, 2],
      shell: windows,
    });
    if (status === 0) continue;
    process.stderr.write('The packages could not be installed; see the messages above.\n');
    process.exit(status ?? 1);
  }
  writeFileSync(stampFile, wanted);
}

if (!installed()) install();

const [command, ...args] = process.argv.slice(2);
const child = spawn(command, args, { cwd: process.cwd(), env, stdio: 'inherit', shell: windows });
// The terminal sends Ctrl-C to the whole group; a signal sent to this process alone is passed on.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    if (signal !== 'SIGINT') child.kill(signal);
  });
}
// npm's shell ends on a signal without passing it on; what npm started must not run on where nobody finds it.
if (env.npm_lifecycle_event !== undefined) {
  setInterval(() => {
    if (process.ppid !== parent) child.kill('SIGTERM');
  }, 500).unref();
}
child.on('error', (error) => {
  process.stderr.write(`${command} could not be started: ${error.message}\n`);
  process.exit(127);
});
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
