// What the templates' bootstrap scripts share. Plain JavaScript: it runs under whatever Node the machine has.
import { execFile } from 'node:child_process';
import { cp, lstat, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';

const [, , , directory = ''] = process.argv;
const templateDir = process.env.VD_TEMPLATE_ROOT ?? '';
const filesDir = process.env.VD_TEMPLATE_FILES_DIR ?? '';

/** Git of the application if it lends its own, else the machine's. */
async function git(...args) {
  const lent = globalThis['__BRIVORA_BOOTSTRAP_GIT_EXEC__'];
  const { exitCode, stdout, stderr } = await (lent ? lent(args, directory) : machineGit(args));
  if (exitCode !== 0) throw new Error(`git ${args[0]} exited ${exitCode}: ${stderr}`);
  return stdout.trim();
}

/** The owner's hooks, line ends and forbidden places are for his own repositories. */
const settings = ['core.hooksPath=/dev/null', 'core.autocrlf=false', 'protocol.file.allow=user'].flatMap((setting) => ['-c', setting]);

const machineGit = (args) =>
  new Promise((done, fail) => {
    execFile('git', [...settings, ...args], { cwd: directory }, (error, stdout, stderr) => {
      if (error && error.code === 'ENOENT') fail(new Error('git is missing. Install git 2.30 or newer, then press Retry.'));
      else if (error && typeof error.code !== 'number') fail(error);
      else done({ exitCode: error ? error.code : 0, stdout, stderr });
    });
  });

/** Runs a script's one step. What fails is told in a sentence: the owner reads it. */
export async function bootstrap(step) {
  try {
    await step();
  } catch (error) {
    console.error(error.message);
    process.exitCode = 1;
  }
}

/** An empty repository, without the hooks that a machine may have for new ones. */
async function createRepository() {
  if (!directory) throw new Error('usage: bootstrap.mjs TAG DIRECTORY');
  await mkdir(directory, { recursive: true });
  await git('init', '--quiet', '--template=', '--initial-branch=main', '--object-format=sha1');
}

/** A workspace that begins with the template's own files. Its instructions are added by the runtime. */
export async function startFromFiles() {
  await createRepository();
  await cp(filesDir, directory, { recursive: true });
  await rm(join(directory, 'instruction.md'));
  // Under its real name, the repository that holds this template would obey it.
  await rename(join(directory, 'gitignore'), join(directory, '.gitignore'));
  await cp(join(templateDir, 'README.md'), join(directory, 'README.md'));
}

/** A release may hold a link where we write, which would lead to any file of the owner. */
async function removeLink(path) {
  const found = await lstat(path).catch(() => undefined);
  if (found?.isSymbolicLink()) await rm(path);
}

/** A workspace that continues the history of a release, so that later releases can be merged into it. */
export async function startFromSource() {
  const repository = process.env.BRIVORA_TEMPLATE_SOURCE_REPOSITORY ?? '';
  const version = process.env.BRIVORA_TEMPLATE_SOURCE_VERSION ?? '';
  const commit = process.env.BRIVORA_TEMPLATE_SOURCE_COMMIT ?? '';
  await createRepository();
  // Releases that ship with the template lie beside this script, wherever the application is installed.
  const place = repository.startsWith('bundled:') ? join(templateDir, repository.slice('bundled:'.length)) : repository;
  await git('fetch', '--quiet', '--no-tags', '--', place, commit);
  await git('reset', '--quiet', '--hard', commit);
  const receipt = { schemaVersion: 1, template: basename(resolve(templateDir)), repository, version, commit };
  for (const path of ['.nerith', '.nerith/harness-source.json']) await removeLink(join(directory, path));
  await mkdir(join(directory, '.nerith'), { recursive: true });
  await writeFile(join(directory, '.nerith/harness-source.json'), `${JSON.stringify(receipt, null, 2)}\n`);
}
