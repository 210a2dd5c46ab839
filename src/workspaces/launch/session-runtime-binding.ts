// Which AI access a Session runs with: the choice is stored without any secret, and looked up again at every launch.
import { CodedError } from '@corvask/base/error-code.ts';
import { filledMembers } from '@corvask/base/filled-members.ts';
import { ownValue } from '@corvask/base/is-record.ts';
import * as z from 'zod';
import { MODEL_REASONING_EFFORTS, type ModelReasoningEffort } from '#src/ai-providers/model-semantics.ts';
import { readCredentials } from '#src/core/credential-vault.ts';
import { credentialWireShapeEnum } from '#src/core/credential.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { IssueRunSettings } from '../issues/issue-document.ts';
import {
  aiCredFingerprint,
  credentialToWorkspaceAiCred,
  resolveInjectionModel,
  type AiCredOverrides,
  type WorkspaceAiCred,
} from './credential-projection.ts';

export const sessionRuntimeBindingSchema = z.object({
  version: z.literal(1),
  credential: z.discriminatedUnion('source', [
    /** The agent's own login. */
    z.object({ source: z.literal('native') }),
    /** `wireShape` is the one chosen when the binding was made, and is asked for again at each launch. */
    z.object({ source: z.literal('vault'), credentialSlug: z.string(), wireShape: credentialWireShapeEnum.optional() }),
    /** The workspace's own provider, as older Sessions use it, while its access stays the same. */
    z.object({ source: z.literal('workspace'), fingerprint: z.string() }),
  ]),
  /** Absent leaves the choice to the credential or the agent. */
  model: z
    .string()
    .transform((model) => model || undefined)
    .optional(),
  reasoningEffort: z.enum(MODEL_REASONING_EFFORTS).optional(),
});
export type SessionRuntimeBinding = z.infer<typeof sessionRuntimeBindingSchema>;

/** A binding with what it stands for at this launch. Of a native binding, `ai` holds the model and the effort alone. */
export interface ResolvedSessionRuntime {
  binding: SessionRuntimeBinding;
  ai: Partial<WorkspaceAiCred> | null;
}

/** A wish for a new binding or for a change; only the keys that are there count. */
export interface SessionRuntimeSelection {
  credentialSource?: 'native' | undefined;
  credentialSlug?: string | undefined;
  model?: string | undefined;
  reasoningEffort?: ModelReasoningEffort | undefined;
}

/** The wish in the words of Issues and commands; undefined where they name none. */
export function selectionOf({ credential, credentialSource, model, effort }: IssueRunSettings): SessionRuntimeSelection | undefined {
  const selection = filledMembers({ credentialSource, credentialSlug: credential, model, reasoningEffort: effort });
  return Object.keys(selection).length > 0 ? selection : undefined;
}

export type SessionRuntimeBindingErrorCode =
  | 'adapter_contract_missing'
  | 'credential_selection_conflict'
  | 'credential_not_found'
  | 'credential_key_missing'
  | 'credential_incompatible'
  | 'workspace_binding_missing'
  | 'workspace_binding_changed';

export class SessionRuntimeBindingError extends CodedError<SessionRuntimeBindingErrorCode> {
  override name = 'SessionRuntimeBindingError';
}

/** A stored binding, undefined when it cannot be used. */
export const parseSessionRuntimeBinding = (value: unknown): SessionRuntimeBinding | undefined =>
  sessionRuntimeBindingSchema.safeParse(value).data;

/** Makes a binding from a choice. */
export async function createSessionRuntimeBinding({
  adapter,
  selection = {},
  home,
}: {
  adapter: CliAdapter;
  selection?: SessionRuntimeSelection;
  home: string;
}): Promise<ResolvedSessionRuntime> {
  requireProjection(adapter);
  const { credentialSource, credentialSlug, model, reasoningEffort } = selection;
  if (!credentialSlug) return withNativeLogin({ ...nativeLogin, model: model || undefined, reasoningEffort });
  if (credentialSource === 'native') {
    throw new SessionRuntimeBindingError(
      'credential_selection_conflict',
      'Native runtime authentication cannot be combined with a vault credential',
    );
  }
  const ai = await resolveVault(adapter, home, credentialSlug, { model, reasoningEffort });
  return {
    binding: {
      version: 1,
      credential: { source: 'vault', credentialSlug, wireShape: ai.wireShape },
      model: ai.model || undefined,
      reasoningEffort: ai.reasoningEffort,
    },
    ai,
  };
}

/** What a Session has that was never given an AI access. */
export const nativeLogin: SessionRuntimeBinding = { version: 1, credential: { source: 'native' } };

