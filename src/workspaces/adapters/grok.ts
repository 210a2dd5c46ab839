/*
 * Builds the adapter that launches Grok on three surfaces and reads back its output and stored
 * sessions. A Session binding is first projected into environment variables and arguments; these
 * return in `context.sessionRuntime`, where the compose methods place them in the command line.
 * Output parsing and the reading of Grok's home are delegated, the latter with a directory that is
 * settled once, when the adapter is created.
 */
import { devNull } from 'node:os';
import { join } from 'node:path';
import { XAI_API } from '#src/ai-providers/vendor-endpoints.ts';
import { filledVariable } from '#src/core/runtime-profile.ts';
import type { AdapterContext, AdapterLaunchContext, CliAdapter } from '../cli-adapter.ts';
import { USUAL_CAPABILITIES } from './agent-capabilities.ts';
import { grokModels } from './grok-models.ts';
import { expandHome, userHome } from '../launch/user-paths.ts';
import { assertKeyGoesTo, listGrokOnDisk, readGrokInteractiveSetupStatus, readGrokSessionTitle } from './grok-home.ts';
import {
  extractHeadlessAssistantText,
  extractHeadlessOutputEvents,
  extractHeadlessSessionId,
  keepHeadlessDiagnosticLine,
} from './grok-output.ts';
import { assertEffort, modelArgs, onEverySurface, resumeArgs } from './launch-arguments.ts';

/**
 * Shared by the terminal and headless runs. The Web surface spells its options out, since there
 * the last two follow `agent`.
 */
const COMMAND = ['grok', '--sandbox', 'off', '--no-leader', '--always-approve'];

export function createGrokAdapter({ env }: Pick<AdapterContext, 'env'>): CliAdapter {
  const chosenHome = filledVariable(env, 'GROK_HOME');
  // GROK_HOME wins over `.grok` in the user's home. The key check, the trust status and the
  // session lookups all use this one value.
  const grokHomeDir = chosenHome === undefined ? join(userHome(env), '.grok') : expandHome(chosenHome, env);
  return {
    models: grokModels,
    id: 'grok',
    displayName: 'Grok Build',
    binary: 'grok',
    namePrefix: 'g',
    capabilities: {
      ...USUAL_CAPABILITIES,
      web: { wire: 'acp', permissionPrompts: true, freshSession: true },
      aiProvider: {
        credentialSource: 'runtime-or-workspace',
        wirePreference: ['openai-chat', 'openai-responses'],
        defaultWire: 'openai-chat',
      },
    },

    sessionRuntime: {
      // Both checks throw before any environment is built, so a refused binding never yields a
      // projection that holds the key.
      project: (_context, { binding, ai }) => {
        assertEffort('Grok Build', binding, grokModels.efforts);
        // A missing or blank address is checked as the official one. The model goes along because
        // the user's configuration can redirect single models.
        if (ai?.apiKey) assertKeyGoesTo(grokHomeDir, withoutSlash(ai.baseUrl) || XAI_API, binding.model);
        const childEnv = {
          // The program would send the user's login before the key, wherever the address is.
          ...(ai?.apiKey && { XAI_API_KEY: ai.apiKey, GROK_AUTH_PATH: NO_LOGIN }),
          // The second one is where it asks whether the key is good.
          ...(ai?.baseUrl &&
            !['', XAI_API].includes(withoutSlash(ai.baseUrl)) && { GROK_MODELS_BASE_URL: ai.baseUrl, GROK_XAI_API_BASE_URL: ai.baseUrl }),
        };
        return onEverySurface(childEnv, modelArgs(binding));
      },
    },
    readInteractiveSetupStatus: (cwd) => readGrokInteractiveSetupStatus(grokHomeDir, cwd),

    // An initial prompt is used only for a fresh session, and `--` keeps one that begins with a
    // dash from being read as an option.
    composeCommand: (_base, context) => [
      ...COMMAND,
      ...(context.sessionRuntime?.interactiveArgs ?? []),
      ...rulesArgs(context),
      ...resumeArgs(context, '--resume'),
      ...(context.resume === undefined && context.initialPrompt ? ['--', context.initialPrompt] : []),
    ],
    // The prompt is joined with `=` for the same reason.
    composeHeadlessCommand: (_base, context, prompt) => [
      ...COMMAND,
      ...(context.sessionRuntime?.headlessArgs ?? []),
      ...rulesArgs(context),
      ...resumeArgs(context, '--resume'),
      '--output-format',
      'streaming-json',
      `--single=${prompt}`,
    ],
    composeWebCommand: (_base, context) => {
      if (context.resume === 'last') throw new Error('the Web surface requires a concrete Grok session id or a fresh Session');
      // Which session goes on is said over the wire.
      const agent = ['agent', '--no-leader', '--always-approve', ...(context.sessionRuntime?.webArgs ?? []), 'stdio'];
      return ['grok', '--sandbox', 'off', ...rulesArgs(context), ...agent];
    },

    extractHeadlessSessionId,
    extractHeadlessAssistantText,
    extractHeadlessOutputEvents,
    keepHeadlessDiagnosticLine,

    listOnDisk: (cwd) => listGrokOnDisk(grokHomeDir, cwd),
    readSessionTitle: (cwd, agentSessionId) => readGrokSessionTitle(grokHomeDir, cwd, agentSessionId),
  };
}

const withoutSlash = (address: string | null | undefined): string => (address ?? '').trim().replace(/(?<!\/)\/+$/, '');

/** Where there is no login, and where none can be put. */
const NO_LOGIN = join(devNull, 'auth.json');

/** In one argument when the text could be taken for an option. */
function rulesArgs({ appendSystemPrompt: rules }: AdapterLaunchContext): string[] {
  if (!rules) return [];
  return rules.startsWith('-') ? [`--rules=${rules}`] : ['--rules', rules];
}
