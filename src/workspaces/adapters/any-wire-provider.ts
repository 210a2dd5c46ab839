import type { AgentAiProvider } from '../cli-adapter.ts';

/** For agents that speak every wire and register their own models. */
export const ANY_WIRE_PROVIDER: AgentAiProvider = {
  credentialSource: 'runtime-or-workspace',
  wirePreference: ['google-generative-ai', 'openai-chat', 'anthropic', 'openai-responses'],
  defaultWire: 'openai-chat',
  vendorPolicies: { minimax: { wirePreference: ['anthropic'], legacyRequestedWireFallbacks: { 'openai-chat': 'anthropic' } } },
  modelRegistration: { contextWindow: true, reasoning: true },
};
