/*
 * Serves the credentials of the vault and tells which agents could start with them in a workspace.
 * Requests for credentials read or add to the vault under `home`, and `rowOf` turns each entry
 * into a row that says which model it would give. Requests for readiness resolve the workspace and
 * leave the verdict to `getAgentCredentialReadiness`. A key comes in through the POST route and
 * goes out only masked.
 */
import { Hono } from 'hono';
import * as z from 'zod';
import { refusal, safeJson } from '../../core/http-error.ts';
import { createAIProvider } from '../../ai-providers/ai-provider.ts';
import { inferCredentialVendor } from '../../ai-providers/vendor-endpoints.ts';
import { credentialWires, credentialWireShapeEnum, type Credential } from '../../core/credential.ts';
import { addCredential, readCredentials } from '../../core/credential-vault.ts';
import { isMasked, maskSecret } from '../../core/secret-fields.ts';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { CliAdapter } from '../../workspaces/cli-adapter.ts';
import {
  compatibleCredentials,
  credentialToWorkspaceAiCred,
  resolveInjectionModel,
} from '../../workspaces/launch/credential-projection.ts';
import { getAgentCredentialReadiness } from '../../workspaces/launch/credential-readiness.ts';
import { runtimeWorkspace, answerFailure, type RouteLog } from './workspace-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

/**
 * Narrowed to what these routes call, so a plain object with two members will do in a test.
 */
interface AgentAccessService extends Pick<WorkspaceService, 'resolveRuntimeWorkspace'> {
  adapters: Pick<AdapterRegistry, 'get' | 'list'>;
}

export interface AgentAccessRouteOptions {
  service: AgentAccessService;
  home: string;
  log: RouteLog;
}

/**
 * A field of the wrong type reads as absent instead of failing the whole body: an `apiKey` of 5
 * becomes undefined, and one of blanks becomes an empty string. The checks below therefore test
 * for falsy values.
 */
const text = z.string().trim().optional().catch(undefined);
const newCredentialSchema = z.object({
  agent: text,
  apiKey: text,
  baseUrl: text,
  label: text,
  wireShape: credentialWireShapeEnum.optional().catch(undefined),
});

/** Which AI access agents have in a workspace, and could have. Mounted under `/api/workspaces`. */
export function agentAccessRoutes({ service, home, log }: AgentAccessRouteOptions) {
  const { adapters } = service;
  const workspaceOf = (id: string) => runtimeWorkspace(service, id);
  const readinessFailed = answerFailure(log, 'agent_readiness.failed', 'readiness_failed');

  return new Hono()
    .get('/credentials', async (c) => {
      const agent = c.req.query('agent');
      const adapter = agent ? adapters.get(agent) : undefined;
      // An async function, so that one `catch` below covers both a failed read of the vault and an
      // error thrown while a row is built.
      const list = async () => {
        const credentials = await readCredentials(home);
        // Without an agent all entries are listed, with masked keys. With one, the rows carry no
        // key field at all.
        if (!agent)
          return Object.entries(credentials).map(([slug, credential]) => ({ ...rowOf(slug, credential, home), ...maskedKey(credential) }));
        // An unknown agent gets an empty list.
        const compatible = adapter === undefined ? [] : compatibleCredentials(credentials, adapter);
        return compatible.map(([slug, credential]) => rowOf(slug, credential, home, adapter));
      };
      return c.json({ credentials: await list().catch(answerFailure(log, 'credentials.read_failed', 'credentials_read_failed')) });
    })
    .post('/credentials', async (c) => {
      const { agent, apiKey, baseUrl, label, wireShape } = newCredentialSchema.parse(await safeJson(c));
      // A mask is refused because it would otherwise replace the real key with its own stars.
      if (!apiKey || isMasked(apiKey)) throw refusal(400, 'apiKey_required');
      const vendor = inferCredentialVendor({ agent, baseUrl, wireShape });
      // A shape of `anthropic` without a URL gives `{ anthropic: '' }`. A URL without a shape
      // gives an empty object, and with neither the field is left out.
      const wires = wireShape ? { [wireShape]: baseUrl ?? '' } : baseUrl ? {} : undefined;
      const credential: Credential = { vendor, ...(label && { label }), authType: 'api-key', apiKey, ...(wires && { wires }) };
      const slug = await addCredential(credential, home).catch(answerFailure(log, 'credentials.write_failed', 'credentials_write_failed'));
      // The slug and the vendor go to the log, never the key.
      log.info('credentials.saved', { slug, vendor });
      return c.json({ slug, vendor }, 201);
    })
    .get('/:id/agent-readiness', async (c) => {
      const workspace = workspaceOf(c.req.param('id'));
      // Read once and handed to every check below, so that all agents are judged by the same state
      // of the vault.
      const credentials = await readCredentials(home);
      const agents = adapters.list().filter(isAgentRuntime);
      // Pairs of id and verdict, made side by side. One that fails makes the whole answer fail.
      const all = Promise.all(
        agents.map(async (adapter) => [
          adapter.id,
          await getAgentCredentialReadiness({ workspace, agent: adapter.id, adapter, home, credentials }),
        ]),
      );
      return c.json({ agents: Object.fromEntries(await all.catch(readinessFailed)) as object });
    })
    .get('/:id/agent-readiness/:agent', async (c) => {
      const { id, agent } = c.req.param();
      const workspace = workspaceOf(id);
      // An unknown agent is passed on as an undefined adapter and gets a verdict of its own, not a
      // 404.
      return c.json(await getAgentCredentialReadiness({ workspace, agent, adapter: adapters.get(agent), home }).catch(readinessFailed));
    });
}

const maskedKey = ({ apiKey }: Credential) => ({ apiKey: apiKey ? maskSecret(apiKey) : null });

/** A credential of the vault. With an agent, also the access that it gives that agent. */
function rowOf(slug: string, credential: Credential, home: string, adapter?: CliAdapter) {
  // The key is not among the fields taken, so a row cannot carry it. A caller that wants it shown
  // adds `maskedKey`.
  const { vendor, label, authType, lastModel } = credential;
  const row = {
    slug,
    vendor,
    ...(label && { label }),
    authType,
    wires: credentialWires(credential),
    ...(lastModel && { lastModel }),
  };
  const model = resolveInjectionModel(credential);
  // Without a model nothing further can be resolved, and the row goes out without any `resolved`
  // field.
  if (model === undefined) return row;
  const mode = createAIProvider(slug, credential).resolveModel(model, home).semantics?.reasoning?.mode;
  // Only these three fields are taken from the projection. Without an adapter they are undefined,
  // and JSON leaves them out.
  const { contextWindow, reasoning, reasoningEffort } =
    (adapter && credentialToWorkspaceAiCred(credential, adapter, { model }, { slug, home })) ?? {};
  return {
    ...row,
    resolvedModel: model,
    resolvedReasoningMode: mode,
    resolvedContextWindow: contextWindow,
    resolvedReasoning: reasoning,
    resolvedReasoningEffort: reasoningEffort,
  };
}
