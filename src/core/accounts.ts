import { z } from 'zod';
import { guardConfigSchema } from './config-sections.ts';

/** One broker account. `presetConfig` holds what the owner filled in for the preset, its keys among them. */
export const utaConfigSchema = z
  .object({
    id: z.string(),
    label: z.string().optional(),
    presetId: z.string(),
    enabled: z.boolean().default(true),
    guards: z.array(guardConfigSchema).prefault([]),
    presetConfig: z.record(z.string(), z.unknown()).prefault({}),
    /** A throwaway account: gone, with its trading data, at the next start of the trading service. */
    ephemeral: z.boolean().optional(),
    /** Public data only: no balances, no positions, no orders. */
    keyless: z.boolean().default(false),
    readOnly: z.boolean().default(false),
    /** Whether the account serves as a source of market data. */
    asVendor: z.boolean().default(true),
    editable: z.boolean().default(true),
  })
  .refine(({ ephemeral, presetId }) => ephemeral !== true || presetId === 'mock-simulator', {
    path: ['ephemeral'],
    message: 'ephemeral: true is only allowed on mock-simulator UTAs (would destroy real broker history at next boot)',
  });
export type UTAConfig = z.infer<typeof utaConfigSchema>;

export const utasFileSchema = z.array(utaConfigSchema);
