// The owner chooses from his chat which AI access and model the Session behind it uses.
import { hash } from 'node:crypto';
import {
  connectorModelRequestSchema,
  type ConnectorModelPanel,
  type ConnectorModelSelection,
} from '@corvask/connector-protocol/session-model.ts';
import { MODEL_REASONING_EFFORTS, type DiscoveredModel } from '../ai-providers/model-semantics.ts';
import { runtimeEffortOptions, runtimeModelOptions, runtimeModelSemantics } from '../ai-providers/runtime-model-options.ts';
import { readCredentials } from '../core/credential-vault.ts';
import { issueAssigneeResumeId } from '../workspaces/issues/issue-assignee.ts';
import { compatibleCredentials } from '../workspaces/launch/credential-projection.ts';
import { createSessionRuntimeBinding, type SessionRuntimeBinding } from '../workspaces/launch/session-runtime-binding.ts';
import { isAvailable } from '../workspaces/sessions/resume-registry.ts';
import type { WorkspaceService } from '../workspaces/service/workspace-service.ts';

export interface ConnectorModelOptions {
  home: string;
  service: Pick<
    WorkspaceService,
    | 'connectorDesk'
    | 'registry'
    | 'adapters'
    | 'resumeRegistry'
    | 'headlessTasks'
    | 'replaceSessionRuntime'
    | 'claimResume'
    | 'releaseResume'
  > & { executions: Pick<WorkspaceService['executions'], 'current'> };
}

const vaultPrefix = 'vault:';
const revisionOf = (binding: SessionRuntimeBinding | undefined): string => hash('sha256', JSON.stringify(binding ?? null));

/** Gives a function that answers a request with the panel; what it throws is a sentence for the owner. */
export function createConnectorModel({ home, service }: ConnectorModelOptions) {
  const saving = new Set<string>();

  const assignedSession = async (connectorId: string) => {
    const desk = await service.connectorDesk(connectorId);
    const resumeId = desk && issueAssigneeResumeId(desk.issue.assignee);
    if (desk === undefined || resumeId === undefined) throw new Error('Send a message first so this chat has an assigned Session.');
    const identity = service.resumeRegistry.get(resumeId);
    const workspace = service.registry.get(desk.wsId);
    const isThere = isAvailable(identity) && identity.wsId === desk.wsId;
    if (!isThere || workspace === undefined) throw new Error('The assigned Session is unavailable.');
    return { identity, workspace, resumeId };
  };
  const assertNoSurface = (resumeId: string) => {
    if ((service.executions.current(resumeId)?.surface ?? 'headless') !== 'headless') {
      throw new Error('Disconnect the interactive TUI/GUI before changing this Session.');
    }
  };

  return async (connectorId: string, body: unknown): Promise<ConnectorModelPanel> => {
    const request = connectorModelRequestSchema.parse(body);
    const { identity, workspace, resumeId } = await assignedSession(connectorId);
    const adapter = service.adapters.get(identity.agent);
    const capability = adapter?.capabilities.aiProvider;
    if (adapter === undefined || capability === undefined) throw new Error('This runtime does not support managed model selection.');
    const binding = identity.runtimeBinding;
    if (binding === undefined) throw new Error('This Session has no AI binding. Open its settings in Brivora first.');
    const revision = revisionOf(binding);
    if ((request.resumeId ?? resumeId) !== resumeId || (request.revision ?? revision) !== revision) {
      throw new Error('Session or configuration changed. Reopen /model before saving.');
    }

    const vault = compatibleCredentials(await readCredentials(home), adapter);
    const credentials = [
      ...(capability.credentialSource === 'runtime-or-workspace' ? [{ id: 'native', label: 'Runtime login' }] : []),
      ...vault.map(([slug, { label }]) => ({ id: vaultPrefix + slug, label: label || slug })),
    ];
    const bound = selectionOf(binding);
    const selection = request.selection ?? bound;
    if (request.selection !== undefined && !credentials.some(({ id }) => id === selection.credential)) {
      throw new Error('Select a compatible credential in Brivora first.');
    }
    const agent = adapter.models ?? {};
    const offered = runtimeModelOptions({
      agent,
      credential: vault.find(([slug]) => vaultPrefix + slug === selection.credential)?.[1] ?? null,
      defaultModel: selection.credential === bound.credential ? binding.model : undefined,
    });
    const effortsFor = (model: string | null): string[] => {
      const semantics = runtimeModelSemantics(model, offered);
      return [...runtimeEffortOptions({ agent, semantics, modelKnown: semantics !== null, model })];
    };
    const panelOf = (chosen: ConnectorModelSelection): ConnectorModelPanel => ({
      resumeId,
      revision,
      runtime: adapter.id,
      selection: chosen,
      credentials,
      models: withSelected(offered, chosen.model),
      efforts: effortsFor(chosen.model),
      running: service.headlessTasks.latestForResumeId(resumeId)?.status === 'running',
      saved: false,
    });
    const panel = panelOf(selection);
    const effort = MODEL_REASONING_EFFORTS.find((known) => known === selection.effort);
    if (request.selection?.effort && !panel.efforts.includes(request.selection.effort)) {
      throw new Error('That effort is not supported by the selected model.');
    }
    if (!request.apply) return panel;

    if (!request.resumeId || !request.revision || request.selection === undefined) throw new Error('Reopen /model before saving.');
    if (saving.has(resumeId)) throw new Error('A settings update is already in progress. Try again.');
    saving.add(resumeId);
    // False when a run has the Session: that run keeps its settings. Otherwise no run can start while they change.
    const isClaimed = service.claimResume(resumeId);
    try {
      assertNoSurface(resumeId);
      const runtime = await createSessionRuntimeBinding({
        adapter,
        home,
        selection: {
          ...(selection.credential.startsWith(vaultPrefix)
            ? { credentialSlug: selection.credential.slice(vaultPrefix.length) }
            : { credentialSource: 'native' }),
          ...(selection.model && { model: selection.model }),
          ...(effort && { reasoningEffort: effort }),
        },
      });
      const now = await assignedSession(connectorId);
      if (now.resumeId !== resumeId || revisionOf(now.identity.runtimeBinding) !== revision) {
        throw new Error('Session or configuration changed. Reopen /model.');
      }
      assertNoSurface(resumeId);
      if (isClaimed) await service.replaceSessionRuntime(workspace, adapter, resumeId, runtime);
      else if (adapter.adoptSession === undefined) {
        await service.resumeRegistry.replaceRuntimeBinding({ wsId: workspace.id, resumeId, agent: adapter.id }, runtime.binding);
      } else throw new Error('The Session is at work. Try again once it has answered.'); // its conversation has to move along
      const saved = { ...selection, model: runtime.binding.model ?? null, effort: runtime.binding.reasoningEffort ?? null };
      return { ...panelOf(saved), revision: revisionOf(service.resumeRegistry.get(resumeId)?.runtimeBinding), saved: true };
    } finally {
      if (isClaimed) service.releaseResume(resumeId);
      saving.delete(resumeId);
    }
  };
}

const selectionOf = ({ credential, model, reasoningEffort }: SessionRuntimeBinding): ConnectorModelSelection => ({
  credential: credential.source === 'vault' ? vaultPrefix + credential.credentialSlug : credential.source,
  model: model ?? null,
  effort: reasoningEffort ?? null,
});

const withSelected = (offered: readonly DiscoveredModel[], model: string | null) => [
  ...(model !== null && !offered.some(({ id }) => id === model) ? [{ id: model, label: model }] : []),
  ...offered.map(({ id, label }) => ({ id, label })),
];
