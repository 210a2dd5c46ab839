import * as z from 'zod';
import { defineTool } from '../core/tool-center.ts';
import { listMarketVendors, setMarketVendor, type VendorOptions } from '../domain/market-data/vendors.ts';

export const createVendorTools = (options: VendorOptions) => ({
  listMarketVendors: defineTool({
    description: [
      'List the market-data vendors available for symbol search, each with its on/off state and a usage note (what it covers, symbol convention, search-language quirks).',
      "Reach for this FIRST when a marketSearchForResearch / searchBars comes up empty, or before working a market you haven't queried (CN A-shares, Taiwan, etc.) — it tells you which vendor covers it and how to address symbols. If the right vendor is off, turn it on with setMarketVendor; the change is live immediately, no restart.",
    ].join('\n\n'),
    inputSchema: z.object({}).meta({ examples: [{}] }),
    execute: async () => ({ vendors: await listMarketVendors(options) }),
  }),

  setMarketVendor: defineTool({
    description: [
      'Turn a market-data vendor on or off. Effective on the NEXT search — no restart.',
      'Use after listMarketVendors shows the vendor for the market you want is off — e.g. enable "twse" before searching Taiwan stocks by Chinese name, or "eastmoney" for CN A-shares. The always-on primary vendor (yfinance) cannot be toggled.',
    ].join('\n\n'),
    inputSchema: z
      .object({
        vendor: z.string().describe('Vendor id from listMarketVendors, e.g. "twse", "eastmoney"'),
        enabled: z.boolean().describe('true to turn on, false to turn off'),
      })
      .meta({ examples: [{ vendor: 'twse', enabled: true }] }),
    execute: ({ vendor, enabled }) => setMarketVendor(options, vendor, enabled),
  }),
});
