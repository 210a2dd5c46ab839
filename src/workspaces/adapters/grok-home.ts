// What Grok Build keeps in its home directory, as far as the system reads it.
import { asRecord } from '@corvask/base/is-record.ts';
import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { errorCode } from '@corvask/base/error-code.ts';
import { readForeignText } from '@corvask/base/read-text.ts';
import type { InteractiveSetupStatus, NativeSessionFile } from '../cli-adapter.ts';
import { MAX_CONFIG_BYTES } from './config-file.ts';
import { asText, parseObject, type ForeignObject } from './agent-json.ts';
import { isSessionId, listSessions, nativeSessionFile, workspaceSpellings } from './native-sessions.ts';
import { parseToml } from './toml.ts';

const ADDRESSES = ['models_base_url', 'models_list_url', 'models_endpoint', 'xai_api_base_url'];

/**
 * To be called before a launch with a key of the Session's own. The user's configuration has the last word on where the program
 * sends it, and on the key that a model is used with. Throws when that is not what the Session wants.
 */
export function assertKeyGoesTo(home: string, address: string, model: string | undefined): void {
  const file = join(home, 'config.toml');
  const isOther = (value: unknown) => typeof value === 'string' && value.trim() !== '' && !`${value.trim()}/`.startsWith(`${address}/`);
  const { endpoints, model: models } = readOwnConfig(file);
  const redirected =
    ADDRESSES.some((key) => isOther(asRecord(endpoints)?.[key])) ||
    Object.entries(asRecord(models) ?? {}).some(([name, settings]) => {
      const { base_url: own, api_key: key, env_key: variable } = asRecord(settings) ?? {};
      // Without a chosen model, it takes one of these.
      return key || variable ? !model || name === model : isOther(own);
    });
  if (!redirected) return;
  throw new Error(
    `Grok Build cannot use the credential of this Session: ${file} names another address or key for its models. Take that out, choose another model, or let the Session use Grok's own login.`,
  );
}

function readOwnConfig(file: string): ForeignObject {
  if (!existsSync(file)) return {};
  try {
    return parseToml(readForeignText(file, MAX_CONFIG_BYTES));
  } catch {
    throw new Error(`Grok Build cannot use the credential of this Session: ${file} cannot be read. Correct the file and start again.`);
  }
}

/** Whether the program still has to log in, or to ask whether the workspace is trusted. */
export async function readGrokInteractiveSetupStatus(home: string, cwd: string): Promise<InteractiveSetupStatus> {
  try {
    if (!(await fileExists(join(home, 'auth.json')))) return 'runtime-onboarding-required';
    const trust = await readFile(join(home, 'trusted_folders.toml'), 'utf8');
    return grokTrustDecision(trust, workspaceSpellings(cwd));
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'workspace-trust-required' : 'unknown';
  }
}

function grokTrustDecision(text: string, workspaces: readonly string[]): InteractiveSetupStatus {
  if (text.trim() === '') return 'workspace-trust-required';
  const folders = asRecord(parseToml(text)['folders']);
  if (folders === undefined) return 'unknown';
  const decisions = workspaces.map((path) => (Object.hasOwn(folders, path) ? asRecord(folders[path])?.['trusted'] : undefined));
  return decisions.find((decision) => typeof decision === 'boolean') ? 'ready' : 'workspace-trust-required';
}

const MAX_FILE_NAME = 255;

/** The directories that can hold a workspace's sessions. */
async function sessionDirectories(home: string, cwd: string): Promise<string[]> {
  const sessions = join(home, 'sessions');
  const paths = workspaceSpellings(cwd);
  const names = paths.map(encodeURIComponent);
  if (names.every((name) => name.length <= MAX_FILE_NAME)) return names.map((name) => join(sessions, name));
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

export async function readGrokSessionTitle(home: string, cwd: string, agentSessionId: string): Promise<string | undefined> {
  if (!isSessionId(agentSessionId)) return undefined;
  for (const directory of await sessionDirectories(home, cwd)) {
    const summary = parseObject(await readFile(join(directory, agentSessionId, 'summary.json'), 'utf8').catch(() => ''));
    const title = ['generated_title', 'session_summary'].map((key) => asText(summary?.[key])?.trim()).find(Boolean);
    if (title) return title;
  }
  return undefined;
}
