import * as z from 'zod';

const nerithId = z.string().min(1).describe('Contract ID (format: accountId|nativeKey, from searchContracts)');

export const optionResearchSchema = z.object({
  nerithId: nerithId.describe('Underlying stock contract ID (format: accountId|nativeKey, from searchContracts)'),
  expiry: z.string().optional().describe('Expiry YYYYMMDD or YYYYMM'),
  right: z.enum(['C', 'P']).optional().describe('Option right filter'),
  strikeMin: z.number().optional().describe('Lowest strike to include'),
  strikeMax: z.number().optional().describe('Highest strike to include'),
  limit: z.number().int().positive().optional().describe('Max contracts per page'),
  pageToken: z.string().optional().describe('nextPageToken of the previous page; keep the other filters as they were'),
});
export type OptionResearch = z.infer<typeof optionResearchSchema>;

export const orderBookSchema = z.object({
  nerithId,
  limit: z.number().int().positive().optional().describe('Levels per side (default 20)'),
});
export type OrderBookRequest = z.infer<typeof orderBookSchema>;
