// One task as the owner gives it: the agent, started by the whole runtime, writes a report and sends it to his Inbox.
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import { modelEndpoint } from '@corvask/testing/model-endpoint.ts';
import { addCredential } from '#src/core/credential-vault.ts';
import { startRuntime } from '#test/servers.ts';
import { MODEL } from './agent-stage.ts';

const command = `mkdir -p reports && nerith analysis quant --script '(187.20 - 181.00) * 40' > reports/gold.md && nerith inbox push --body-file reports/gold.md`;

export async function tryReport(agent: string, user: string): Promise<string> {
  const home = join(user, 'brivora');
  await using endpoint = await modelEndpoint({ command });
  const wires = { anthropic: endpoint.url, 'openai-chat': `${endpoint.url}/v1`, 'openai-responses': `${endpoint.url}/v1` };
  const credentialSlug = await addCredential({ vendor: 'custom', authType: 'api-key', apiKey: endpoint.apiKey, wires }, home);
  await using runtime = await startRuntime(home, { env: { HOME: user, PATH: process.env['PATH'] ?? '', LANG: 'C.UTF-8' } });
  const call = async (method: string, path: string, json?: object) => {
    const { status, body } = await callLoopback(`${runtime.url}/api/${path}`, {
      method,
      ...(json && { json }),
      signal: AbortSignal.timeout(120_000),
    });
    if (status >= 400) throw new Error(`${path}: ${JSON.stringify(body)}`);
    return body as Answer;
  };

  const { workspace } = await call('POST', 'workspaces', { tag: 'desk' });
  const mode = { defaultAgent: agent, agents: { [agent]: { accessMode: 'vault', credentialSlug, model: MODEL } } };
  await call('PUT', `workspaces/${workspace.id}/runtime-settings`, { interactive: mode, headless: mode });
  const { taskId } = await call('POST', `workspaces/${workspace.id}/headless`, { prompt: 'What do I lose on 40 GLD at the stop?' });
  let task: Answer = { status: 'running' };
  for (let second = 0; second < 120 && task.status === 'running'; second += 1) {
    await delay(1000);
    task = await call('GET', `headless/${taskId}`);
  }
  const [report] = (await call('GET', 'inbox/history')).entries;
  if (task.status === 'done' && report?.origin?.agent === agent && report.body.includes('"value":248')) return 'in the Inbox, signed';
  throw new Error(`${task.status}: ${task.error ?? ''} The Inbox has ${JSON.stringify(report)}`);
}

/** An answer of the system's, whose form the caller knows. */
// oxlint-disable-next-line typescript/no-explicit-any
type Answer = any;
