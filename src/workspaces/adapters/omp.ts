/*
 * Describes to the launcher how omp is started, configured and read. A Session's binding is first
 * projected into environment variables and arguments, and these come back in the launch context
 * when the command for the terminal, headless or Web surface is composed. Output parsing is
 * borrowed from the Pi modules, while models and stored conversations come from omp's own. Listing
 * and title lookup share the environment given at creation, so both search the same directories.
 */
import type { AdapterContext, AdapterLaunchContext, CliAdapter } from '../cli-adapter.ts';
import { ompModels } from './omp-models.ts';
import { ANY_WIRE_PROVIDER, USUAL_CAPABILITIES } from './agent-capabilities.ts';
import { assertEffort, onEverySurface, resumeArgs } from './launch-arguments.ts';
import { readBeginning } from './native-sessions.ts';
import { listOmpOnDisk, readOmpSessionTitle } from './omp-sessions.ts';
import { piThinkingLevel } from './pi-binding.ts';
import { extractHeadlessAssistantText, extractHeadlessSessionId, extractOmpOutputEvents, keepHeadlessDiagnosticLine } from './pi-output.ts';
import { PI_SESSION_PROVIDER_ID, sessionExtensionArgs, sessionProviderEnv } from './pi-provider.ts';

/** Speaks Pi's protocols, but keeps no files in the workspace. `env` is the runtime's own environment. */
export const createOmpAdapter = ({ env, appHome }: AdapterContext): CliAdapter => ({
  models: ompModels,
  id: 'omp',
  displayName: 'Oh My Pi',
  binary: 'omp',
  namePrefix: 'om',
  capabilities: {
    ...USUAL_CAPABILITIES,
    web: { wire: 'pi-rpc', permissionPrompts: false, freshSession: true },
    aiProvider: ANY_WIRE_PROVIDER,
  },

  sessionRuntime: {
    // Turns the binding into the same environment and arguments for each surface. The effort is
    // checked first, so an unsupported one throws before anything is built.
    project: ({ cwd }, { binding, ai }) => {
      assertEffort('Oh My Pi', binding, ompModels.efforts);
      const { model, reasoningEffort: effort } = binding;
      // The last argument returns the key as it is: `a$b` stays `a$b`.
      const providerEnv = sessionProviderEnv(cwd, ai, (key) => key);
      // An empty environment means that the Session brings no provider. Then the extension is left
      // out and the model keeps its bare name, so omp resolves it by its own configuration. The
      // two must go together, since the prefixed name refers to the provider that the extension
      // sets up.
      const ownProvider = Object.keys(providerEnv).length > 0;
      const args = [
        ...(ownProvider ? sessionExtensionArgs(appHome) : []),
        ...(model ? ['--model', ownProvider ? `${PI_SESSION_PROVIDER_ID}/${model}` : model] : []),
        ...(effort ? ['--thinking', piThinkingLevel(effort)] : []),
      ];
      return onEverySurface(providerEnv, args);
    },
  },

  // A resumed conversation, `last` included, gets no initial prompt, even when the context carries
  // one.
  composeCommand: (_base, context) => [
    'omp',
    '--auto-approve',
    ...(context.sessionRuntime?.interactiveArgs ?? []),
    ...ompRoleArgs(context),
    ...resumeArgs(context, '--resume'),
    ...(context.resume === undefined && context.initialPrompt ? promptArgs(context.initialPrompt) : []),
  ],
  // The prompt must come last: everything behind its `--` is taken as text, so an option placed
  // there would lose its meaning.
  composeHeadlessCommand: (_base, context, prompt) => [
    'omp',
    ...(context.sessionRuntime?.headlessArgs ?? []),
    ...ompRoleArgs(context),
    '-p',
    '--mode',
    'json',
    '--auto-approve',
    ...resumeArgs(context, '--resume'),
    ...promptArgs(prompt),
  ],
  composeWebCommand: (_base, context) => {
    // This surface has to know which conversation it shows, and `last` names none. A missing
    // `resume` is fine and starts a new one.
    if (context.resume === 'last') throw new Error('the Web surface requires a concrete omp session id or a fresh Session');
    const args = context.sessionRuntime?.webArgs ?? [];
    return ['omp', ...args, ...ompRoleArgs(context), '--mode', 'rpc', '--auto-approve', ...resumeArgs(context, '--resume')];
  },

  extractHeadlessSessionId,
  extractHeadlessAssistantText,
  extractHeadlessOutputEvents: extractOmpOutputEvents,
  keepHeadlessDiagnosticLine,

  listOnDisk: (cwd) => listOmpOnDisk(cwd, env),
  readBeginning,
  readSessionTitle: (cwd, agentSessionId) => readOmpSessionTitle(cwd, agentSessionId, env),
});

/** The program shows its help for these two words even behind "--". */
const promptArgs = (prompt: string): string[] => ['--', /^(?:-h|--help)$/.test(prompt) ? ` ${prompt}` : prompt];

/**
 * Missing or empty instructions leave out the flag as well, as a flag without a value would
 * swallow the next argument.
 */
const ompRoleArgs = ({ appendSystemPrompt }: AdapterLaunchContext): string[] =>
  appendSystemPrompt ? ['--append-system-prompt', appendSystemPrompt] : [];
