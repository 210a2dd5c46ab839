import { hash } from 'node:crypto';
import { join } from 'node:path';
import { filledVariable } from '#src/core/runtime-profile.ts';
import type { AdapterContext, CliAdapter, NativeSessionFile } from '../cli-adapter.ts';
import { USUAL_CAPABILITIES } from './agent-capabilities.ts';
import { cursorModels } from './cursor-models.ts';
import { expandHome, userHome } from '../launch/user-paths.ts';
import {
  extractHeadlessAssistantText,
  extractHeadlessOutputEvents,
  extractHeadlessSessionId,
  keepHeadlessDiagnosticLine,
} from './cursor-output.ts';
import { onEverySurface, resumeArgs } from './launch-arguments.ts';
import { isSessionId, listSessions, nativeSessionFile, workspaceSpellings } from './native-sessions.ts';

const CURSOR_UNSANDBOXED_ARGS = ['--force', '--sandbox', 'disabled'];

export const createCursorAdapter = ({
  env,
  platform = process.platform,
}: Pick<AdapterContext, 'env'> & { platform?: NodeJS.Platform }): CliAdapter => ({
  models: cursorModels,
  id: 'cursor',
  displayName: 'Cursor Agent',
  binary: 'cursor-agent',
  namePrefix: 'ca',
  capabilities: {
    ...USUAL_CAPABILITIES,
    web: { wire: 'acp', permissionPrompts: true, freshSession: true },
    aiProvider: { credentialSource: 'runtime-or-workspace', wirePreference: [], directVendors: ['cursor'] },
  },

  sessionRuntime: {
    // The effort is part of the model's id.
    project: (_context, { binding, ai }) => {
      const model = binding.model?.trim();
      const childEnv = { ...(ai?.apiKey && { CURSOR_API_KEY: ai.apiKey }), ...(ai?.baseUrl && { CURSOR_API_ENDPOINT: ai.baseUrl }) };
      return onEverySurface(childEnv, model ? ['--model', model] : []);
    },
  },

  composeCommand: (_base, context) => [
    'cursor-agent',
    ...(context.sessionRuntime?.interactiveArgs ?? []),
    '--trust',
    ...CURSOR_UNSANDBOXED_ARGS,
    ...resumeArgs(context, '--resume'),
    ...(context.resume === undefined && context.initialPrompt ? ['--', context.initialPrompt] : []),
  ],
  composeHeadlessCommand: (_base, context, prompt) => [
    'cursor-agent',
    '-p',
    '--output-format',
    'stream-json',
    ...CURSOR_UNSANDBOXED_ARGS,
    '--trust',
    ...(context.sessionRuntime?.headlessArgs ?? []),
    ...resumeArgs(context, '--resume'),
    '--',
    prompt,
  ],
  composeWebCommand: (_base, { resume, sessionRuntime }) => {
    if (resume === 'last') throw new Error('the Web surface requires a concrete Cursor session id or a fresh Session');
    // Which chat goes on is said over the wire.
    return ['cursor-agent', ...(sessionRuntime?.webArgs ?? []), '--trust', ...CURSOR_UNSANDBOXED_ARGS, 'acp'];
  },

  extractHeadlessSessionId,
  extractHeadlessAssistantText,
  extractHeadlessOutputEvents,
  keepHeadlessDiagnosticLine,

  composeEnv: ({ env: launchEnv }) => (platform === 'win32' ? {} : restorePath(launchEnv)),

  listOnDisk: (cwd) => listCursorOnDisk(cursorDataDir(env), cwd),
  readSessionTitle: () => Promise.resolve(undefined),
});

/** The program's shell makes a PATH of its own and then runs this, which brings back the one with the system's commands. */
function restorePath({ PATH: path, __CURSOR_SANDBOX_ENV_RESTORE: inherited }: NodeJS.ProcessEnv): Record<string, string> {
  if (!path) return {};
  const restore = `builtin export PATH='${path.replaceAll("'", `'"'"'`)}'`;
  return { __CURSOR_SANDBOX_ENV_RESTORE: [inherited?.trim(), restore].filter(Boolean).join('; ') };
}

const cursorDataDir = (env: NodeJS.ProcessEnv): string => {
  const chosen = filledVariable(env, 'CURSOR_DATA_DIR');
  return chosen === undefined ? join(userHome(env), '.cursor') : expandHome(chosen, env);
};

function listCursorOnDisk(dataDir: string, cwd: string): Promise<NativeSessionFile[]> {
  const buckets = workspaceSpellings(cwd).map((workspace) => join(dataDir, 'chats', hash('md5', workspace)));
  return listSessions(buckets, async (bucket, name) =>
    isSessionId(name) ? nativeSessionFile(name, join(bucket, name, 'store.db')) : undefined,
  );
}
