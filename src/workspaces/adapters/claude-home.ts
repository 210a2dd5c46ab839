// What Claude Code keeps for its user, as far as the system reads it.
import { asRecord } from '@corvask/base/is-record.ts';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@corvask/base/error-code.ts';
import { readLines } from '@corvask/base/json-lines.ts';
import { filledVariable } from '#src/core/runtime-profile.ts';
import type { InteractiveSetupStatus } from '../cli-adapter.ts';
import { canonicalPath } from '@corvask/base/canonical-path.ts';
import { userHome } from '../launch/user-paths.ts';
import { readConfig } from './config-file.ts';
import { asText, parseObject, type ForeignObject } from './agent-json.ts';
import { workspaceSpellings } from './native-sessions.ts';

export interface ClaudeHome {
  directory: string;
  /** Says how far the user came with the program's first questions. */
  stateFile: string;
}

export function claudeHome(env: NodeJS.ProcessEnv): ClaudeHome {
  const chosen = filledVariable(env, 'CLAUDE_CONFIG_DIR');
  return { directory: chosen ?? join(userHome(env), '.claude'), stateFile: join(chosen ?? userHome(env), '.claude.json') };
}

/** The user's consent to run without questions about permissions, in the form in which the program's settings hold it. */
export function readPermissionConsent({ directory }: ClaudeHome): ForeignObject {
  const settings = parseObject(readConfig(join(directory, 'settings.json')) ?? '');
  return settings?.['skipDangerousModePermissionPrompt'] === true ? { skipDangerousModePermissionPrompt: true } : {};
}

/** One file a native session, named after its id. */
export const transcriptFileRe = /^([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.jsonl$/i;

const MAX_PROJECT_KEY = 200;

/** The program goes by the directory that it finds itself in, which has no links in its path, and cuts long names short. */
export function transcriptDir({ directory }: ClaudeHome, cwd: string): string {
  const path = canonicalPath(cwd);
  const key = path.replace(/[^A-Za-z0-9]/g, '-');
  const name = key.length <= MAX_PROJECT_KEY ? key : `${key.slice(0, MAX_PROJECT_KEY)}-${shortHash(path)}`;
  return join(directory, 'projects', name);
}

/** Tells cut names apart as the program does: a 32-bit number made of the path's UTF-16 units. */
function shortHash(text: string): string {
  let sum = 0;
  for (let index = 0; index < text.length; index += 1) sum = (Math.imul(sum, 31) + text.charCodeAt(index)) | 0;
  return Math.abs(sum).toString(36);
}

/** The title that the user gave a session, else the one that the program made. */
export async function readTranscriptTitle(home: ClaudeHome, cwd: string, agentSessionId: string): Promise<string | undefined> {
  const name = `${agentSessionId}.jsonl`;
  if (!transcriptFileRe.test(name)) return undefined;
  let custom: string | undefined;
  let generated: string | undefined;
  try {
    for await (const line of readLines(join(transcriptDir(home, cwd), name))) {
      // Transcripts are long and titles rare: most lines need no parser.
      if (!line.includes('-title"')) continue;
      const record = parseObject(line);
      if (record?.['type'] === 'custom-title') custom = asText(record['customTitle'])?.trim() ?? custom;
      if (record?.['type'] === 'ai-title') generated = asText(record['aiTitle'])?.trim() ?? generated;
    }
  } catch {
    return undefined;
  }
  return custom || generated || undefined;
}

/** Whether the program still has to greet the user, or to ask whether the workspace is trusted. */
export async function readSetupStatus({ stateFile }: ClaudeHome, cwd: string): Promise<InteractiveSetupStatus> {
  let text: string;
  try {
    text = await readFile(stateFile, 'utf8');
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'runtime-onboarding-required' : 'unknown';
  }
  const settings = parseObject(text);
  if (settings === undefined) return 'unknown';
  const { hasCompletedOnboarding = false, projects = {} } = settings;
  if (hasCompletedOnboarding !== true) return hasCompletedOnboarding === false ? 'runtime-onboarding-required' : 'unknown';
  const records = asRecord(projects);
  if (records === undefined) return 'unknown';

  const decisions = workspaceSpellings(cwd)
    .filter((path) => Object.hasOwn(records, path))
    .map((path) => {
      const { hasTrustDialogAccepted = false } = asRecord(records[path]) ?? { hasTrustDialogAccepted: 'no record' };
      return hasTrustDialogAccepted;
    });
  if (decisions.includes(true)) return 'ready';
  const [decision = false] = decisions;
  return decision === false ? 'workspace-trust-required' : 'unknown';
}

/** A file that is older than the program's start says nothing: another version may keep it elsewhere. */
export async function asksFirstQuestions(home: ClaudeHome, cwd: string, startedAt: number): Promise<boolean> {
  const { mtimeMs } = await stat(home.stateFile);
  const status = mtimeMs >= startedAt ? await readSetupStatus(home, cwd) : 'unknown';
  return status === 'runtime-onboarding-required' || status === 'workspace-trust-required';
}
