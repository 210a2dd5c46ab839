// Runs one command with the project's own Node and tools first on PATH, installing them when they are missing or not those of the
// lockfile. Without a command it only installs what the system needs. Plain JavaScript, and nothing newer than Node 12 reads: it must
// start under whatever Node the machine has.
import { spawn, spawnSync } from 'node:child_process';
import fs, {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import Module from 'node:module';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const parent = process.ppid;
const root = fileURLToPath(new URL('..', import.meta.url));
const modules = join(root, 'node_modules');
const windows = process.platform === 'win32';
const env = Object.assign({}, process.env);
const pathName = Object.keys(env).find((variable) => variable.toUpperCase() === 'PATH') || 'PATH';
const givenPath = env[pathName] || '';
const withTools = (directory) => Object.assign({}, env, { [pathName]: [join(directory, '.bin'), givenPath].join(delimiter) });
// A start takes less when its sources were compiled before.
env.NODE_COMPILE_CACHE = env.NODE_COMPILE_CACHE || join(root, '.cache', 'compiled');

const needed = 24;
const major = Number(process.version.slice(1).split('.')[0]);
/** Where the right Node comes with the packages, any can install them. */
const comesAlong = process.platform === 'linux' && ['x64', 'arm64'].includes(process.arch);
const hasNode = (directory) => major >= needed || existsSync(join(directory, '.bin', 'node'));

const [name, ...args] = process.argv.slice(2);
/** The system itself runs without the tools of its developers, which are the larger part. */
const omitsTools = name === undefined || /supervisor.src.start\.ts$/.test(args[0]);

const mark = join(modules, '.installed-lock');
const packagesOf = (file) => JSON.parse(readFileSync(file, 'utf8')).packages;
/** By npm's own record, whoever had it install. */
const isInstalled = (directory) => {
  try {
    const [wanted, there] = [join(root, 'package-lock.json'), join(directory, '.package-lock.json')].map(packagesOf);
    const isRight = (place) => {
      if (!place.startsWith('node_modules/') || (omitsTools && wanted[place].dev)) return true;
      // Optional packages are those of all systems.
      return there[place] === undefined ? wanted[place].optional === true : there[place].version === wanted[place].version;
    };
    return hasNode(directory) && Object.keys(wanted).every(isRight);
  } catch {
    return false;
  }
};

const fail = (message, status) => {
  process.stderr.write(`${message}\n`);
  process.exit(status || 1);
};

/** Both Node packages bring a `node`. Older npm make it that of the wrong one, or take it away when they leave that one out. */
function linkNode(directory) {
  const program = join('..', `node-linux-${process.arch}`, 'bin', 'node');
  const link = join(directory, '.bin', 'node');
  if (!comesAlong || !existsSync(join(directory, '.bin', program))) return;
  try {
    if (readlinkSync(link) === program) return;
    unlinkSync(link);
  } catch {
    // there is none
  }
  symlinkSync(program, link);
}

/** Beside what is there, and put in its place when it is whole: without a network, what worked goes on working. */
function install() {
  process.stderr.write('Installing the packages that Brivora needs. The first time, this takes about half a minute ...\n');
  const cache = join(root, '.cache');
  const place = join(cache, `install-${process.pid}`);
  mkdirSync(place, { recursive: true });
  // An installation that was interrupted has left hundreds of megabytes.
  for (const entry of readdirSync(cache)) {
    if (entry.startsWith('install-') && !isRunning(Number(entry.slice('install-'.length)))) remove(join(cache, entry));
  }
  const files = ['package.json', 'package-lock.json'];
  const packages = existsSync(join(root, 'packages')) ? readdirSync(join(root, 'packages')) : [];
  files.push(...packages.map((directory) => join('packages', directory, 'package.json')).filter((file) => existsSync(join(root, file))));
  for (const file of files) {
    mkdirSync(dirname(join(place, file)), { recursive: true });
    copyFileSync(join(root, file), join(place, file));
  }
  const made = join(place, 'node_modules');
  const omitted = omitsTools && !existsSync(join(modules, 'vitest')) ? ['--omit=dev'] : []; // who has them already goes on with them
  const quickly = ['--fetch-retries=1', '--fetch-retry-mintimeout=2000', '--fetch-timeout=60000'];
  let [status, messages] = [0, ''];
  const isOffline = () => /\b(ENOTFOUND|EAI_AGAIN|ENETUNREACH|ECONNREFUSED|ETIMEDOUT|ERR_SOCKET_TIMEOUT)\b/.test(messages);
  const npm = (...task) => {
    const ended = spawnSync('npm', [...task, ...omitted, ...quickly, '--no-audit', '--no-fund', '--loglevel=error'], {
      cwd: place,
      // Debian's npm has its parts where only the machine's own Node looks; the newer one warns of old code in them.
      env: Object.assign(withTools(made), { NODE_PATH: Module.globalPaths.join(delimiter), NODE_NO_WARNINGS: '1' }),
      stdio: ['ignore', 'ignore', 'pipe'],
      maxBuffer: Infinity,
      shell: windows,
    });
    if (ended.error) fail(`npm could not be started: ${ended.error.message}. Install it and try again.`);
    status = ended.status;
    messages = String(ended.stderr);
    linkNode(made);
    // npm goes on without an optional package that it could not fetch.
    return status === 0 && hasNode(made);
  };
  const add = () => npm('install', '--no-save');
  // Second names for the packages that are there, so that npm adds only what is missing. That of Node 12 would keep old versions.
  const record = '.package-lock.json';
  const canAdd = !windows && major >= 16 && existsSync(join(modules, record));
  const hasBegun = canAdd && spawnSync('cp', ['-al', `${modules}/.`, made]).status === 0;
  if (hasBegun) {
    unlinkSync(join(made, record)); // npm writes into it, and believes it only when it is newer than the packages
    copyFileSync(join(modules, record), join(made, record));
  }
  // npm leaves out optional packages that its Node is too old for; the second time it runs on the one that came with the first.
  if (!(hasBegun && add() && isInstalled(made)) && (isOffline() || !(npm('ci') && add()))) {
    remove(place);
    const before = existsSync(modules) ? ' Those of the version before are still there: go back to it, or' : ' Please';
    const why = isDiskSmall()
      ? `: ${freeMegabytes()} MB are free here, and they take 600.`
      : isOffline()
        ? '. Are you connected to the internet?'
        : status === 0
          ? ': their Node is missing.'
          : '; see the messages above.';
    if (!isOffline()) process.stderr.write(messages);
    fail(`The packages could not be installed${why}${before} try again.`, status);
  }
  const headers = join(made, `node-linux-${process.arch}`, 'include'); // 67 MB for those who write extensions of Node
  if (existsSync(headers)) renameSync(headers, join(place, 'include'));
  const links = windows ? Object.entries(packagesOf(join(root, 'package-lock.json'))).filter(([, { link }]) => link) : [];
  for (const [path, { resolved }] of links) {
    unlinkSync(join(place, path)); // there, it names the whole path of what it leads to
    symlinkSync(join(root, resolved), join(place, path), 'junction');
  }
  if (existsSync(modules)) renameSync(modules, join(place, 'before'));
  renameSync(made, modules);
  remove(place);
}

/** Older Node don't tell it. */
function freeMegabytes() {
  if (!fs.statfsSync) return Infinity;
  const { bavail, bsize } = fs.statfsSync(root);
  return Math.round((bavail * bsize) / 1e6);
}
const isDiskSmall = () => freeMegabytes() < 600;

function isRunning(pid) {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return error.code === 'EPERM';
  }
}

