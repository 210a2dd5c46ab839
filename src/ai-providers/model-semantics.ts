import { ownValue } from '@corvask/base/is-record.ts';
import * as z from 'zod';
import { MODEL_SEMANTICS_BY_VENDOR } from './model-facts.ts';

/** From weakest to strongest; efforts taken out of a larger set keep this order. */
export const MODEL_REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const;
export type ModelReasoningEffort = (typeof MODEL_REASONING_EFFORTS)[number];

export const isModelReasoningEffort = (value: unknown): value is ModelReasoningEffort =>
  (MODEL_REASONING_EFFORTS as readonly unknown[]).includes(value);

/** A number of tokens from a vendor's answer; undefined when it can't be one. */
export const asTokenCount = (value: unknown): number | undefined =>
  Number.isSafeInteger(value) && Number(value) > 0 ? Number(value) : undefined;

const tokens = z.int().positive();
const effort = z.enum(MODEL_REASONING_EFFORTS);

/** What is known of a model. An absent field is unknown. */
const modelSemanticsSchema = z.object({
  contextWindow: tokens.optional(),
  maxOutputTokens: tokens.optional(),
  reasoning: z
    .object({
      supported: z.boolean().optional(),
      mode: z.enum(['none', 'optional', 'adaptive', 'required']).optional(),
      /** What the model accepts, in its vendor's order. */
      efforts: z.array(effort).optional(),
      defaultEffort: effort.optional(),
      /** Reasoning is on by default although there are no efforts to choose from. */
      defaultEnabled: z.boolean().optional(),
      interleaved: z.boolean().optional(),
    })
    .optional(),
});
export type ModelSemantics = z.infer<typeof modelSemanticsSchema>;

/** One entry of every model list. */
export const discoveredModelSchema = z.object({
  id: z.string().min(1).max(512),
  label: z.string(),
  semantics: modelSemanticsSchema.optional(),
});
export type DiscoveredModel = z.infer<typeof discoveredModelSchema>;

/** The published facts of a vendor's model, by its exact id. */
export function resolveModelSemantics(vendor: string, model: string): ModelSemantics | null {
  const models = ownValue(MODEL_SEMANTICS_BY_VENDOR, vendor.trim());
  return (models && ownValue(models, model.trim())) ?? null;
}

/** Null when that is unknown. */
export function modelSupportsReasoning(semantics: ModelSemantics | null | undefined): boolean | null {
  const mode = semantics?.reasoning?.mode;
  return mode === undefined ? (semantics?.reasoning?.supported ?? null) : mode !== 'none';
}

/** Published facts with those of a live model list laid over them. */
export function mergeModelSemantics(
  fallback: ModelSemantics | null | undefined,
  discovered: ModelSemantics | null | undefined,
): ModelSemantics | undefined {
  if (!fallback && !discovered) return undefined;
  const merged = { ...fallback, ...discovered };
  const live = discovered?.reasoning;
  if (live?.supported === false || live?.mode === 'none') {
    return { ...merged, reasoning: { supported: false, mode: 'none', efforts: [] } };
  }
  const outdated = live?.supported === true && fallback?.reasoning?.mode === 'none';
  const reasoning = { ...(outdated ? undefined : fallback?.reasoning), ...live };
  if (reasoning.mode === 'none') reasoning.supported = false;
  if (reasoning.defaultEffort !== undefined && reasoning.efforts?.includes(reasoning.defaultEffort) === false) {
    delete reasoning.defaultEffort;
  }
  return fallback?.reasoning || live ? { ...merged, reasoning } : merged;
}
