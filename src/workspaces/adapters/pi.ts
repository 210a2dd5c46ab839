import { resolve } from 'node:path';
import { isSea } from 'node:sea';
import { foreignFileChunks } from '@corvask/base/read-text.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import { runtimeProfileFromEnv } from '#src/core/runtime-profile.ts';
import type { AdapterContext, CliAdapter } from '../cli-adapter.ts';
import { findExecutableOnPath, isRegularFile } from '../launch/agent-detection.ts';
import { piModels } from './pi-models.ts';
import { resolveBashPath } from '../launch/workspace-bash.ts';
import { ANY_WIRE_PROVIDER } from './agent-capabilities.ts';
import { onEverySurface, resumeArgs } from './launch-arguments.ts';
import {
  localizePiWorkspaceProvider,
  piThinkingLevel,
  piWorkspaceProviderId,
  readProjectBinding,
  resetProjectBinding,
  syncPiWorkspaceShellPath,
  syncPiWorkspaceTheme,
  writeProjectBinding,
} from './pi-binding.ts';
import { removeGlobalProvider, resolvePiAgentDir, syncPiProjectTrust } from './pi-home.ts';
import { migrateLegacyPiAgentDir } from './pi-legacy.ts';
import { extractHeadlessAssistantText, extractHeadlessSessionId, extractPiOutputEvents, keepHeadlessDiagnosticLine } from './pi-output.ts';
import { PI_SESSION_PROVIDER_ID, sessionExtensionArgs, sessionProviderEnv } from './pi-provider.ts';
import { bringPiSession, findPiSession, readPiSessionTitle } from './pi-sessions.ts';

