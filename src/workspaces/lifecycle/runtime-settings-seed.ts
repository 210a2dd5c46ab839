/*
 * Joins what the owner and the template declare for each agent, matches every declaration with an
 * adapter and a stored credential, and writes the agents that fit as the workspace's defaults, the
 * same for interactive and headless use. The others are logged with a reason. When no agent fits,
 * nothing is written.
 */
import { readCredentials, readWorkspaceCredentialDefaults } from '#src/core/credential-vault.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { AdapterRegistry } from '../adapter-registry.ts';
import { credentialToWorkspaceAiCred } from '../launch/credential-projection.ts';
import { replaceWorkspaceRuntimeDefaults, type WorkspaceRuntimePreference } from '../sessions/runtime-settings.ts';
import type { AgentCredentialDeclaration, TemplateMeta } from './template-registry.ts';

/**
 * Lets the agents of a new workspace start with the AI access that the template names for them, or else the owner. An agent
 * that cannot use its access is left without one.
 */
export async function seedRuntimeSettings(options: {
  workspace: string;
  template: TemplateMeta;
  adapters: Pick<AdapterRegistry, 'get'>;
  home: string;
  log: StructuredLogger;
}): Promise<void> {
  const { workspace, template, adapters, home, log } = options;
  // The template's entry replaces the owner's for the same agent as a whole: a model that only the
  // owner declared is not carried over.
  const declared: Record<string, AgentCredentialDeclaration> = {
    ...(await readWorkspaceCredentialDefaults(home)),
    ...template.agentCredentials,
  };
  const credentials = new Map(Object.entries(await readCredentials(home)));
  const agents: Record<string, WorkspaceRuntimePreference> = {};
  for (const [agentId, declaration] of Object.entries(declared)) {
    const { credentialSlug } = declaration;
    const adapter = adapters.get(agentId);
    const credential = credentials.get(credentialSlug);
    // A missing adapter or credential ends this before the projection, so the last reason below
    // means that the projection itself gave nothing.
    const access = adapter && credential && credentialToWorkspaceAiCred(credential, adapter, declaration, { slug: credentialSlug, home });
    if (access) {
      const { wireShape, model, reasoningEffort } = access;
      agents[agentId] = { accessMode: 'vault', credentialSlug, wireShape, model: model ?? undefined, reasoningEffort };
    } else {
      const reason = !adapter ? 'adapter_not_found' : !credential ? 'credential_not_found' : 'credential_incompatible';
      log.info('workspace.runtime_settings_seed_skipped', { agentId, reason });
    }
  }
  const seeded = Object.keys(agents);
  if (seeded.length === 0) return;
  // With the template's agents `claude` and `codex` and access for `codex` alone, `codex` becomes
  // the default. If none of the template's agents has access, the first seeded one does.
  const defaults = { defaultAgent: template.defaultAgents.find((agent) => seeded.includes(agent)) ?? seeded[0], agents };
  await replaceWorkspaceRuntimeDefaults(workspace, { interactive: defaults, headless: defaults });
}
