// A machine for tests that need no network: commands meet a real shell with a home and a launcher of its own.
import { spawn } from 'node:child_process';
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { tempHome } from './temp-home.ts';

/** Answers from the files beside it, each on one line as a launcher does, and writes down what it was told. */
const launcher = `#!/bin/sh
cd "\${0%/*}/../state"
printf '%s\\n' "$*" >>calls
case "$*" in
  --version) cat version ;;
  'version --json') cat version.json ;;
  'server status'*) cat status.json ;;
  'server start'*) cp running.json status.json ;;
  'server stop'*) cp stopped.json status.json ;;
  *) exit 2 ;;
esac
`;

/** What a command there has ended with. */
class RemoteExit extends Error {
  readonly code: number | null;
  constructor(code: number | null, stderr: string) {
    super(stderr.trim() || `exit ${code}`);
    this.code = code;
  }
}

const text = (value: unknown): string => `${typeof value === 'string' ? value : JSON.stringify(value)}\n`;

export async function remoteMachine() {
  const home = await tempHome();
  const prefix = home.path('.brivora');
  await mkdir(join(prefix, 'bin'), { recursive: true });
  await mkdir(join(prefix, 'state'));
  const launcherPath = join(prefix, 'bin/brivora');
  return {
    home: home.root,
    /** Where its release lies. */
    prefix,
    launcherPath,
    /** `version`, `version.json`, `status.json`, and `running.json` and `stopped.json`, which a start and a stop lead to. */
    setAnswers: async (answers: Record<string, unknown>) => {
      for (const [name, value] of Object.entries(answers)) await writeFile(join(prefix, 'state', name), text(value));
    },
    install: async () => {
      await writeFile(launcherPath, launcher);
      await chmod(launcherPath, 0o755);
    },
    calls: async (): Promise<string[]> => (await readFile(join(prefix, 'state/calls'), 'utf8').catch(() => '')).split('\n').filter(Boolean),
    run: (command: string): Promise<string> =>
      new Promise((done, failed) => {
        const env = { HOME: home.root, PATH: `${home.path('bin')}:/usr/bin:/bin`, LAUNCHER: launcher };
        const child = spawn('/bin/sh', ['-c', command], { cwd: home.root, env, stdio: ['ignore', 'pipe', 'pipe'] });
        const said = { out: '', err: '' };
        child.stdout.setEncoding('utf8').on('data', (piece: string) => (said.out += piece));
        child.stderr.setEncoding('utf8').on('data', (piece: string) => (said.err += piece));
        child.once('error', failed).once('close', (code) => (code === 0 ? done(said.out) : failed(new RemoteExit(code, said.err))));
      }),
    [Symbol.asyncDispose]: home[Symbol.asyncDispose],
  };
}