/** `env` is the runtime's own environment, which says where the user's Pi keeps its files. */
export function createPiAdapter({
  env,
  appHome,
  platform = process.platform,
}: AdapterContext & { platform?: NodeJS.Platform }): CliAdapter {
  /** One launch at a time brings a workspace's files in order. */
  const inWorkspace = <T>(cwd: string, task: (agentDir: string) => Promise<T>): Promise<T> =>
    inQueue(`pi-project:${resolve(cwd)}`, async () => {
      await migrateLegacyPiAgentDir(cwd, env);
      return task(resolvePiAgentDir(env));
    });
  return {
    models: piModels,
    id: 'pi',
    displayName: 'Pi',
    binary: 'pi',
    namePrefix: 'p',
    capabilities: {
      parallelPerCwd: true,
      resumeLast: true,
      resumeById: true,
      transcriptDiscovery: 'none',
      // Pi opens a session by its id or, when there is none, begins one with that id.
      assignsSessionId: true,
      headless: true,
      web: { wire: 'pi-rpc', permissionPrompts: false, freshSession: true },
      aiProvider: ANY_WIRE_PROVIDER,
    },

    sessionRuntime: {
      project: ({ cwd }, { binding: { model, reasoningEffort }, ai }) => {
        // Pi reads "$NAME" in a key as an environment variable.
        const providerEnv = sessionProviderEnv(cwd, ai, (key) => key.replaceAll('$', '$$$$'));
        const args = [
          ...(Object.keys(providerEnv).length > 0 ? [...sessionExtensionArgs(appHome), '--provider', PI_SESSION_PROVIDER_ID] : []),
          ...(model ? ['--model', model] : []),
          ...(reasoningEffort ? ['--thinking', piThinkingLevel(reasoningEffort)] : []),
        ];
        return onEverySurface(providerEnv, args);
      },
    },
    lifecycle: {
      prepareWorkspace: ({ cwd }) =>
        inWorkspace(cwd, async (agentDir) => {
          await localizePiWorkspaceProvider(cwd, agentDir);
          await syncPiWorkspaceTheme(cwd);
          const bash = platform === 'win32' ? resolveBashPath(env, platform) : undefined;
          if (bash !== undefined) await syncPiWorkspaceShellPath(cwd, bash).catch(() => undefined);
          await syncPiProjectTrust(cwd, agentDir);
        }),
    },

    composeCommand: (_base, context) => [
      ...piCommandHead(context.env),
      ...(context.sessionRuntime?.interactiveArgs ?? []),
      ...resumeArgs(context, '--session-id'),
      ...(context.initialPrompt ? [escapeLeadingDash(context.initialPrompt)] : []),
    ],
    readsPrompt: true,
    composeHeadlessCommand: (_base, context) => [
      ...piCommandHead(context.env),
      ...piHeadlessApproveArgs(context.env),
      ...(context.sessionRuntime?.headlessArgs ?? []),
      ...resumeArgs(context, '--session-id'),
      '-p',
      '--mode',
      'json',
    ],
    composeWebCommand: (_base, context) => {
      const { env: childEnv, resume, sessionRuntime, approveProject, appendSystemPrompt, skills = [] } = context;
      if (resume === undefined || resume === 'last') throw new Error('the Pi Web surface requires a concrete Pi session id');
      return [
        ...piCommandHead(childEnv),
        ...(sessionRuntime?.webArgs ?? []),
        ...(approveProject ? ['--approve'] : piHeadlessApproveArgs(childEnv)),
        ...(appendSystemPrompt ? ['--append-system-prompt', appendSystemPrompt] : []),
        ...skills.flatMap((skill) => ['--skill', skill]),
        ...resumeArgs(context, '--session-id'),
        '--mode',
        'rpc',
      ];
    },

    extractHeadlessSessionId,
    extractHeadlessAssistantText,
    extractHeadlessOutputEvents: extractPiOutputEvents,
    keepHeadlessDiagnosticLine,

    writeAiConfig: (cwd, cred) =>
      inWorkspace(cwd, async (agentDir) => {
        if (!cred.baseUrl && !cred.apiKey && !cred.model) {
          await resetProjectBinding(cwd, agentDir);
          return;
        }
        await writeProjectBinding({ cwd, cred, shellPath: resolveBashPath(env, platform) });
        await removeGlobalProvider(agentDir, piWorkspaceProviderId(cwd));
      }),
    readAiConfig: (cwd) =>
      inWorkspace(cwd, async (agentDir) => {
        await localizePiWorkspaceProvider(cwd, agentDir);
        return readProjectBinding(cwd, agentDir);
      }),

    readSessionTitle: (cwd, agentSessionId) => readPiSessionTitle(cwd, agentSessionId, env),
    hasConversation: (cwd, agentSessionId) => findPiSession(cwd, agentSessionId, env) !== undefined,
    bringConversation: (cwd, agentSessionId) => bringPiSession(cwd, agentSessionId, env),
  };
}

/** The Pi that came with the installation, with what runs it. */
function managedPiCommand(env: NodeJS.ProcessEnv): string[] | undefined {
  const { managedPiPath, managedPiNodePath } = runtimeProfileFromEnv(env);
  if (managedPiPath === undefined) return undefined;
  const command = [...(managedPiNodePath === undefined ? [] : [managedPiNodePath]), managedPiPath];
  return command.every(isRegularFile) ? command : undefined;
}

/** The user's own Pi, if it is a script for Node. The machine's `node` may be too old for it, and this process's isn't. */
function ownPiScript(env: NodeJS.ProcessEnv): string[] | undefined {
  const path = isSea() ? undefined : findExecutableOnPath('pi', { env });
  if (path === undefined) return undefined;
  const [beginning] = foreignFileChunks(path);
  return /^#!.*\bnode\b/.test(String(beginning)) ? [process.execPath, path] : undefined;
}

const piCommandHead = (env: NodeJS.ProcessEnv): string[] => managedPiCommand(env) ?? ownPiScript(env) ?? ['pi'];

/** A Pi of the user's own keeps to what the user decided about the project. */
const piHeadlessApproveArgs = (env: NodeJS.ProcessEnv): string[] =>
  managedPiCommand(env) !== undefined || runtimeProfileFromEnv(env).launcher === 'docker' ? ['--approve'] : [];

/** Pi takes a prompt that begins with "-" for an option, one that begins with "@" for a file, and had no "--" for long. */
const escapeLeadingDash = (prompt: string): string => (/^[-@]/.test(prompt) ? ` ${prompt}` : prompt);
