import type { ModelReasoningEffort } from '#src/ai-providers/model-semantics.ts';
import type { CredentialWireShape } from '#src/core/credential.ts';
import type { WorkspaceAiCred } from './credential-projection.ts';

/** Which AI access a Session runs with. It is stored with the Session and holds no secret. */
export interface SessionRuntimeBinding {
  version: 1;
  credential:
    | { source: 'native' }
    | { source: 'vault'; credentialSlug: string; wireShape?: CredentialWireShape }
    | { source: 'workspace'; fingerprint: string };
  model?: string;
  reasoningEffort?: ModelReasoningEffort;
}

/** A binding with what it stands for at this launch. With the agent's own login, `ai` has neither key nor address. */
export interface ResolvedSessionRuntime {
  binding: SessionRuntimeBinding;
  ai: WorkspaceAiCred | null;
}
