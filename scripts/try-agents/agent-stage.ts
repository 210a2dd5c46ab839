// Starts an agent the way the system does, with a stand-in for its model that remembers what reached it.
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { modelEndpoint, type ModelEndpointOptions } from '@corvask/testing/model-endpoint.ts';
import { createLogger, LEVELS } from '#src/core/logger.ts';
import type { ModelReasoningEffort } from '#src/ai-providers/model-semantics.ts';
import { addCredential } from '#src/core/credential-vault.ts';
import { prepareAgentRuntimeWorkspace } from '#src/workspaces/adapter-registry.ts';
import type { AdapterLaunchContext, CliAdapter, ResumeIntent } from '#src/workspaces/cli-adapter.ts';
import { headlessFailureSummary } from '#src/workspaces/headless/run-failure.ts';
import { headlessTaskStatus, runHeadlessTask } from '#src/workspaces/headless/headless-run.ts';
import type { OutputBlock } from '#src/workspaces/headless/structured-output.ts';
import { buildSpawnEnv } from '#src/workspaces/launch/agent-environment.ts';
import { withoutInheritedCredentials } from '#src/workspaces/launch/inherited-credentials.ts';
import { assertModelChosen, createSessionRuntimeBinding } from '#src/workspaces/launch/session-runtime-binding.ts';

export const MODEL = 'stand-in';
const TIMEOUT_MS = 120_000;
const log = createLogger({ threshold: LEVELS.error, console: () => undefined, file: () => undefined });

export interface AgentTurn {
  agentSessionId: string;
  answer: string | null;
  blocks: readonly OutputBlock[];
  /** What the model got from the user's side. */
  received: string[];
}

export type AgentStage = Awaited<ReturnType<typeof openAgentStage>>;

export interface AgentStageOptions extends ModelEndpointOptions {
  /** The key is one for the vendor's own address. */
  official?: boolean;
  effort?: ModelReasoningEffort;
}

/** Gives the slug of a key for the stand-in, which with `official` has no address, as one for the vendor's own. */
export function addModelKey({ url, apiKey }: { url: string; apiKey: string }, home: string, official = false): Promise<string> {
  const address = (path = '') => (official ? '' : url + path);
  const wires = { anthropic: address(), 'openai-chat': address('/v1'), 'openai-responses': address('/v1') };
  return addCredential({ vendor: 'custom', authType: 'api-key', apiKey, wires }, home);
}

/** Launches inherit `env`, which may be added to. */
export async function openAgentStage(adapter: CliAdapter, cwd: string, { official = false, effort, ...model }: AgentStageOptions = {}) {
  const env = { ...process.env };
  const endpoint = await modelEndpoint(model);
  const credentialSlug = await addModelKey(endpoint, cwd, official);
  const selection = { credentialSlug, model: MODEL, ...(effort && { reasoningEffort: effort }) };
  const runtime = await createSessionRuntimeBinding({ adapter, home: cwd, selection });
  assertModelChosen(adapter, runtime);

  async function composeLaunch(resume?: ResumeIntent): Promise<AdapterLaunchContext> {
    await prepareAgentRuntimeWorkspace(adapter, { wsId: 'try', cwd, launcherRepoRoot: process.cwd() });
    const base = buildSpawnEnv(env, { VD_WS_ID: 'try' }, cwd);
    const sessionRuntime = adapter.sessionRuntime?.project({ cwd, env: base }, runtime);
    if (sessionRuntime === undefined) throw new Error(`${adapter.id} is no agent`);
    const context = { cwd, env: base, sessionRuntime, ...(resume && { resume }) };
    const own = { ...adapter.composeEnv?.(context), ...sessionRuntime.env };
    return { ...context, env: { ...withoutInheritedCredentials(base, own), ...own } };
  }

  /** One headless run; `options` follow the command. Throws what the owner would be told when it fails, with the outcome as its cause. */
  async function turn(prompt: string, resume?: ResumeIntent, options: readonly string[] = []): Promise<AgentTurn> {
    const assigned = adapter.capabilities.assignsSessionId ? { agentSessionId: randomUUID() } : undefined;
    const context = await composeLaunch(resume ?? assigned);
    const command = adapter.composeHeadlessCommand?.(['claude'], context, prompt) ?? [];
    const before = endpoint.requests.length;
    const input = adapter.readsPrompt && prompt;
    const result = await runHeadlessTask({
      command: [...command, ...options],
      cwd,
      env: context.env,
      input,
      timeoutMs: TIMEOUT_MS,
      decoders: adapter,
      log,
    });
    const status = headlessTaskStatus(result);
    if (status !== 'done') throw new Error(headlessFailureSummary({ ...result, status }), { cause: { ...result, status } });
    const { agentSessionId, assistantText: answer, structured } = result;
    if (agentSessionId === null) throw new Error('the run named no session');
    const received = endpoint.requests.slice(before).flatMap(({ body }) => userTexts(body['messages'] ?? body['input']));
    return { agentSessionId, answer, blocks: structured.blocks, received };
  }

  return { env, endpoint, composeLaunch, turn, [Symbol.asyncDispose]: () => endpoint[Symbol.asyncDispose]() };
}

const userTexts = (messages: unknown): string[] =>
  Array.isArray(messages) ? messages.filter((message: { role?: unknown }) => message.role === 'user').flatMap(textsIn) : [];

/** Grok leaves the middle of a long prompt in a file, and tells the model where. */
const textFile = /saved verbatim in:\n(.+)/;

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') {
    const file = textFile.exec(value)?.[1];
    return file === undefined ? [value] : [value, readFileSync(file, 'utf8')];
  }
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : [];
}
