// An AI credential as an entry of opencode's configuration, and back.
import { asRecord } from '@corvask/base/is-record.ts';
import { isModelReasoningEffort, MODEL_REASONING_EFFORTS, type ModelReasoningEffort } from '#src/ai-providers/model-semantics.ts';
import { OFFICIAL_ENDPOINTS } from '#src/ai-providers/vendor-endpoints.ts';
import type { CredentialWireShape } from '#src/core/credential.ts';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';
import { isPositive, storedCred, type ForeignObject } from './agent-json.ts';

/**
 * Written beside the context window, because the credential holds no output limit to put there.
 */
const DEFAULT_OUTPUT_TOKENS = 16384;

/** What opencode speaks each wire with. */
const PACKAGES: Readonly<Record<CredentialWireShape, string>> = {
  anthropic: '@ai-sdk/anthropic',
  'google-generative-ai': '@ai-sdk/google',
  'openai-responses': '@ai-sdk/openai',
  'openai-chat': '@ai-sdk/openai-compatible',
};

/**
 * Builds the entry from whatever is known and leaves out the rest. The model's own effort goes
 * into `options`, and each selectable effort becomes a variant with options of the same form.
 * Variants are dropped only when `reasoning` is false; an unknown value keeps them.
 */
export function openCodeProvider(cred: Partial<WorkspaceAiCred>, name: string): ForeignObject {
  const { apiKey, model, wireShape = 'openai-chat', authMode, contextWindow, reasoning, reasoningEffort } = cred;
  const effort = (level: ModelReasoningEffort) => modelEffortOptions(wireShape, model ?? '', level);
  return {
    npm: PACKAGES[wireShape],
    name,
    options: {
      baseURL: endpoint(cred),
      ...(apiKey && { apiKey }),
      ...(apiKey && wireShape === 'anthropic' && authMode === 'bearer' && { headers: { Authorization: `Bearer ${apiKey}` } }),
    },
    ...(model && {
      models: {
        [model]: {
          name: model,
          ...(typeof reasoning === 'boolean' && { reasoning }),
          ...(reasoningEffort && { options: effort(reasoningEffort) }),
          ...(reasoning !== false && { variants: Object.fromEntries(MODEL_REASONING_EFFORTS.map((level) => [level, effort(level)])) }),
          ...(isPositive(contextWindow) && { limit: { context: contextWindow, output: DEFAULT_OUTPUT_TOKENS } }),
        },
      },
    }),
  };
}

/**
 * Always given, since opencode would otherwise take an address from the environment or fail. Its Anthropic client wants the
 * version in it, which all other clients add.
 */
function endpoint({ baseUrl, wireShape = 'openai-chat' }: Partial<WorkspaceAiCred>): string {
  // An empty or null address falls back to the official one as well, which `??` would not do for
  // an empty string.
  const address = baseUrl || OFFICIAL_ENDPOINTS[wireShape];
  return wireShape === 'anthropic' ? address.replace(/(?:\/v1)?\/*$/, '/v1') : address;
}

/**
 * Each wire has its own place for the effort, and `readModelEffort` looks in the same places. A
 * change to one needs the matching change to the other.
 */
function modelEffortOptions(wireShape: CredentialWireShape, model: string, effort: ModelReasoningEffort): ForeignObject {
  const off = effort === 'none';
  if (wireShape === 'anthropic') {
    if (off) return { thinking: { type: 'disabled' } };
    // Adaptive thinking is asked for only by model name; any other model on this wire gets the
    // effort alone.
    return { ...(/claude|fable/i.test(model) && { thinking: { type: 'adaptive' } }), effort };
  }
  if (wireShape === 'google-generative-ai') {
    // Switching off leaves out the level: `high` gives `includeThoughts: true` with
    // `thinkingLevel: 'high'`, while `none` gives only `includeThoughts: false`.
    return { thinkingConfig: { includeThoughts: !off, ...(!off && { thinkingLevel: effort }) } };
  }
  return { reasoningEffort: effort };
}

/**
 * Finds the effort that `modelEffortOptions` wrote. The configuration is a file that may hold
 * anything, so a value that is no known effort becomes undefined.
 */
function readModelEffort(wireShape: CredentialWireShape, options: ForeignObject): ModelReasoningEffort | undefined {
  let effort = options['reasoningEffort'];
  if (wireShape === 'google-generative-ai') effort = asRecord(options['thinkingConfig'])?.['thinkingLevel'];
  // `none` was never written as an effort on this wire, so it is recognised by the disabled
  // thinking.
  if (wireShape === 'anthropic') effort = asRecord(options['thinking'])?.['type'] === 'disabled' ? 'none' : options['effort'];
  return isModelReasoningEffort(effort) ? effort : undefined;
}

/** The credential behind an entry with one of its models; undefined when it holds nothing. */
export function readOpenCodeProvider(entry: ForeignObject, model: string | null): WorkspaceAiCred | undefined {
  const { baseURL: baseUrl, apiKey, headers } = asRecord(entry['options']) ?? {};
  // The package name tells the wire. An unknown or missing one counts as `openai-chat`, which is
  // also the default when writing.
  const wireShape = (Object.keys(PACKAGES) as CredentialWireShape[]).find((shape) => PACKAGES[shape] === entry['npm']) ?? 'openai-chat';
  const { limit, reasoning, options } = asRecord(asRecord(entry['models'])?.[model ?? '']) ?? {};
  const contextWindow = asRecord(limit)?.['context'];
  const cred = storedCred({ baseUrl, apiKey, headers, contextWindow, reasoning }, wireShape, model);
  // The effort is added afterwards, since it lies in the model's options in a form that depends on
  // the wire. Without a credential there is nothing to add it to.
  return cred && { ...cred, reasoningEffort: readModelEffort(wireShape, asRecord(options) ?? {}) };
}
