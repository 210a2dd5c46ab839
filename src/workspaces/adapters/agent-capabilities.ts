import type { AgentAiProvider } from '../cli-adapter.ts';

/** What most agents can do. */
export const USUAL_CAPABILITIES = {
  parallelPerCwd: true,
  resumeLast: true,
  resumeById: true,
  transcriptDiscovery: 'subprocess',
  headless: true,
} as const;

/** For agents that speak every wire and register their own models. */
export const ANY_WIRE_PROVIDER: AgentAiProvider = {
  credentialSource: 'runtime-or-workspace',
  wirePreference: ['google-generative-ai', 'openai-chat', 'anthropic', 'openai-responses'],
  defaultWire: 'openai-chat',
  vendorPolicies: { minimax: { wirePreference: ['anthropic'], legacyRequestedWireFallbacks: { 'openai-chat': 'anthropic' } } },
  modelRegistration: { contextWindow: true, reasoning: true },
};
