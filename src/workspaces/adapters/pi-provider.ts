// An AI credential as the provider record that Pi and Oh My Pi register, and back.
import { asRecord } from '@corvask/base/is-record.ts';
import { basename, join, resolve } from 'node:path';
import { OFFICIAL_ENDPOINTS } from '#src/ai-providers/vendor-endpoints.ts';
import type { CredentialWireShape } from '#src/core/credential.ts';
import { cliBinPath } from '#src/core/paths.ts';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';
import { asText, isPositive, storedCred, type ForeignObject } from './agent-json.ts';

/** The system knows its own entries in a user's provider list by this beginning. */
export const PI_PROVIDER_NAME_PREFIX = 'Brivora workspace provider';
export const PI_SESSION_PROVIDER_ID = 'brivora-session';
const PI_SESSION_PROVIDER_ENV = 'BRIVORA_PI_SESSION_PROVIDER';

const PI_APIS: Readonly<Record<CredentialWireShape, string>> = {
  anthropic: 'anthropic-messages',
  'google-generative-ai': 'google-generative-ai',
  'openai-responses': 'openai-responses',
  'openai-chat': 'openai-completions',
};
const wireShapes = Object.keys(PI_APIS) as CredentialWireShape[];

/** The official address of each API, for programs that must be told one. */
export const PI_OFFICIAL_ENDPOINTS = Object.fromEntries(wireShapes.map((shape) => [PI_APIS[shape], OFFICIAL_ENDPOINTS[shape]]));

/** Keys that these programs need and a server without keys ignores. */
export const PI_NO_KEY = 'none';

export type PiProvider = ForeignObject & { apiKey?: string; headers?: Record<string, string> };

export function buildPiProvider(cwd: string, cred: Partial<WorkspaceAiCred>): PiProvider {
  const { baseUrl, apiKey, model, wireShape = 'openai-chat', authMode, contextWindow, reasoning } = cred;
  if (apiKey?.startsWith('!'))
    throw new Error('Pi and Oh My Pi would run an API key that begins with "!" as a command. Choose another credential.');
  const bearer = wireShape === 'anthropic' && authMode === 'bearer';
  return {
    name: `${PI_PROVIDER_NAME_PREFIX} (${basename(resolve(cwd))})`,
    api: PI_APIS[wireShape],
    ...(baseUrl && { baseUrl }),
    ...(apiKey && (bearer ? { headers: { Authorization: `Bearer ${apiKey}` } } : { apiKey })),
    ...(model && {
      models: [{ id: model, ...(isPositive(contextWindow) && { contextWindow }), ...(typeof reasoning === 'boolean' && { reasoning }) }],
    }),
  };
}

/** The credential behind a provider record with the model of that id, else with the first one; undefined when it holds nothing. */
export function readPiProvider({ api, baseUrl, apiKey, headers, models }: ForeignObject, selected?: string): WorkspaceAiCred | undefined {
  const entries = modelEntries(models);
  const { id, contextWindow, reasoning } = entries.find((entry) => entry['id'] === selected) ?? entries[0] ?? {};
  const wireShape = wireShapes.find((shape) => PI_APIS[shape] === api) ?? 'openai-chat';
  return storedCred({ baseUrl, apiKey, headers, contextWindow, reasoning }, wireShape, asText(id) ?? selected ?? null);
}

export const modelEntries = (models: unknown): ForeignObject[] =>
  (Array.isArray(models) ? models : []).map(asRecord).filter((model) => model !== undefined);

/**
 * What a launch hands to the session extension; empty when the program's own login is used. Both programs refuse a provider
 * without an address or without `apiKey`, even where a header carries the key. `literal` writes a key as the program wants it.
 */
export function sessionProviderEnv(
  cwd: string,
  ai: Partial<WorkspaceAiCred> | null,
  literal: (key: string) => string,
): Record<string, string> {
  if (!ai?.apiKey && !ai?.baseUrl) return {};
  const apiKey = literal(ai.apiKey || PI_NO_KEY);
  const baseUrl = ai.baseUrl || OFFICIAL_ENDPOINTS[ai.wireShape ?? 'openai-chat'];
  const provider = { ...buildPiProvider(cwd, { ...ai, baseUrl, apiKey }), apiKey };
  return { [PI_SESSION_PROVIDER_ENV]: JSON.stringify({ providerId: PI_SESSION_PROVIDER_ID, provider }) };
}

/** Loads the extension that registers a Session's own provider. */
export const sessionExtensionArgs = (appHome: string): string[] => ['--extension', join(cliBinPath(appHome), 'pi-session-provider.ts')];
