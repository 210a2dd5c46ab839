// The whole runtime with one workspace, as an owner has it who works with an agent already, and a stand-in for the model.
import { mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { modelEndpoint, type ModelEndpointOptions } from '@corvask/testing/model-endpoint.ts';
import { addCredential } from '#src/core/credential-vault.ts';
import { startRuntime } from '#test/servers.ts';
import { MODEL } from './agent-stage.ts';

/** An answer of the system's, whose form the caller knows. */
// oxlint-disable-next-line typescript/no-explicit-any
export type Answer = any;

export type WholeSystem = Awaited<ReturnType<typeof openWholeSystem>>;

/** `user` is the home directory, and `programs` holds the agent's executable. */
export async function openWholeSystem(
  agent: string,
  user: string,
  { programs, ...model }: ModelEndpointOptions & { programs?: string } = {},
) {
  const home = join(user, 'brivora');
  const exchanged = join(user, 'programs');
  await mkdir(home, { recursive: true });
  const endpoint = await modelEndpoint(model);
  const wires = { anthropic: endpoint.url, 'openai-chat': `${endpoint.url}/v1`, 'openai-responses': `${endpoint.url}/v1` };
  const credentialSlug = await addCredential({ vendor: 'custom', authType: 'api-key', apiKey: endpoint.apiKey, wires }, home);
  /** From the next start of the agent on, the program is another one. */
  const exchangeProgram = async (directory: string) => {
    await rm(exchanged, { force: true });
    await symlink(directory, exchanged);
  };
  if (programs !== undefined) await exchangeProgram(programs);
  const path = [exchanged, process.env['PATH'] ?? ''].join(delimiter);
  const start = () => startRuntime(home, { env: { HOME: user, PATH: path, LANG: 'C.UTF-8' } });
  let runtime = await start();

  /** Gives the status and the answer, whatever the status is. */
  const ask = (method: string, place: string, json?: object): Promise<{ status: number; body: Answer }> =>
    callLoopback(`${runtime.url}/api/${place}`, { method, ...(json && { json }), signal: AbortSignal.timeout(120_000) });
  async function call(method: string, place: string, json?: object): Promise<Answer> {
    const { status, body } = await ask(method, place, json);
    if (status >= 400) throw new Error(`${place}: ${JSON.stringify(body)}`);
    return body;
  }

  const { workspace } = await call('POST', 'workspaces', { tag: 'desk' });
  const mode = { defaultAgent: agent, agents: { [agent]: { accessMode: 'vault', credentialSlug, model: MODEL } } };
  await call('PUT', `workspaces/${workspace.id}/runtime-settings`, { interactive: mode, headless: mode });
  await answerFirstQuestions(user, workspace.dir);

  return {
    endpoint,
    call,
    ask,
    exchangeProgram,
    workspace: workspace as { id: string; dir: string },

    /** Runs the agent without a terminal, and gives the run's record. */
    async run(prompt: string, resumeId?: string): Promise<Answer> {
      const { taskId } = await call('POST', `workspaces/${workspace.id}/headless`, { prompt, ...(resumeId && { resumeId }) });
      for (let second = 0; second < 120; second += 1) {
        const task = await call('GET', `headless/${taskId}`);
        if (task.status !== 'running') return task;
        await delay(1000);
      }
      throw new Error('the run does not end');
    },

    /** Begins a Session in a terminal, and waits until the model was asked. */
    async beginInTerminal(prompt: string): Promise<Answer> {
      const session = await call('POST', `workspaces/${workspace.id}/sessions/spawn`, { agent, initialPrompt: prompt });
      for (let second = 0; second < 60; second += 1) {
        if (timesSaid(prompt) > 0) return session;
        await delay(1000);
      }
      throw new Error('the first prompt never left the terminal');
    },

    timesSaid,

    /** `kill -9`, and another start. */
    async crash(): Promise<void> {
      await runtime.stop('SIGKILL');
      runtime = await start();
    },

    async [Symbol.asyncDispose]() {
      await runtime.stop();
      await endpoint[Symbol.asyncDispose]();
    },
  };

  /** How often the model was asked this as something new. Later requests repeat it before what the model has said. */
  function timesSaid(prompt: string): number {
    return endpoint.requests.filter(({ body }) => {
      const messages = [body['messages'] ?? body['input'] ?? []].flat() as { role?: string; type?: string }[];
      const isFromModel = ({ role, type }: (typeof messages)[number]) => role === 'assistant' || type === 'function_call';
      const offersTools = [body['tools'] ?? []].flat().length > 0; // titles are made without
      return offersTools && JSON.stringify(messages.slice(messages.findLastIndex(isFromModel) + 1)).includes(prompt);
    }).length;
  }
}

/** What their owner answered when he started the programs for the first time. */
async function answerFirstQuestions(user: string, workspace: string): Promise<void> {
  const files: Record<string, string> = {
    '.codex/config.toml': `[projects."${workspace}"]\ntrust_level = "trusted"\n`,
    '.claude.json': JSON.stringify({ hasCompletedOnboarding: true, projects: { [workspace]: { hasTrustDialogAccepted: true } } }),
    '.claude/settings.json': JSON.stringify({ skipDangerousModePermissionPrompt: true }),
  };
  for (const [name, content] of Object.entries(files)) {
    const file = join(user, name);
    await mkdir(join(file, '..'), { recursive: true });
    const isThere = await readFile(file).then(
      () => true,
      () => false,
    );
    if (!isThere) await writeFile(file, content);
  }
}
