import { exchangeClass } from '@corvask/uta-broker-ccxt/exchange-library.ts';
import * as z from 'zod';

/** An empty form field is none. */
const key = z
  .string()
  .transform((text) => text.trim() || undefined)
  .optional();

/** A key file has its line breaks written out as "\n". */
const secretKey = key.transform((text) => text?.replaceAll(String.raw`\n`, '\n'));

export const configSchema = z.object({
  exchange: z.string().refine((id) => exchangeClass(id) !== undefined, 'is no exchange that this engine knows'),
  /** Either flag means play money, by whatever way the exchange has. */
  sandbox: z.boolean().default(false),
  demoTrading: z.boolean().default(false),
  apiKey: key,
  secret: secretKey,
  password: key,
  walletAddress: key,
  privateKey: secretKey,
  /** Public data only. */
  keyless: z.boolean().default(false),
});
export type ExchangeSettings = z.output<typeof configSchema>;
