// The bash that the owner has pinned for workspaces on Windows. Launches get it through the environment alone.
import { existsSync } from 'node:fs';
import { resolve, win32 } from 'node:path';
import * as z from 'zod';
import { preferenceFile } from './preference-file.ts';

export const OVERRIDE_ENV = 'BRIVORA_WORKSPACE_SHELL_PATH';

const version = z.literal(1);
const workspaceShellPreferenceSchema = z.discriminatedUnion('mode', [
  z.object({ version, mode: z.literal('auto'), customPath: z.null().default(null) }),
  z.object({ version, mode: z.literal('custom'), customPath: z.string().trim().min(1) }),
]);
export type WorkspaceShellPreference = z.infer<typeof workspaceShellPreferenceSchema>;

const DEFAULT_PREFERENCE: WorkspaceShellPreference = { version: 1, mode: 'auto', customPath: null };

/** Why a path was refused, as a sentence for the owner. */
export class InvalidWindowsWorkspaceShellPathError extends Error {
  override name = 'InvalidWindowsWorkspaceShellPathError';
}

export const windowsWorkspaceShellPreferencePath = (home: string): string => resolve(home, 'state/workspace-shell.json');

const preferenceIn = (file: string) => preferenceFile(file, (content) => workspaceShellPreferenceSchema.parse(content), DEFAULT_PREFERENCE);

export const readWindowsWorkspaceShellPreference = (file: string): Promise<WorkspaceShellPreference> => preferenceIn(file).read();

export function applyWindowsWorkspaceShellPreference({ customPath }: WorkspaceShellPreference, env: NodeJS.ProcessEnv): void {
  if (customPath === null) delete env[OVERRIDE_ENV];
  else env[OVERRIDE_ENV] = customPath;
}

/** To be called once at the start, before anything is launched. */
export async function initializeWindowsWorkspaceShellPreference(
  home: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  if (platform !== 'win32') return;
  applyWindowsWorkspaceShellPreference(await readWindowsWorkspaceShellPreference(windowsWorkspaceShellPreferencePath(home)), env);
}

export interface SaveShellOptions {
  file: string;
  env: NodeJS.ProcessEnv;
  fileExists?: (path: string) => boolean;
}

/** Stores the choice, a bash.exe or null for none, and has later launches follow it. */
export async function saveWindowsWorkspaceShellPreference(
  customPath: string | null,
  { file, env, fileExists = existsSync }: SaveShellOptions,
): Promise<WorkspaceShellPreference> {
  const preference: WorkspaceShellPreference =
    customPath === null
      ? DEFAULT_PREFERENCE
      : { version: 1, mode: 'custom', customPath: validateWindowsWorkspaceShellPath(customPath, fileExists) };
  await preferenceIn(file).change(() => preference);
  applyWindowsWorkspaceShellPreference(preference, env);
  return preference;
}

function validateWindowsWorkspaceShellPath(raw: string, fileExists: (path: string) => boolean): string {
  const path = raw.trim();
  if (!win32.isAbsolute(path) || win32.basename(path).toLowerCase() !== 'bash.exe') {
    throw new InvalidWindowsWorkspaceShellPathError('customPath must be an absolute path to bash.exe');
  }
  if (!fileExists(path)) throw new InvalidWindowsWorkspaceShellPathError('customPath does not exist');
  return path;
}