/** What a stored binding stands for now; the binding itself stays as it is. */
export async function resolveSessionRuntimeBinding({
  adapter,
  cwd,
  binding = nativeLogin,
  home,
}: {
  adapter: CliAdapter;
  cwd: string;
  binding: SessionRuntimeBinding | undefined;
  home: string;
}): Promise<ResolvedSessionRuntime> {
  requireProjection(adapter);
  const { credential, model, reasoningEffort } = binding;
  if (credential.source === 'native') return withNativeLogin(binding);
  if (credential.source === 'vault') {
    const { credentialSlug, wireShape } = credential;
    return { binding, ai: await resolveVault(adapter, home, credentialSlug, { wireShape, model, reasoningEffort }) };
  }
  const provider = await adapter.readAiConfig?.(cwd).catch(() => undefined);
  if (provider === undefined) {
    throw new SessionRuntimeBindingError('workspace_binding_missing', 'The Workspace provider used by this Session is no longer available');
  }
  if (aiCredFingerprint(provider) !== credential.fingerprint) {
    throw new SessionRuntimeBindingError(
      'workspace_binding_changed',
      'The Workspace provider used by this Session changed; restore it or start a new Session',
    );
  }
  return { binding, ai: { ...provider, model: model ?? null, reasoningEffort } };
}

/**
 * To be called before a launch. An agent that registers its models takes a credential only together with a model; without one
 * it would go on with another account of its user, without a word to the owner.
 */
export function assertModelChosen({ capabilities, displayName }: CliAdapter, { binding, ai }: ResolvedSessionRuntime): void {
  const ownAccess = ai?.apiKey || ai?.baseUrl;
  if (!ownAccess || binding.model || capabilities.aiProvider?.modelRegistration === undefined) return;
  throw new Error(`${displayName} cannot use the credential of this Session without a model. Choose a model for the Session.`);
}

/**
 * Turns a wish for a change into the choice to make a new binding from. The model and the effort outlive a change of the
 * other one, but not a change of the credential.
 */
export function mergeSessionRuntimeSelection(
  { credential, model, reasoningEffort }: SessionRuntimeBinding,
  selection: SessionRuntimeSelection,
): SessionRuntimeSelection {
  const { credentialSource, credentialSlug } = selection;
  const current = credential.source === 'vault' ? credential.credentialSlug : undefined;
  if (credential.source === 'workspace' && !credentialSource && !credentialSlug) {
    throw new SessionRuntimeBindingError(
      'workspace_binding_changed',
      'Select native authentication or a vault credential before editing a legacy Workspace binding',
    );
  }
  const changed = (credentialSource === 'native' && credential.source !== 'native') || (!!credentialSlug && credentialSlug !== current);
  const slug = credentialSlug || current;
  return {
    ...(credentialSource || !slug ? { credentialSource: 'native' } : { credentialSlug: slug }),
    ...(!changed && { model, reasoningEffort }),
    ...selection,
  };
}

function requireProjection(adapter: CliAdapter): void {
  if (adapter.sessionRuntime !== undefined) return;
  throw new SessionRuntimeBindingError(
    'adapter_contract_missing',
    `Agent runtime "${adapter.id}" does not implement Session runtime projection`,
  );
}

function withNativeLogin(binding: SessionRuntimeBinding): ResolvedSessionRuntime {
  const { model, reasoningEffort } = binding;
  return { binding, ai: model || reasoningEffort ? { model: model ?? null, reasoningEffort } : null };
}

async function resolveVault(
  adapter: CliAdapter,
  home: string,
  slug: string,
  { model, ...overrides }: AiCredOverrides,
): Promise<WorkspaceAiCred> {
  const credentials = await readCredentials(home);
  const credential = ownValue(credentials, slug);
  if (credential === undefined) {
    throw new SessionRuntimeBindingError('credential_not_found', `Session credential "${slug}" is no longer available`);
  }
  // Without it, the agent would go on with another account of its user, or send that account's login to the credential's address.
  if (credential.authType === 'api-key' && !credential.apiKey?.trim()) {
    throw new SessionRuntimeBindingError(
      'credential_key_missing',
      `The key of credential "${slug}" is missing or can no longer be read. Enter it again in the settings.`,
    );
  }
  const choice = { ...overrides, model: model || resolveInjectionModel(credential) };
  const ai = credentialToWorkspaceAiCred(credential, adapter, choice, { slug, home });
  if (ai === undefined) {
    throw new SessionRuntimeBindingError('credential_incompatible', `Credential "${slug}" is not compatible with ${adapter.displayName}`);
  }
  return ai;
}

/** What others may see of a binding. */
export interface PublicSessionRuntime {
  credentialSource: SessionRuntimeBinding['credential']['source'];
  credentialSlug?: string;
  model?: string;
  reasoningEffort?: ModelReasoningEffort;
}

export const projectPublicSessionRuntime = ({ credential, model, reasoningEffort }: SessionRuntimeBinding): PublicSessionRuntime => ({
  credentialSource: credential.source,
  ...(credential.source === 'vault' && { credentialSlug: credential.credentialSlug }),
  ...filledMembers({ model, reasoningEffort }),
});
