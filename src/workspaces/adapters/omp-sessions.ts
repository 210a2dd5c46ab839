// Where Oh My Pi keeps its conversations. The directory of a workspace is named after its path from the home directory or from
// the one for temporary files, and which spelling of a path it took depends on how it was started.
import { tmpdir } from 'node:os';
import { isAbsolute, join, relative } from 'node:path';
import { readLines } from '@corvask/base/json-lines.ts';
import { filledVariable } from '#src/core/runtime-profile.ts';
import type { NativeSessionFile } from '../cli-adapter.ts';
import { expandHome, userHome } from '../launch/user-paths.ts';
import { asText, parseObject } from './agent-json.ts';
import { listSessions, nativeSessionFile, workspaceSpellings } from './native-sessions.ts';
import { chosenSessionDir, encodeSessionPath } from './pi-sessions.ts';

/**
 * The id is the UUID between an underscore and the extension:
 * `2026-12-25_01a2aabc-5179-7605-8769-26c787266a32.jsonl` gives
 * `01a2aabc-5179-7605-8769-26c787266a32`. What stands before the underscore does not matter.
 */
const OMP_SESSION_FILE_RE = /_([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.jsonl$/i;

function ompAgentDir(env: NodeJS.ProcessEnv): string {
  const profile = filledVariable(env, 'OMP_PROFILE') ?? filledVariable(env, 'PI_PROFILE');
  const chosen = filledVariable(env, 'PI_CODING_AGENT_DIR');
  // A profile outranks the chosen directory. With the profile `work`, `PI_CODING_AGENT_DIR=~/own`
  // is ignored and the result is `.omp/profiles/work/agent` below the home directory.
  if (chosen !== undefined && profile === undefined) return expandHome(chosen, env);
  const config = join(userHome(env), filledVariable(env, 'PI_CONFIG_DIR') ?? '.omp');
  return profile === undefined ? join(config, 'agent') : join(config, 'profiles', profile, 'agent');
}

/**
 * Returns every name the directory may have, not the one it has. For `/home/u/a/b` and the home
 * `/home/u` these are `--home-u-a-b--` and `-a-b`. The set drops names that several spellings
 * share and keeps the order in which they were found.
 */
export function ompSessionBucketNames(cwd: string, home: string, temporary: string = tmpdir()): string[] {
  const names = new Set<string>();
  for (const workspace of workspaceSpellings(cwd)) {
    names.add(`--${encodeSessionPath(workspace)}--`);
    for (const homeSpelling of workspaceSpellings(home)) {
      for (const temporarySpelling of workspaceSpellings(temporary)) {
        // The temporary root counts only when the workspace lies outside this spelling of the home
        // directory.
        const name =
          encodeRelativeSessionDirName(workspace, homeSpelling, '-') ?? encodeRelativeSessionDirName(workspace, temporarySpelling, '-tmp');
        if (name !== undefined) names.add(name);
      }
    }
  }
  return [...names];
}

/** Undefined when the workspace lies elsewhere. */
function encodeRelativeSessionDirName(workspace: string, root: string, prefix: string): string | undefined {
  const path = relative(root, workspace);
  // `/home/user2` seen from `/home/u` is `../user2`, so a shared beginning of the text does not
  // count as lying inside. On Windows a path on another drive stays absolute.
  if (path.startsWith('..') || isAbsolute(path)) return undefined;
  if (path === '') return prefix;
  // The prefix `-` already ends in the separator, while `-tmp` needs one: `a` becomes `-a` or
  // `-tmp-a`.
  return `${prefix}${prefix.endsWith('-') ? '' : '-'}${encodeSessionPath(path)}`;
}

export async function listOmpOnDisk(cwd: string, env: NodeJS.ProcessEnv): Promise<NativeSessionFile[]> {
  const chosen = chosenSessionDir(env);
  const ompSessionsRoot = join(ompAgentDir(env), 'sessions');
  // A chosen session directory is searched itself, with no directory per workspace below it.
  const directories =
    chosen === undefined ? ompSessionBucketNames(cwd, userHome(env)).map((name) => join(ompSessionsRoot, name)) : [chosen];
  return listSessions(directories, async (directory, name) => {
    const agentSessionId = OMP_SESSION_FILE_RE.exec(name)?.[1];
    return agentSessionId === undefined ? undefined : nativeSessionFile(agentSessionId, join(directory, name));
  });
}

export async function readOmpSessionTitle(cwd: string, agentSessionId: string, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const session = (await listOmpOnDisk(cwd, env)).find((entry) => entry.agentSessionId === agentSessionId);
  if (session === undefined) return undefined;
  try {
    // Reads line by line and stops at the first title that is not blank, so a long conversation
    // need not be read to its end.
    for await (const line of readLines(session.file)) {
      // The plain text check spares parsing the lines that cannot hold a title.
      const entry = line.includes('"title"') ? parseObject(line) : undefined;
      const title = entry?.['type'] === 'title' || entry?.['type'] === 'session' ? asText(entry['title'])?.trim() : undefined;
      if (title) return title;
    }
  } catch {
    // A file that cannot be read has no title.
  }
  return undefined;
}
