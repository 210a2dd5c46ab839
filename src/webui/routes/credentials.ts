import { Hono, type Context } from 'hono';
import * as z from 'zod';
import { isRecord, ownValue } from '@corvask/base/is-record.ts';
import { createAIProvider } from '../../ai-providers/ai-provider.ts';
import type { ProviderModelCatalogStore } from '../../ai-providers/model-catalog.ts';
import { modelDiscoveryInput } from '../../ai-providers/model-discovery.ts';
import {
  credentialVendorEnum,
  credentialWires,
  credentialWireShapeEnum,
  type AIProviderConfig,
  type Credential,
  type CredentialWireShape,
  type WireMap,
} from '../../core/credential.ts';
import { addCredential, deleteCredential, writeCredential, readCredentials } from '../../core/credential-vault.ts';
import { badRequest, HttpError, readBody, readJson } from '../../core/http-error.ts';
import { isMasked, maskSecret } from '../../core/secret-fields.ts';
import type { AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import { compatibleCredentials, pickAgentWire } from '../../workspaces/launch/credential-projection.ts';
import { sendsKeyElsewhere, storedKeyFor } from '../stored-key.ts';

interface CredentialRouteOptions {
  home: string;
  adapterRegistry: AdapterRegistry;
  modelCatalog: ProviderModelCatalogStore;
}

const text = z.string().trim().nullish();
/** What the form sends. A vendor that does not exist counts as none. */
const formSchema = z.object({
  vendor: credentialVendorEnum.optional().catch(undefined),
  label: text,
  apiKey: text,
  wires: z.unknown().transform(parseWires).optional(),
  baseUrl: text,
  lastModel: text,
});

/** Undefined when no wire is named. */
function parseWires(value: unknown): WireMap | undefined {
  if (!isRecord(value)) return undefined;
  const wires = credentialWireShapeEnum.options.flatMap((shape) => {
    const endpoint = ownValue(value, shape);
    return typeof endpoint === 'string' ? [[shape, endpoint.trim()] as const] : [];
  });
  return wires.length > 0 ? Object.fromEntries(wires) : undefined;
}

const draftSchema = modelDiscoveryInput.extend({
  vendor: credentialVendorEnum.default('custom'),
  wires: z.partialRecord(credentialWireShapeEnum, z.string().trim().max(2048)).optional(),
});

/** Without an agent: any protocol that a model list can be asked through. */
const anyWire = { wirePreference: ['openai-chat', 'openai-responses', 'anthropic', 'google-generative-ai'] } as const;

/** The owner's AI credentials. Their keys go out masked, and a masked key that comes back stands for the stored one. */
export function createCredentialRoutes({ home, adapterRegistry, modelCatalog }: CredentialRouteOptions) {
  const models = async (c: Context, slug: string) => {
    const credentials = await readCredentials(home);
    const credential = ownValue(credentials, slug);
    if (credential === undefined) throw new HttpError(404, 'Credential not found');
    const agent = c.req.query('agent');
    const agentWires = agent ? adapterRegistry.get(agent)?.capabilities.aiProvider : anyWire;
    if (agentWires === undefined) throw new HttpError(400, 'Unknown AI runtime');
    const wireShape = c.req.query('wireShape');
    if (wireShape && !credentialWireShapeEnum.safeParse(wireShape).success) throw new HttpError(400, 'Unknown wire shape');

    const wire = pickAgentWire(credentialWires(credential), agentWires, wireShape as CredentialWireShape | undefined, credential.vendor);
    const provider = createAIProvider(slug, credential);
    if (wire === undefined) {
      if (!agent && !wireShape && provider.discoverModels === undefined) return c.json(await modelCatalog.read(provider));
      throw new HttpError(400, 'This access does not expose a model API');
    }
    const input = { wireShape: wire.shape, baseUrl: wire.baseUrl, apiKey: credential.apiKey };
    if (!modelDiscoveryInput.safeParse(input).success) throw new HttpError(400, 'A configured API key is required to load models');
    return c.json(await modelCatalog.read(provider, c.req.method === 'POST').catch(throwDiscoveryError));
  };

  /** The first agent whose workspace default the credential would no longer serve. */
  const unservedAgent = (vault: AIProviderConfig, slug: string, credential: Credential): string | undefined => {
    const defaults = Object.entries(vault.workspaceCredentialDefaults).filter(([, entry]) => entry.credentialSlug === slug);
    return defaults.find(([agent, { wireShape }]) => {
      const adapter = adapterRegistry.get(agent);
      if (adapter?.capabilities.aiProvider === undefined) return true;
      if (wireShape === undefined) return compatibleCredentials({ [slug]: credential }, adapter).length === 0;
      return pickAgentWire(credentialWires(credential), adapter.capabilities.aiProvider, wireShape) === undefined;
    })?.[0];
  };

  return new Hono()
    .get('/', async (c) => c.json({ credentials: Object.entries(await readCredentials(home)).map(publicCredential) }))
    .get('/:slug/models', (c) => models(c, c.req.param('slug')))
    .post('/:slug/models', (c) => models(c, c.req.param('slug')))
    .post('/models', async (c) => {
      const invalid = 'A valid protocol, endpoint and API key are required';
      const { vendor, wireShape, baseUrl, apiKey: given, wires: named = {} } = await readBody(c, draftSchema, invalid);
      const wires = Object.keys(named).length > 0 ? named : { [wireShape]: baseUrl ?? '' };
      const apiKey = await storedKeyFor(given, wires, home);
      if (apiKey === undefined) throw new HttpError(400, invalid);
      const provider = createAIProvider('draft', { vendor, authType: 'api-key', apiKey, wires });
      const discoveredModels = await provider.discoverModels?.().catch(throwDiscoveryError);
      return c.json({
        discoverySupported: discoveredModels !== undefined,
        models: discoveredModels?.map((model) => provider.describeModel(model)) ?? provider.models,
      });
    })
    .post('/', async (c) => {
      const { vendor = 'custom', apiKey, ...form } = formSchema.parse(await readJson(c));
      if (!apiKey || isMasked(apiKey)) throw new HttpError(400, 'apiKey is required');
      const credential: Credential = {
        vendor,
        label: form.label || undefined,
        authType: 'api-key',
        apiKey,
        wires: form.wires,
        baseUrl: form.baseUrl || undefined,
        lastModel: form.lastModel || undefined,
      };
      return c.json({ slug: await addCredential(credential, home), vendor }, 201);
    })
    .put('/:slug', async (c) => {
      const slug = c.req.param('slug');
      const form = await readJson(c)
        .then((body) => formSchema.parse(body))
        .catch(badRequest);
      const newKey = form.apiKey && !isMasked(form.apiKey) ? form.apiKey : undefined;
      const edit = (stored: Credential, vault: AIProviderConfig) => {
        const credential: Credential = {
          vendor: form.vendor ?? stored.vendor,
          label: form.label === undefined ? stored.label : form.label || undefined,
          authType: 'api-key',
          apiKey: newKey ?? stored.apiKey,
          wires: form.wires ?? stored.wires,
          baseUrl: form.baseUrl === undefined ? stored.baseUrl : form.baseUrl || undefined,
          lastModel: form.lastModel || stored.lastModel,
        };
        if (newKey === undefined && stored.apiKey && sendsKeyElsewhere(stored, credential)) {
          throw new HttpError(400, 'Enter the key again: it would go to another address');
        }
        const agent = unservedAgent(vault, slug, credential);
        if (agent !== undefined) {
          const remedy = 'Choose a compatible default protocol before removing its current wire.';
          throw new HttpError(400, `This credential is the ${agent} Workspace default. ${remedy}`);
        }
        return credential;
      };
      await writeCredential(slug, edit, home).catch(badRequest);
      return c.json({ slug });
    })
    .delete('/:slug', async (c) => {
      await deleteCredential(c.req.param('slug'), home).catch(badRequest);
      return c.json({ success: true });
    });
}

/** As the settings show it: the key is masked. */
export const publicCredential = ([slug, credential]: [string, Credential]) => ({
  slug,
  vendor: credential.vendor,
  label: credential.label || undefined,
  authType: credential.authType,
  wires: credentialWires(credential),
  baseUrl: credential.baseUrl || undefined,
  apiKey: credential.apiKey ? maskSecret(credential.apiKey) : null,
  hasApiKey: Boolean(credential.apiKey),
  lastModel: credential.lastModel || undefined,
});

function throwDiscoveryError(error: unknown): never {
  throw new HttpError(502, error instanceof Error ? error.message : 'Model discovery failed');
}
