// The vendors' published addresses, and what can be told from an address alone.
import { ownValue } from '@corvask/base/is-record.ts';
import type { CredentialVendor, CredentialWireShape } from '#src/core/credential.ts';

const ANTHROPIC_API = 'https://api.anthropic.com';
export const OPENAI_API = 'https://api.openai.com/v1';
export const GOOGLE_API = 'https://generativelanguage.googleapis.com/v1beta';
export const XAI_API = 'https://api.x.ai/v1';
export const OPENROUTER_API = 'https://openrouter.ai/api';
export const MINIMAX_CHINA_API = 'https://api.minimaxi.com';
export const MINIMAX_INTERNATIONAL_API = 'https://api.minimax.io';
export const GLM_CHINA_API = 'https://open.bigmodel.cn/api';
export const GLM_INTERNATIONAL_API = 'https://api.z.ai/api';
export const MOONSHOT_CHINA_API = 'https://api.moonshot.cn';
export const MOONSHOT_INTERNATIONAL_API = 'https://api.moonshot.ai';
export const DEEPSEEK_API = 'https://api.deepseek.com';
export const LONGCAT_API = 'https://api.longcat.chat';

/** What an empty endpoint of a wire shape stands for. */
export const OFFICIAL_ENDPOINTS: Readonly<Record<CredentialWireShape, string>> = {
  anthropic: ANTHROPIC_API,
  'google-generative-ai': GOOGLE_API,
  'openai-chat': OPENAI_API,
  'openai-responses': OPENAI_API,
};

/**
 * Searched from the top for a domain that occurs anywhere in the lower-cased address, so the
 * domains must be in lower case and the first hit wins. `minimaxi.com` covers `api.minimaxi.com`,
 * too. The hosts of OpenAI and Anthropic have no row: for them the wire shape and the agent
 * decide.
 */
const VENDORS_BY_BASEURL: readonly (readonly [domain: string, vendor: CredentialVendor])[] = [
  ['generativelanguage.googleapis.com', 'google'],
  ['api.x.ai', 'xai'],
  ['bigmodel.cn', 'glm'],
  ['api.z.ai', 'glm'],
  ['minimaxi.com', 'minimax'],
  ['minimax.io', 'minimax'],
  ['moonshot.cn', 'kimi'],
  ['moonshot.ai', 'kimi'],
  ['deepseek.com', 'deepseek'],
  ['longcat.chat', 'longcat'],
  ['openrouter.ai', 'openrouter'],
];

const VENDORS_BY_AGENT: Readonly<Record<string, CredentialVendor>> = { claude: 'anthropic', codex: 'openai', grok: 'xai' };

/** The vendor of a key of which only its use is known. */
export function inferCredentialVendor(use: {
  baseUrl?: string | null | undefined;
  wireShape?: string | null | undefined;
  agent?: string | null | undefined;
}): CredentialVendor {
  // A missing address contains none of the domains, so the wire shape and then the agent get their
  // turn.
  const address = (use.baseUrl ?? '').toLowerCase();
  const known = VENDORS_BY_BASEURL.find(([domain]) => address.includes(domain));
  if (known !== undefined) return known[1];
  if (use.wireShape === 'google-generative-ai') return 'google';
  const agent = use.agent ?? '';
  // A plain index would give the function that objects inherit for an agent named `constructor`,
  // and the fallback to `custom` would not be reached.
  return ownValue(VENDORS_BY_AGENT, agent) ?? 'custom';
}

export type AnthropicAuthMode = 'x-api-key' | 'bearer';

/**
 * Narrower than the vendor table: another subdomain of `minimaxi.com` still counts as `minimax`
 * there, but gets `x-api-key` here.
 */
const BEARER_HOSTS = ['api.minimaxi.com', 'api.minimax.io', 'api.longcat.chat', 'openrouter.ai'];

/** The header in which an endpoint of the Anthropic form wants its key, unless the owner chose one. */
export function resolveAnthropicAuthMode(endpoint: {
  authMode?: AnthropicAuthMode | null | undefined;
  baseUrl?: string | null | undefined;
}): AnthropicAuthMode {
  const address = (endpoint.baseUrl ?? '').toLowerCase();
  return endpoint.authMode || (BEARER_HOSTS.some((host) => address.includes(host)) ? 'bearer' : 'x-api-key');
}