/** By a process of its own, since some 40,000 files take a while. */
function remove(place) {
  const script = `const fs = require('fs'); (fs.rmSync || fs.rmdirSync)(process.argv[1], { recursive: true, force: true })`;
  spawn(process.execPath, ['-e', script, place], { detached: true, stdio: 'ignore' }).unref();
}

if (!comesAlong && major < needed)
  fail(
    `This is Node ${process.version}, which is too old for Brivora. Install Node ${needed} or newer from https://nodejs.org, and try again.`,
  );
try {
  linkNode(modules);
  if (!isInstalled(modules)) install();
  if (!existsSync(mark)) writeFileSync(mark, ''); // for launchers, here and on other machines
} catch (error) {
  if (!['EACCES', 'EPERM', 'EROFS'].includes(error.code)) throw error;
  fail(`You may not write in ${root}, where the packages belong. Start Brivora from a copy of your own, or as the owner of this one.`);
}

const ownNode = join(modules, '.bin', 'node');
if (name === undefined) process.exit();

const isNode = name === 'node';
const nodePath = !windows && existsSync(ownNode) ? ownNode : process.execPath; // without /proc, a Node knows itself by this path alone
const command = isNode ? nodePath : name;
// On Windows only a shell finds the tools, and it takes a path apart at its blanks.
const child = spawn(command, args, { cwd: process.cwd(), env: withTools(modules), stdio: 'inherit', shell: windows && !isNode });
// The terminal sends Ctrl-C to the whole group; a signal sent to this process alone is passed on.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    if (signal !== 'SIGINT') child.kill(signal);
  });
}
// npm's shell ends on a signal without passing it on; what npm started must not run on unseen.
if (env.npm_lifecycle_event !== undefined) {
  setInterval(() => {
    if (process.ppid !== parent) child.kill('SIGTERM');
  }, 500).unref();
}
child.on('error', (error) => fail(`${command} could not be started: ${error.message}`, 127));
child.on('exit', (code, signal) => process.exit(code === null ? (signal ? 1 : 0) : code));
