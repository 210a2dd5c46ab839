import { asRecord } from '@corvask/base/is-record.ts';
import { ifMissing } from '@corvask/base/error-code.ts';
import { SharedTasks } from '@corvask/base/shared-reading.ts';
import type { AdapterContext, CliAdapter, NativeSessionFile } from '../cli-adapter.ts';
import { queryAgent } from '../launch/agent-query.ts';
import { buildSpawnEnv } from '../launch/agent-environment.ts';
import { opencodeModels } from './opencode-models.ts';
import { ANY_WIRE_PROVIDER, USUAL_CAPABILITIES } from './agent-capabilities.ts';
import { asText, type ForeignObject } from './agent-json.ts';
import { parseJson } from './config-file.ts';
import { resumeArgs } from './launch-arguments.ts';
import { workspaceSpellings } from './native-sessions.ts';
import { extractHeadlessAssistantText, extractHeadlessOutputEvents, extractHeadlessSessionId } from './opencode-output.ts';
import { openCodeProvider } from './opencode-provider.ts';
import { readAiConfig, syncOpenCodeWorkspaceTheme, writeAiConfig } from './opencode-workspace.ts';

const OPENCODE_SESSION_PROVIDER_NAME = 'brivora-session';
const OPENCODE_CONFIG_CONTENT = 'OPENCODE_CONFIG_CONTENT';

/** Keeps every opencode process from loading things before it works. */
const offlineEnv = { OPENCODE_DISABLE_MODELS_FETCH: '1', OPENCODE_DISABLE_AUTOUPDATE: '1', OPENCODE_DISABLE_LSP_DOWNLOAD: '1' };

export function createOpencodeAdapter({ env }: Pick<AdapterContext, 'env'>): CliAdapter {
  const listings = new SharedTasks<ForeignObject[]>();
  /** opencode keeps its sessions in a database of its own, so it is asked. */
  const readOpenCodeSessionRows = (cwd: string): Promise<ForeignObject[]> =>
    listings.run(cwd, () => querySessions(cwd, buildSpawnEnv(env, offlineEnv, cwd)));

  return {
    models: opencodeModels,
    id: 'opencode',
    displayName: 'opencode',
    binary: 'opencode',
    namePrefix: 'o',
    capabilities: {
      ...USUAL_CAPABILITIES,
      web: { wire: 'acp', permissionPrompts: true, freshSession: true },
      aiProvider: { ...ANY_WIRE_PROVIDER, modelRegistration: { contextWindow: true, reasoning: true, effortVariants: true } },
    },

    sessionRuntime: {
      project: (context, { binding, ai }) => {
        const provider = ai?.apiKey || ai?.baseUrl ? openCodeProvider(ai, 'Brivora Session provider') : undefined;
        const model = binding.model && (provider ? `${OPENCODE_SESSION_PROVIDER_NAME}/${binding.model}` : binding.model);
        const config = provider ? { provider: { [OPENCODE_SESSION_PROVIDER_NAME]: provider } } : inheritedConfig(context.env);
        const interactiveArgs = model ? ['--model', model] : [];
        return {
          env: { [OPENCODE_CONFIG_CONTENT]: JSON.stringify({ ...config, ...(model && { model }), permission: 'allow' }) },
          interactiveArgs,
          headlessArgs: [...interactiveArgs, ...(binding.reasoningEffort ? ['--variant', binding.reasoningEffort] : [])],
          // `opencode acp` takes the model from the configuration alone.
          webArgs: [],
        };
      },
    },
    lifecycle: { prepareWorkspace: ({ cwd }) => syncOpenCodeWorkspaceTheme(cwd) },

    composeCommand: (_base, context) => [
      'opencode',
      ...(context.sessionRuntime?.interactiveArgs ?? []),
      ...resumeArgs(context, '--session'),
      ...(context.resume === undefined && context.initialPrompt ? promptArgs(context.initialPrompt) : []),
    ],
    readsPrompt: true,
    composeHeadlessCommand: (_base, context) => [
      'opencode',
      'run',
      '--format',
      'json',
      ...(context.sessionRuntime?.headlessArgs ?? []),
      ...resumeArgs(context, '--session'),
    ],
    composeWebCommand: (_base, { sessionRuntime, resume }) => {
      if (resume === 'last') throw new Error('the Web surface requires a concrete opencode session id or a fresh Session');
      // The session is opened over the protocol.
      return ['opencode', ...(sessionRuntime?.webArgs ?? []), 'acp'];
    },

    extractHeadlessSessionId,
    extractHeadlessAssistantText,
    extractHeadlessOutputEvents,

    composeEnv: () => ({ ...offlineEnv }),
    writeAiConfig,
    readAiConfig,

    listOnDisk: async (cwd) => (await readOpenCodeSessionRows(cwd)).flatMap(sessionFile),
    readBeginning: (cwd, { agentSessionId }) =>
      queryAgent({ argv: ['opencode', 'export', agentSessionId], cwd, env: buildSpawnEnv(env, offlineEnv, cwd), parse: String }),
    readSessionTitle: async (cwd, agentSessionId) => {
      const row = (await readOpenCodeSessionRows(cwd).catch(() => [])).find(({ id }) => id === agentSessionId);
      return asText(row?.['title'])?.trim() || undefined;
    },
  };
}

/** Reaches a launch only through what its caller adds to the environment. */
function inheritedConfig(env: NodeJS.ProcessEnv): ForeignObject {
  const config = asRecord(parseJson(env[OPENCODE_CONFIG_CONTENT] || '{}', `${OPENCODE_CONFIG_CONTENT} is not valid JSON`));
  if (config === undefined) throw new Error(`${OPENCODE_CONFIG_CONTENT} must contain a JSON object`);
  return config;
}

/** As an argument of its own, a text that begins with "-" would be taken for an option. */
const promptArgs = (prompt: string): string[] => (prompt.startsWith('-') ? [`--prompt=${prompt}`] : ['--prompt', prompt]);

/**
 * The sessions of a directory; fails when opencode does not answer. It names those of all copies of a repository, and without a
 * repository those of all directories.
 */
async function querySessions(cwd: string, env: NodeJS.ProcessEnv): Promise<ForeignObject[]> {
  const argv = ['opencode', 'session', 'list', '--format', 'json'];
  const rows = await queryAgent({ argv, cwd, env, parse: parseRows, timeoutMs: 30_000 }).catch(ifMissing([])); // where it is not installed
  const own = workspaceSpellings(cwd);
  return (Array.isArray(rows) ? rows : [])
    .map(asRecord)
    .filter((row) => row !== undefined)
    .filter(({ directory }) => own.includes(asText(directory) ?? ''));
}

/** It prints nothing where it has none. */
const parseRows = (text: string): unknown => (text.trim() === '' ? [] : JSON.parse(text));

function sessionFile({ id, updated, created }: ForeignObject): NativeSessionFile[] {
  if (typeof id !== 'string') return [];
  const time = created ?? updated;
  const mtime = typeof time === 'number' && Math.abs(time) <= 8.64e15 ? new Date(time).toISOString() : (asText(time) ?? '');
  return [{ agentSessionId: id, file: '', mtime, sizeBytes: 0 }];
}
