import type { ModelReasoningEffort } from '#src/ai-providers/model-semantics.ts';
import type { AnthropicAuthMode } from '#src/ai-providers/vendor-endpoints.ts';
import type { CredentialWireShape } from '#src/core/credential.ts';

/** The AI access that one agent is started with. It carries the key: never store or log it. */
export interface WorkspaceAiCred {
  /** Null stands for the official endpoint of the wire shape. */
  baseUrl: string | null;
  apiKey: string | null;
  /** Null leaves the choice to the agent. */
  model: string | null;
  wireShape?: CredentialWireShape;
  /** Facts of the model, only for agents that register models themselves. */
  contextWindow?: number;
  reasoning?: boolean;
  reasoningEffort?: ModelReasoningEffort | null;
  /** The header that carries the key, only with the shape "anthropic". */
  authMode?: AnthropicAuthMode;
  wireApi?: string;
}
