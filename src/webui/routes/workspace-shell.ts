import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { Hono } from 'hono';
import * as z from 'zod';
import { errorText } from '@corvask/base/error-code.ts';
import { HttpError, readBody, refusal } from '../../core/http-error.ts';
import {
  InvalidWindowsWorkspaceShellPathError,
  readWindowsWorkspaceShellPreference,
  saveWindowsWorkspaceShellPreference,
  windowsWorkspaceShellPreferencePath,
  type WorkspaceShellPreference,
} from '../../core/windows-workspace-shell.ts';
import { resolveBashPath } from '../../workspaces/launch/workspace-bash.ts';

export interface WorkspaceShellOptions {
  home: string;
  env: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  fileExists?: (path: string) => boolean;
}

const workspaceShellPreferenceUpdateSchema = z.discriminatedUnion('mode', [
  z.object({ mode: z.literal('auto'), customPath: z.null().optional() }),
  z.object({ mode: z.literal('custom'), customPath: z.string().trim().min(1).max(1024) }),
]);

/** Which bash workspaces run in. Only on Windows is there a choice. */
export function createWorkspaceShellRoutes({ home, env, platform = process.platform, fileExists = existsSync }: WorkspaceShellOptions) {
  const file = windowsWorkspaceShellPreferencePath(home);

  const resolveWindowsWorkspaceShellStatus = ({ mode, customPath }: WorkspaceShellPreference) => {
    const resolvedPath = customPath ?? resolveBashPath(env, 'win32') ?? null;
    const status = { supported: true, mode, customPath, resolvedPath };
    if (resolvedPath === null) {
      const message = 'Git Bash was not found. Install Git for Windows or choose bash.exe manually.';
      return { ...status, source: 'none', valid: false, message };
    }
    const valid = fileExists(resolvedPath);
    const missing = `The ${mode === 'custom' ? 'configured' : 'resolved'} bash.exe no longer exists.`;
    return { ...status, source: mode === 'custom' ? 'custom' : sourceOf(resolvedPath, env), valid, message: valid ? null : missing };
  };

  return new Hono()
    .get('/', async (c) =>
      c.json(
        platform === 'win32' ? resolveWindowsWorkspaceShellStatus(await readWindowsWorkspaceShellPreference(file)) : { supported: false },
      ),
    )
    .put('/', async (c) => {
      const { customPath = null } = await readBody(c, workspaceShellPreferenceUpdateSchema, 'invalid_workspace_shell_preference');
      if (platform !== 'win32') throw new HttpError(400, 'unsupported_platform');
      try {
        return c.json(resolveWindowsWorkspaceShellStatus(await saveWindowsWorkspaceShellPreference(customPath, { file, env, fileExists })));
      } catch (error) {
        if (error instanceof InvalidWindowsWorkspaceShellPathError) {
          throw refusal(400, 'invalid_workspace_shell_path', error.message);
        }
        throw refusal(500, 'workspace_shell_write_failed', errorText(error));
      }
    });
}

/** Who provided the bash that was found. */
function sourceOf(path: string, env: NodeJS.ProcessEnv): string {
  const samePath = (other: string | undefined) => !!other && win32.normalize(path).toLowerCase() === win32.normalize(other).toLowerCase();
  if (samePath(env['BRIVORA_MANAGED_SHELL_PATH']?.trim())) return 'managed';
  return samePath(env['SHELL']?.trim()) ? 'environment' : 'git-for-windows';
}
