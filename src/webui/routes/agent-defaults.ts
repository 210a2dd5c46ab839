import { Hono, type Context } from 'hono';
import * as z from 'zod';
import { createAIProvider } from '../../ai-providers/ai-provider.ts';
import { credentialWires, credentialWireShapeEnum, type Credential, type WorkspaceCredentialDefault } from '../../core/credential.ts';
import {
  readCredentials,
  readIssueDefaultAgent,
  readWorkspaceCredentialDefaults,
  readWorkspaceDefaultAgent,
  writeIssueDefaultAgent,
  writeWorkspaceCreationDefaults,
  writeWorkspaceDefaultAgent,
} from '../../core/credential-vault.ts';
import { badRequest, HttpError, readJson } from '../../core/http-error.ts';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { CliAdapter } from '../../workspaces/cli-adapter.ts';
import { compatibleCredentials, pickAgentWire, resolveInjectionModel } from '../../workspaces/launch/credential-projection.ts';

const defaultsBody = z.object({ defaults: z.record(z.string(), z.unknown()) });
const namedCredential = z.looseObject({ credentialSlug: z.string().min(1) });
const agentBody = z.object({ agent: z.unknown().optional() });

/** What new workspaces and runs start with: an agent, and for each agent a credential. */
export function createAgentDefaultRoutes({ home, adapters }: { home: string; adapters: AdapterRegistry }) {
  const agents = adapters.list().filter(isAgentRuntime);
  const providerAgents = agents.filter(({ capabilities }) => capabilities.aiProvider !== undefined);
  /** Anything but the id of an agent clears the choice. */
  const chosenAgent = (value: unknown): string | null => agents.find(({ id }) => id === value)?.id ?? null;

  return new Hono()
    .get('/workspace-credential-defaults', async (c) => {
      const credentials = await readCredentials(home);
      const compatible = providerAgents.map((agent) => [agent.id, compatibleCredentials(credentials, agent).map(([slug]) => slug)]);
      return c.json({ defaults: await readWorkspaceCredentialDefaults(home), compatibleByAgent: Object.fromEntries(compatible) });
    })
    .put('/workspace-credential-defaults', async (c) => {
      const { defaults: given } = await bodyOf(c, defaultsBody);
      const credentials = await readCredentials(home);
      const defaults: Record<string, WorkspaceCredentialDefault> = {};
      for (const agent of providerAgents) {
        const entry = namedCredential.safeParse(Object.hasOwn(given, agent.id) ? given[agent.id] : undefined).data;
        if (entry !== undefined) defaults[agent.id] = checkedDefault(agent, entry, credentials, home);
      }
      await writeWorkspaceCreationDefaults(defaults, home).catch(badRequest);
      return c.json({ defaults });
    })
    .get('/workspace-default-agent', async (c) => c.json({ agent: await readWorkspaceDefaultAgent(home) }))
    .put('/workspace-default-agent', async (c) => {
      const agent = chosenAgent((await bodyOf(c, agentBody)).agent);
      await writeWorkspaceDefaultAgent(agent, home).catch(badRequest);
      return c.json({ agent });
    })
    .get('/issue-default-agent', async (c) => c.json({ agent: await readIssueDefaultAgent(home) }))
    .put('/issue-default-agent', async (c) => {
      const agent = chosenAgent((await bodyOf(c, agentBody)).agent);
      await writeIssueDefaultAgent(agent, home).catch(badRequest);
      return c.json({ agent });
    });
}

/** The default as it is stored; an agent keeps only the facts of the model that it must be told. */
function checkedDefault(
  agent: CliAdapter,
  entry: z.infer<typeof namedCredential>,
  credentials: Record<string, Credential>,
  home: string,
): WorkspaceCredentialDefault {
  const { id, capabilities } = agent;
  const { credentialSlug, contextWindow, reasoning } = entry;
  const credential = compatibleCredentials(credentials, agent).find(([slug]) => slug === credentialSlug)?.[1];
  if (credential === undefined || capabilities.aiProvider === undefined) throw new HttpError(400, `${id} cannot use ${credentialSlug}`);

  const { data: wireShape, success } = credentialWireShapeEnum.optional().safeParse(entry['wireShape']);
  if (!success) throw new HttpError(400, `Invalid protocol for ${id}`);
  if (wireShape !== undefined && pickAgentWire(credentialWires(credential), capabilities.aiProvider, wireShape) === undefined) {
    throw new HttpError(400, `${id} cannot use ${wireShape} from ${credentialSlug}`);
  }
  const window = z.number().positive().nullish().safeParse(contextWindow);
  if (!window.success) throw new HttpError(400, `Invalid context window for ${id}`);

  const model = typeof entry['model'] === 'string' && entry['model'] !== '' ? entry['model'] : undefined;
  const selected = model ?? resolveInjectionModel(credential);
  const { modelRegistration } = capabilities.aiProvider;
  const reasoningKnown =
    selected && createAIProvider(credentialSlug, credential).resolveModel(selected, home).semantics?.reasoning !== undefined;
  return {
    credentialSlug,
    ...(model !== undefined && { model }),
    ...(wireShape !== undefined && { wireShape }),
    ...(modelRegistration?.contextWindow && window.data && { contextWindow: window.data }),
    ...(modelRegistration?.reasoning &&
      selected &&
      !reasoningKnown &&
      typeof reasoning === 'boolean' && { reasoning, reasoningModel: selected }),
  };
}

const bodyOf = <S extends z.ZodType>(c: Context, schema: S): Promise<z.output<S>> =>
  readJson(c)
    .then((body) => schema.parse(body))
    .catch(badRequest);
