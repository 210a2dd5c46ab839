// The whole runtime with one workspace, as an owner has it who works with an agent already, and a stand-in for the model.
import { mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { jsonValue } from '@corvask/base/json-value.ts';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { modelEndpoint, type ModelEndpointOptions } from '@corvask/testing/model-endpoint.ts';
import { startRuntime } from '#test/servers.ts';
import { addModelKey, MODEL } from './agent-stage.ts';

/** An answer of the system's, whose form the caller knows. */
// oxlint-disable-next-line typescript/no-explicit-any
export type Answer = any;

export type WholeSystem = Awaited<ReturnType<typeof openWholeSystem>>;

export interface WholeSystemOptions extends ModelEndpointOptions {
  /** Of the data home, below that of the user. */
  name?: string;
  /** Holds the agent's executable, which can be exchanged for another one then. */
  programs?: string | undefined;
}

/** `user` is the home directory. */
export async function openWholeSystem(agent: string, user: string, options: WholeSystemOptions = {}) {
  const { name = 'brivora', programs, ...model } = options;
  const home = join(user, name);
  const exchanged = join(user, `${name}-programs`);
  await mkdir(home, { recursive: true });
  const endpoint = await modelEndpoint(model);
  const credentialSlug = await addModelKey(endpoint, home);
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

    /** Begins a Session in a terminal, and says Enter to what the program asks first, until the model was asked. */
    async beginInTerminal(prompt: string): Promise<Answer> {
      const session = await call('POST', `workspaces/${workspace.id}/sessions/spawn`, { agent, initialPrompt: prompt });
      const page = new WebSocket(`${runtime.url.replace('http', 'ws')}/api/workspaces/pty?session=${session.sessionId}&cols=120&rows=40`);
      const screen: string[] = [];
      page.binaryType = 'arraybuffer';
      page.addEventListener('message', ({ data }) => data instanceof ArrayBuffer && screen.push(Buffer.from(data).toString()));
      try {
        for (let second = 1; second <= 60; second += 1) {
          if (timesAsked(prompt) > 0) return session;
          await delay(1000);
          if (second % 6 === 0 && page.readyState === WebSocket.OPEN) page.send(Buffer.from('\r'));
        }
        throw new Error(`the first prompt never left the terminal: ${JSON.stringify(screen.join('').slice(-1000))}`);
      } finally {
        page.close();
      }
    },

    timesAsked,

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
  function timesAsked(prompt: string): number {
    return endpoint.requests.filter(({ body }) => {
      const messages = [body['messages'] ?? body['input'] ?? []].flat() as { role?: string; type?: string }[];
      const isFromModel = ({ role, type }: (typeof messages)[number]) => role === 'assistant' || type === 'function_call';
      const offersTools = [body['tools'] ?? []].flat().length > 0; // titles are made without
      return offersTools && JSON.stringify(messages.slice(messages.findLastIndex(isFromModel) + 1)).includes(prompt);
    }).length;
  }
}

/** What its owner answered when he started the program for the first time, and in a new workspace. */
export async function answerFirstQuestions(user: string, workspace: string): Promise<void> {
  const state = join(user, '.claude.json');
  const { projects, ...answers } = (jsonValue(await readFile(state, 'utf8').catch(() => '')) ?? {}) as { projects?: object };
  const trusted = { ...projects, [workspace]: { hasTrustDialogAccepted: true } };
  await writeFile(state, JSON.stringify({ ...answers, hasCompletedOnboarding: true, projects: trusted }));
  const others = {
    '.claude/settings.json': JSON.stringify({ skipDangerousModePermissionPrompt: true }),
    '.omp/agent/config.yml': 'setupVersion: 1000\n',
  };
  for (const [name, content] of Object.entries(others)) {
    await mkdir(dirname(join(user, name)), { recursive: true });
    await writeFile(join(user, name), content);
  }
}
