// The owner's settings: one JSON file a section under data/config. A file holds every field, defaults included.
import { parseDuration } from '@corvask/base/duration.ts';
import { DEFAULT_WEB_PORT } from '@corvask/base/web-port.ts';
import { TRADING_MODES } from '@corvask/guardian-runtime/trading-mode.ts';
import * as z from 'zod';
import { aiProviderSchema } from './credential.ts';
import { newsCollectorSchema } from './news-section.ts';

const positiveInteger = z.number().int().positive();
const anyValues = z.record(z.string(), z.unknown());

export const engineSchema = z.object({
  pairs: z.array(z.string()).min(1).prefault(['BTC/USD', 'ETH/USD', 'SOL/USD']),
  /** Milliseconds between two turns of the runtime's idle loop. */
  interval: positiveInteger.default(5000),
  port: positiveInteger.default(3000),
});

export const agentSchema = z.object({
  maxSteps: positiveInteger.default(20),
  /** Whether agents may push committed operations to the broker themselves. */
  allowAiTrading: z.boolean().default(false),
  /** Only in the file: the sealed word of the owner, without which it does not count. */
  allowedByOwner: z.unknown().optional(),
  claudeCode: z
    .object({
      allowedTools: z.array(z.string()).optional(),
      disallowedTools: z
        .array(z.string())
        .prefault([
          'Task',
          'TaskOutput',
          'AskUserQuestion',
          'TodoWrite',
          'NotebookEdit',
          'Skill',
          'EnterPlanMode',
          'ExitPlanMode',
          'mcp__claude_ai_Figma__*',
        ]),
      maxTurns: positiveInteger.default(20),
    })
    .prefault({}),
});

export const guardConfigSchema = z.object({ type: z.string(), options: anyValues.prefault({}) });

const noProvider = z.object({ type: z.literal('none') });

export const cryptoSchema = z.object({
  provider: z
    .discriminatedUnion('type', [
      z.looseObject({
        type: z.literal('ccxt'),
        exchange: z.string(),
        apiKey: z.string().optional(),
        apiSecret: z.string().optional(),
        password: z.string().optional(),
        sandbox: z.boolean().default(false),
        demoTrading: z.boolean().default(false),
        options: anyValues.optional(),
      }),
      noProvider,
    ])
    .prefault({ type: 'none' }),
  guards: z.array(guardConfigSchema).prefault([]),
});

export const securitiesSchema = z.object({
  provider: z
    .discriminatedUnion('type', [
      z.object({
        type: z.literal('alpaca'),
        apiKey: z.string().optional(),
        secretKey: z.string().optional(),
        paper: z.boolean().default(true),
      }),
      noProvider,
    ])
    .prefault({ type: 'none' }),
  guards: z.array(guardConfigSchema).prefault([]),
});

const marketProvider = z.string().default('yfinance');
const providerKey = z.string().optional();

export const marketDataSchema = z.object({
  enabled: z.boolean().default(true),
  /** The provider that each asset class uses by default. */
  providers: z.object({ equity: marketProvider, crypto: marketProvider, currency: marketProvider, commodity: marketProvider }).prefault({}),
  /** Equity vendors that are searched beside the default one. */
  extraVendors: z.array(z.string()).prefault([]),
  providerKeys: z
    .object({
      fred: providerKey,
      fmp: providerKey,
      eia: providerKey,
      bls: providerKey,
      nasdaq: providerKey,
      tradingeconomics: providerKey,
      econdb: providerKey,
      intrinio: providerKey,
      benzinga: providerKey,
      tiingo: providerKey,
      biztoc: providerKey,
    })
    .prefault({}),
  /** The reference-data hub; it is asked only once the owner has named its address. */
  hub: z.object({ enabled: z.boolean().default(true), baseUrl: z.string().default('') }).prefault({}),
});
export type MarketDataConfig = z.infer<typeof marketDataSchema>;

export const snapshotSchema = z.object({
  enabled: z.boolean().default(true),
  every: z
    .string()
    .trim()
    .refine((text) => parseDuration(text) !== null, 'Expected a positive duration such as "15m", "1h", or "2h15m"')
    .default('15m'),
});

export const tradingModeSchema = z.enum(TRADING_MODES);
export const keylessDataSourceSchema = z.enum(['binance', 'okx', 'bybit']);

export const tradingSchema = z.object({
  /** Without a mode it follows from whether there are accounts. */
  mode: tradingModeSchema.optional(),
  /** A duration or "off"; readers fall back to the default for any other text. */
  observeExternalOrdersEvery: z.string().default('15m'),
  keylessDataSources: z.array(keylessDataSourceSchema).prefault([]),
});

export const mcpSchema = z.object({ enabled: z.boolean().default(false), port: positiveInteger.default(3001) });

export const portsSchema = z.object({ web: positiveInteger.default(DEFAULT_WEB_PORT) });

export const toolsSchema = z.object({
  /** Tools that agents do not get to see. */
  disabled: z.array(z.string()).prefault([]),
});
export type ToolsConfig = z.infer<typeof toolsSchema>;

export const sectionSchemas = {
  engine: engineSchema,
  agent: agentSchema,
  crypto: cryptoSchema,
  securities: securitiesSchema,
  marketData: marketDataSchema,
  aiProvider: aiProviderSchema,
  snapshot: snapshotSchema,
  trading: tradingSchema,
  mcp: mcpSchema,
  ports: portsSchema,
  news: newsCollectorSchema,
  tools: toolsSchema,
};

export type SectionName = keyof typeof sectionSchemas;
export type ConfigSections = { [Name in SectionName]: z.infer<(typeof sectionSchemas)[Name]> };

export const sectionFiles: Record<SectionName, string> = {
  engine: 'engine.json',
  agent: 'agent.json',
  crypto: 'crypto.json',
  securities: 'securities.json',
  marketData: 'market-data.json',
  aiProvider: 'ai-provider-manager.json',
  snapshot: 'snapshot.json',
  trading: 'trading.json',
  mcp: 'mcp.json',
  ports: 'ports.json',
  news: 'news.json',
  tools: 'tools.json',
};

export const validSections = Object.keys(sectionSchemas) as SectionName[];
