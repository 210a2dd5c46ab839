import type { Row } from '@corvask/mercalto/provider.ts';
import { MarketDataError } from '@corvask/mercalto/market-data-error.ts';
import * as z from 'zod';
import { defineTool, type Tool } from '../core/tool-center.ts';
import type { FindSymbol } from '../domain/market-data/symbol-finder.ts';

/** A tool with one example of its input. Of several series it gives those that came, and says what is missing. */
export const researchTool = <Shape extends z.ZodRawShape>(
  description: string,
  fields: Shape,
  example: Record<string, unknown>,
  ask: (input: z.output<z.ZodObject<Shape>>) => unknown,
): Tool =>
  defineTool({
    description,
    inputSchema: z.object(fields).meta({ examples: [example] }),
    async execute(input) {
      try {
        return await ask(input);
      } catch (error) {
        if (!(error instanceof MarketDataError) || error.partial === undefined) throw error;
        const { rows, missing } = error.partial;
        return { warning: `Without ${missing.join(', ')}: ${error.message}`, rows };
      }
    },
  });

type CompanyFields = { symbol: z.ZodString | z.ZodOptional<z.ZodString> };

/** Tools on one company or fund, which may be called by its name; the answer then tells what was found. */
export const companyTool =
  (findSymbol: FindSymbol) =>
  <Shape extends z.ZodRawShape & CompanyFields>(
    description: string,
    fields: Shape,
    example: Record<string, unknown>,
    ask: (input: z.output<z.ZodObject<Shape>>) => unknown,
  ): Tool =>
    researchTool(description, fields, example, async (input) => {
      const { symbol: text = '' } = input as { symbol?: string };
      if (text.trim() === '') return ask(input);
      const { symbol, name } = await findSymbol(text);
      const answer = await ask({ ...input, symbol });
      return name === undefined
        ? answer
        : { company: `${name} (${symbol})`, ...(Array.isArray(answer) ? { rows: answer } : Object(answer)) };
    });

/** The first provider has more data, but needs a key. */
export const fmpElseYfinance = (ask: (provider: string) => Promise<Row[]>): Promise<Row[]> => ask('fmp').catch(() => ask('yfinance'));

export const wholeNumber = z.number().int().min(1);
