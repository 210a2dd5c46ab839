// Runs agent CLIs as the system runs them: pinned versions in a folder of their own, each with a home directory of its own, no
// account, no network but loopback, and a stand-in for the model. In the end each gets the logins and the settings of an owner, and
// it is seen what it sends to whom. Prints what each did; the exit status is 1 when one failed.
// Words choose agents, and with "@" other versions than the newest that was tried: npm run try:agents -- claude pi@1.10.0
// The table in the end has a row for each of them.
import { execFile } from 'node:child_process';
import { chown, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { serverPrograms } from '@corvask/supervisor/program-build.ts';
import { checkIsolation, isolated, ordinaryUser } from './try-agents/isolation.ts';
import { installProgram, openCache, programIds } from './try-agents/programs.ts';
import type { CheckResult } from './try-agents/trial.ts';

const run = promisify(execFile);
const root = fileURLToPath(new URL('..', import.meta.url));
const trial = join(root, 'scripts/try-agents/trial.ts');

checkIsolation();
const cache = await openCache();
await serverPrograms(root); // the agents' user may not write here
const requestedPrograms = process.argv.slice(2);
const rows = [['program', 'version', 'ready', 'key', 'run', 'again', 'chat', 'terminal', 'model / effort', 'old']];
for (const word of requestedPrograms.length > 0 ? requestedPrograms : programIds) {
  const [id = '', chosen] = word.split('@');
  const { version, bin } = await installProgram(cache, id, chosen);
  const newest = await installProgram(cache, id);
  const results = await tryAgent(id, bin, { newest: newest.bin });
  if (process.getuid?.() === 0) results.push(await tryAsRoot(id, bin));
  console.log(`\n${id} ${version}`);
  for (const { name, ok, note } of results) console.log(`  ${ok ? 'ok    ' : 'FAILED'} ${name.padEnd(8)} ${note ?? ''}`.trimEnd());
  if (results.some(({ ok }) => !ok)) process.exitCode = 1;
  rows.push([id, version, ...rowOf(results)]);
}
const widths = rows[0]!.map((_, column) => Math.max(...rows.map((row) => row[column]!.length)));
console.log(`\n${rows.map((row) => `| ${row.map((cell, column) => cell.padEnd(widths[column]!)).join(' | ')} |`).join('\n')}`);

/** "?" is an effort that doesn't show in what the model gets. */
function rowOf(results: readonly CheckResult[]): string[] {
  const mark = (...names: string[]): string => {
    const checks = results.filter(({ name }) => names.includes(name));
    return checks.length < names.length ? '–' : checks.every(({ ok }) => ok) ? '✓' : '✗';
  };
  const effort = results.find(({ name }) => name === 'effort');
  const effortMark = effort?.ok && effort.note !== undefined ? '?' : mark('effort');
  const columns = [['ready'], ['login'], ['turn'], ['resume', 'crash'], ['web'], ['terminal']];
  return [...columns.map((names) => mark(...names)), `${mark('model')} / ${effortMark}`, mark('old')];
}

async function tryAgent(id: string, bin: string, { uid = ordinaryUser, only = [] as string[], newest = '' } = {}): Promise<CheckResult[]> {
  const home = await mkdtemp(join(cache, 'home-'));
  try {
    await mkdir(join(home, 'tmp'));
    if (uid !== undefined && uid !== process.getuid?.()) for (const path of [home, join(home, 'tmp')]) await chown(path, uid, uid);
    const path = [bin, dirname(process.execPath), process.env['PATH'] ?? ''].join(delimiter);
    const env = {
      HOME: home,
      TMPDIR: join(home, 'tmp'),
      PATH: path,
      LANG: 'C.UTF-8',
      BRIVORA_TRY_PROGRAMS: bin,
      BRIVORA_TRY_NEWEST: newest,
    };
    const [command = '', ...args] = isolated([process.execPath, trial, id, ...only], uid);
    const { stdout } = await run(command, args, { cwd: root, env });
    return JSON.parse(stdout) as CheckResult[];
  } catch (error) {
    return [{ name: 'trial', ok: false, note: error instanceof Error ? error.message : String(error) }];
  } finally {
    await rm(home, { recursive: true, force: true });
  }
}

/** An agent may refuse that; the owner must then be told why. */
async function tryAsRoot(id: string, bin: string): Promise<CheckResult> {
  const [result] = await tryAgent(id, bin, { uid: 0, only: ['turn'] });
  const said = result?.note ?? '';
  return { name: 'as root', ok: result?.ok === true || / root\b/.test(said), ...(said && { note: said }) };
}
