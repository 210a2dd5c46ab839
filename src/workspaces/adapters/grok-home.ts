// What Grok Build keeps in its home directory, as far as the system reads it.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import type { InteractiveSetupStatus, NativeSessionFile } from '../cli-adapter.ts';
import { asObject, asText, parseObject } from './foreign-json.ts';
import { isSessionId, listSessions, nativeSessionFile, workspaceSpellings } from './native-sessions.ts';
import { parseToml } from './toml.ts';

/** Whether the program still has to log in, or to ask whether the workspace is trusted. */
export async function readGrokInteractiveSetupStatus(home: string, cwd: string): Promise<InteractiveSetupStatus> {
  try {
    if (!(await fileExists(join(home, 'auth.json')))) return 'runtime-onboarding-required';
    const trust = await readFile(join(home, 'trusted_folders.toml'), 'utf8');
    return trustDecision(trust, workspaceSpellings(cwd));
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'workspace-trust-required' : 'unknown';
  }
}

function trustDecision(text: string, workspaces: readonly string[]): InteractiveSetupStatus {
  if (text.trim() === '') return 'workspace-trust-required';
  const folders = asObject(parseToml(text)['folders']);
  if (folders === undefined) return 'unknown';
  const decisions = workspaces.map((path) => (Object.hasOwn(folders, path) ? asObject(folders[path])?.['trusted'] : undefined));
  return decisions.find((decision) => typeof decision === 'boolean') ? 'ready' : 'workspace-trust-required';
}

const LONGEST_FILE_NAME = 255;

/** The directories that can hold a workspace's sessions. */
async function sessionDirectories(home: string, cwd: string): Promise<string[]> {
  const sessions = join(home, 'sessions');
  const paths = workspaceSpellings(cwd);
  const names = paths.map(encodeURIComponent);
  if (names.every((name) => name.length <= LONGEST_FILE_NAME)) return names.map((name) => join(sessions, name));
  // A path that is too long for a name stands in a file of the directory, which is named otherwise.
  const marked = await readdir(sessions).catch(() => []);
  const owners = await Promise.all(marked.map((name) => readFile(join(sessions, name, '.cwd'), 'utf8').catch(() => undefined)));
  return [...names, ...marked.filter((_, index) => paths.includes(owners[index] ?? ''))].map((name) => join(sessions, name));
}

export async function listGrokOnDisk(home: string, cwd: string): Promise<NativeSessionFile[]> {
  return listSessions(await sessionDirectories(home, cwd), async (directory, name) => {
    if (!isSessionId(name)) return undefined;
    const own = join(directory, name);
    return (await nativeSessionFile(name, join(own, 'summary.json'))) ?? nativeSessionFile(name, own, 'directory');
  });
}

export async function readGrokSessionTitle(home: string, cwd: string, sessionId: string): Promise<string | undefined> {
  if (!isSessionId(sessionId)) return undefined;
  for (const directory of await sessionDirectories(home, cwd)) {
    const summary = parseObject(await readFile(join(directory, sessionId, 'summary.json'), 'utf8').catch(() => ''));
    const title = ['generated_title', 'session_summary'].map((key) => asText(summary?.[key])?.trim()).find(Boolean);
    if (title) return title;
  }
  return undefined;
}
