import { z } from 'zod';

/** From weakest to strongest; efforts taken out of a larger set keep this order. */
export const MODEL_REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const;
export type ModelReasoningEffort = (typeof MODEL_REASONING_EFFORTS)[number];

export const isModelReasoningEffort = (value: unknown): value is ModelReasoningEffort =>
  (MODEL_REASONING_EFFORTS as readonly unknown[]).includes(value);

const tokens = z.int().positive();
const effort = z.enum(MODEL_REASONING_EFFORTS);

/** What is known of a model; an absent field means that nobody told. */
export const modelSemanticsSchema = z.object({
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
