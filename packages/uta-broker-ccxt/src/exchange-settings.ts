import { exchanges } from 'ccxt';
import * as z from 'zod';

/** An empty form field is none. */
const key = z
  .string()
  .transform((text) => text.trim() || undefined)
  .optional();

export const configSchema = z.object({
  exchange: z.string().refine((id) => Object.hasOwn(exchanges, id), 'is no exchange that this engine knows'),
  /** Either flag means play money, by whatever way the exchange has. */
  sandbox: z.boolean().default(false),
  demoTrading: z.boolean().default(false),
  apiKey: key,
  secret: key,
  password: key,
  walletAddress: key,
  privateKey: key,
  /** Public data only. */
  keyless: z.boolean().default(false),
});
export type ExchangeSettings = z.output<typeof configSchema>;
