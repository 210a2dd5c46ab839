import type { RuntimeReadinessSnapshot } from '../../../src/workspaces/headless/runtime-readiness.ts';
import { get, put } from '../api.ts';
import type { CredentialDefaults } from '../settings/agent-defaults.tsx';
import { probe } from '../settings/agent-readiness.tsx';
import type { Workspace } from '../workspaces/workspace-queries.ts';

/** Whether an agent has a login of its own is known once it was tried. */
async function triedAgents(): Promise<RuntimeReadinessSnapshot['agents'][string][]> {
  for (;;) {
    const rows = Object.values((await get<RuntimeReadinessSnapshot>('/agent-runtimes/readiness')).agents);
    if (rows.every(({ status }) => status !== 'checking')) return rows;
    await new Promise((resolve) => setTimeout(resolve, 1000));
  }
}

/** Lets the agents that do not answer by themselves work with the owner's first key, in new workspaces and in those that are there. */
export async function putToUse(credentialSlug: string): Promise<void> {
  const agents = await triedAgents();
  const { defaults, compatibleByAgent } = await get<CredentialDefaults>('/config/workspace-credential-defaults');
  const needy = agents
    .filter(({ agent, installed, ready }) => installed && !ready && compatibleByAgent[agent]?.includes(credentialSlug))
    .map(({ agent }) => agent);
  if (needy.length === 0) return;

  const newcomers = Object.fromEntries(needy.map((agent) => [agent, { credentialSlug }]));
  await put('/config/workspace-credential-defaults', { defaults: { ...defaults, ...newcomers } });
  const choices = Object.fromEntries(needy.map((agent) => [agent, { accessMode: 'vault', credentialSlug }]));
  const { workspaces } = await get<{ workspaces: Workspace[] }>('/workspaces');
  for (const { id, runtimeSettings } of workspaces) {
    const inMode = (mode: 'interactive' | 'headless') => {
      const { defaultAgent = null, agents: known = {} } = runtimeSettings?.runtime[mode] ?? {};
      return { defaultAgent, agents: { ...known, ...choices } };
    };
    await put(`/workspaces/${id}/runtime-settings`, { interactive: inMode('interactive'), headless: inMode('headless') });
  }
  for (const agent of needy) await probe(agent);
}

/** Without a choice the first agent of all counts, also one that is not installed. */
export async function chooseAgent(agent: string): Promise<void> {
  const path = '/config/workspace-default-agent';
  if ((await get<{ agent: string | null }>(path)).agent === null) await put(path, { agent });
}
