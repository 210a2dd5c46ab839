// Agent programs change every week. When one fails in a way that speaks of its version, the owner reads which one he has and what to do.
import { readFile, realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '@corvask/base/error-code.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import * as z from 'zod';
import { triedVersions } from '../agent-packages.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import { detectAgentBinary } from './agent-detection.ts';
import { buildSpawnEnv } from './agent-environment.ts';
import { queryAgent } from './agent-query.ts';
import { userHome } from './user-paths.ts';

const VERSION_LIMIT_MS = 10_000;

/** What programs say of an option or a command that their version doesn't have. */
const refusedOption = /\b(?:unknown|unexpected|unrecogni[sz]ed) (?:option|argument|flag|command|subcommand)/i;

/** What can't be read of a program: it refuses an option, it doesn't load, or nothing in its output was understood. */
export interface ProgramMisfit {
  problem: 'option' | 'load' | 'output';
  /** As its user knows it. */
  program: string;
  /** One sentence for the owner; undefined for a version that was tried, and for a program without such versions. */
  advice: string | undefined;
}

export interface FailedProgram {
  /** What it printed last. */
  words: string;
  /** It printed something, and nothing in it was understood. */
  isUnread?: boolean;
}

type Program = Pick<CliAdapter, 'id' | 'displayName' | 'binary' | 'composeCommand'>;

export type ProgramFit = ReturnType<typeof createProgramFit>;

/** `env` is the runtime's own environment, and `command` the one that adapters compose from. */
export function createProgramFit({ env: own, command }: { env: NodeJS.ProcessEnv; command: readonly string[] }) {
  const cwd = userHome(own);
  const env = buildSpawnEnv(own, {}, cwd);

  /** Asks the program itself. One that doesn't load fails there as well, and some don't print it as output: then the package tells the version. */
  async function readVersion(program: Program): Promise<{ version: string | undefined; loads: boolean }> {
    const whole = program.composeCommand(command, { cwd, env });
    const options = whole.findIndex((argument) => argument.startsWith('-'));
    const argv = [...(options < 0 ? whole : whole.slice(0, options)), '--version'];
    const { path } = detectAgentBinary(program.id, program.binary ?? program.id, { env });
    const versionOfPackage = async () => (path === null ? undefined : packageVersion(path));
    try {
      const output = await queryAgent({ argv, cwd, env, parse: String, timeoutMs: VERSION_LIMIT_MS });
      return { version: versionIn(output) ?? (await versionOfPackage()), loads: true };
    } catch (error) {
      return { version: await versionOfPackage(), loads: ['timeout', 'killed'].includes(errorCode(error) ?? '') || path === null };
    }
  }

  /** The sentence for a program of which something can't be read, whatever that is. */
  const adviceOn = async (program: Program): Promise<string | undefined> => adviceFor(program, (await readVersion(program)).version);

  return {
    adviceOn,

    /** Undefined when the failure has another cause, such as a refused key. To be asked only where the program's output told none. */
    async misfitOf(program: Program, { words, isUnread = false }: FailedProgram): Promise<ProgramMisfit | undefined> {
      const { version, loads } = await readVersion(program);
      const problem = !loads ? 'load' : refusedOption.test(words) ? 'option' : isUnread ? 'output' : undefined;
      return problem && { problem, program: program.displayName, advice: adviceFor(program, version) };
    },
  };
}

const versionIn = (text: string): string | undefined => /\d+\.\d+\.\d+(?:-[\w.]+)?/.exec(text)?.[0];

const packageSchema = z.object({ version: z.string() });

/** Of the nearest package above the file that really runs. */
async function packageVersion(executable: string): Promise<string | undefined> {
  let directory = dirname(await realpath(executable).catch(() => executable));
  for (;;) {
    const text = await readFile(join(directory, 'package.json'), 'utf8').catch(() => '');
    const { data } = packageSchema.safeParse(jsonValue(text));
    const parent = dirname(directory);
    if (data !== undefined || parent === directory) return data && versionIn(data.version);
    directory = parent;
  }
}

function adviceFor({ id, displayName }: Program, version: string | undefined): string | undefined {
  const tried = triedVersions[id];
  if (tried === undefined || version === undefined || tried.includes(version)) return undefined;
  const isOlder = version.localeCompare(tried[0], 'en', { numeric: true }) < 0;
  return `${displayName} ${version} doesn't fit Brivora: ${isOlder ? `update it to ${tried[0]}` : `version ${tried[0]} works`}.`;
}
