import * as z from 'zod';

/** Never empty: the library would look for a missing one in the environment, and trade on whatever account that belongs to. */
const key = z.string().trim().min(1);

export const configSchema = z.object({
  /** Real money must be asked for. */
  paper: z.boolean().default(true),
  apiKey: key,
  apiSecret: key,
});
export type AlpacaSettings = z.output<typeof configSchema>;
