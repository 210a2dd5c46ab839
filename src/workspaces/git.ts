// The one way to run git. Settings of the owner, an agent or the surrounding process must neither lead it into another repository nor
// make it run a program, ask a question or refuse a command.
import { existsSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { terminateProcessTree } from '@corvask/base/process-tree.ts';
import { spawnChild } from '@corvask/base/spawn-child.ts';
import { NO_SESSION } from '@corvask/base/started-for-home.ts';
import { listSettingsArgs, mayNamePrograms, environmentWithoutPrograms } from './git-programs.ts';

export interface GitResult {
  stdout: string;
  /** The same as it came, for content that may be no text. */
  bytes: Buffer;
  stderr: string;
  exitCode: number;
}

export interface GitOptions {
  /** Laid over the environment. */
  env?: Readonly<Record<string, string>>;
  input?: string | Uint8Array;
  /** How many bytes git may write before it is stopped; by default as many as it likes. */
  maxOutputBytes?: number;
  timeoutMs?: number | undefined;
  signal?: AbortSignal;
}

/** Git could not be started or had to be stopped, or it refused what it was asked; `exitCode` is there only in the last case. */
export class GitError extends Error {
  override name = 'GitError';
  readonly stdout: string;
  readonly stderr: string;
  readonly exitCode: number | undefined;
  /** The system's code when git could not be started. */
  readonly code: string | undefined;
  constructor(message: string, { stdout, stderr, exitCode }: Partial<GitResult> = {}, cause?: unknown) {
    super(message, { cause });
    this.stdout = stdout ?? '';
    this.stderr = stderr ?? '';
    this.exitCode = exitCode;
    this.code = errorCode(cause);
  }
}

const SETTINGS = [
  'core.hooksPath=/dev/null',
  'core.fsmonitor=false', // may name a program
  'core.quotePath=false',
  'core.safecrlf=false',
  'commit.gpgSign=false',
  'merge.verifySignatures=false',
  'diff.ignoreSubmodules=dirty', // to look into one is to run what its settings name
  'protocol.ext.allow=never', // its addresses are programs
  'diff.orderFile=/dev/null', // one that is missing fails a commit too
  'protocol.file.allow=user', // as git has it; releases that ship with a template lie in files
  'gc.auto=0',
  'maintenance.auto=false',
].flatMap((setting) => ['-c', setting]);

const [listLimitMs, maxListed] = [10_000, 4 << 20];

/** Names that tie git to one repository or change what its arguments mean. They are set while a hook runs, for example. */
const STRIPPED_VARIABLES =
  /^GIT_(ALTERNATE_OBJECT_DIRECTORIES|CONFIG|CONFIG_PARAMETERS|CONFIG_COUNT|OBJECT_DIRECTORY|DIR|WORK_TREE|IMPLICIT_WORK_TREE|GRAFT_FILE|INDEX_FILE|NO_REPLACE_OBJECTS|REPLACE_REF_BASE|PREFIX|INTERNAL_SUPER_PREFIX|SHALLOW_FILE|COMMON_DIR|NAMESPACE|(AUTHOR|COMMITTER)_.*|.*_PATHSPECS)$/;

/** The environment for git, and for programs that call it, in a directory that is a repository itself or not part of any. */
export function gitEnvironment(env: NodeJS.ProcessEnv, directory: string): NodeJS.ProcessEnv {
  return {
    ...Object.fromEntries(Object.entries(env).filter(([name]) => !STRIPPED_VARIABLES.test(name.toUpperCase()))),
    GIT_CEILING_DIRECTORIES: dirname(resolve(directory)),
    GIT_TERMINAL_PROMPT: '0',
    // A repository may name a program in a way that is not known here. What git runs then counts as an agent's program.
    BRIVORA_RESUME_ID: NO_SESSION,
  };
}

/** The committer for one command. Merges need one as well, and many owners have no name in their git settings. */
export const committerEnv = (name: string) => ({
  GIT_AUTHOR_NAME: name,
  GIT_AUTHOR_EMAIL: 'workspaces@brivora.local',
  GIT_COMMITTER_NAME: name,
  GIT_COMMITTER_EMAIL: 'workspaces@brivora.local',
});

export type Git = ReturnType<typeof createGit>;

export function createGit({ env }: { env: NodeJS.ProcessEnv }) {
  const program = env['BRIVORA_SYSTEM_GIT_PATH'] || env['BRIVORA_MANAGED_GIT_BIN'] || 'git';

  /** Gives what git answered, whatever its exit code. `directory` is the top of a repository or outside of any. */
  async function exec(args: readonly string[], directory: string, options: GitOptions = {}): Promise<GitResult> {
    if (!mayNamePrograms(directory)) return spawnGit(args, directory, options);
    const { stdout } = await spawnGit(listSettingsArgs, directory, { timeoutMs: listLimitMs, maxOutputBytes: maxListed });
    return spawnGit(args, directory, { ...options, env: { ...environmentWithoutPrograms(stdout), ...options.env } });
  }

  async function spawnGit(args: readonly string[], directory: string, options: GitOptions): Promise<GitResult> {
    const child = spawnChild(program, [...SETTINGS, ...withoutSubmodules(args)], {
      cwd: directory,
      env: {
        ...gitEnvironment(env, directory),
        GIT_LITERAL_PATHSPECS: '1',
        GIT_OPTIONAL_LOCKS: '0', // reading must not take the lock from an agent's commit
        LC_ALL: 'C',
        ...committerEnv('Brivora'),
        ...options.env,
      },
      stdio: 'pipe',
      detached: process.platform !== 'win32',
    });
    const output: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] };
    const outputSoFar = () => {
      const bytes = Buffer.concat(output.stdout);
      return { stdout: bytes.toString(), bytes, stderr: Buffer.concat(output.stderr).toString() };
    };
    const command = commandOf(args);
    const stopped = Promise.withResolvers<never>();
    const stop = (reason: string) => stopped.reject(new GitError(`git ${command} ${reason}`, outputSoFar()));

    let received = 0;
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].on('data', (chunk: Buffer) => {
        output[name].push(chunk);
        received += chunk.length;
        if (received > (options.maxOutputBytes ?? Infinity)) stop('gave more output than allowed');
      });
    }
    child.stdin.on('error', (error) => {
      if (errorCode(error) !== 'EPIPE') stopped.reject(error);
    });
    child.stdin.end(options.input);
    const ended = new Promise<number>((done, fail) => {
      child.once('error', (error) => {
        const isGone = errorCode(error) === 'ENOENT' && !existsSync(directory);
        const reason = isGone ? `The directory is not there: ${directory}` : `git could not be started: ${errorMessage(error)}`;
        fail(new GitError(reason, outputSoFar(), error));
      });
      child.once('close', (code, signal) =>
        code === null ? fail(new GitError(`git ${command} was ended by ${signal}`, outputSoFar())) : done(code),
      );
    });
    const timer =
      options.timeoutMs === undefined ? undefined : setTimeout(() => stop(`took more than ${options.timeoutMs} ms`), options.timeoutMs);
    const abort = () => stop('was called off');
    options.signal?.addEventListener('abort', abort, { once: true });
    if (options.signal?.aborted) abort();
    try {
      const exitCode = await Promise.race([ended, stopped.promise]);
      return { ...outputSoFar(), exitCode };
    } catch (error) {
      // Asked first: a git that is killed leaves its lock files, and later commits fail.
      if (child.pid !== undefined && child.exitCode === null && child.signalCode === null) await terminateProcessTree(child.pid);
      throw error;
    } finally {
      clearTimeout(timer);
      options.signal?.removeEventListener('abort', abort);
    }
  }

  /** The output of a command that must succeed; `errorLength` is how much of git's complaint the error tells. */
  async function run(
    args: readonly string[],
    directory: string,
    { errorLength = 800, ...options }: GitOptions & { errorLength?: number } = {},
  ): Promise<string> {
    const result = await exec(args, directory, options);
    if (result.exitCode === 0) return result.stdout;
    throw new GitError(`git ${commandOf(args)} exited ${result.exitCode}: ${result.stderr.slice(0, errorLength)}`, result);
  }

  return { exec, run };
}

/** Where the command stands, behind the settings that come before it. */
function commandIndex(args: readonly string[]): number {
  let at = 0;
  while (args[at] === '-c') at += 2;
  return at;
}

const commandOf = (args: readonly string[]): string => args[commandIndex(args)] ?? '';

/** An agent's .gitmodules file can ask git to look into submodules, whatever the settings say. Only the command's own flag prevents it. */
const withoutSubmodules = (args: readonly string[]): readonly string[] =>
  ['status', 'diff'].includes(commandOf(args)) ? args.toSpliced(commandIndex(args) + 1, 0, '--ignore-submodules=dirty') : args;
