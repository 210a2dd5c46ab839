import type { BarMeta, BarService } from '../../market-data/bars/bar.ts';
import { roundPrice, roundTo } from '../rounding.ts';
import { CalcError, type CalcDiagnostic } from './calc-error.ts';
import { Evaluator } from './evaluator.ts';
import { parse } from './parser.ts';
import type { PlainValue } from './values.ts';

export type ScriptResult =
  | { value: PlainValue; dataRange: Record<string, BarMeta>; dates?: Record<string, string[]> }
  | { error: CalcDiagnostic };

export interface ScriptOptions {
  barService: Pick<BarService, 'getBars'>;
  /** Decimal places; without it as many as a price of that size needs. */
  precision?: number | undefined;
  withDates?: boolean | undefined;
}

/** Runs a script of the quant language. What is wrong with the script is a result; an indicator that cannot be computed throws. */
export async function runScript(script: string, { barService, precision, withDates }: ScriptOptions): Promise<ScriptResult> {
  const round = precision === undefined ? roundPrice : (value: number) => roundTo(value, precision);
  try {
    const evaluator = new Evaluator(barService);
    const value = roundAll(await evaluator.run(parse(script)), round);
    const { dataRange, dates } = evaluator.sources();
    return { value, dataRange, ...(withDates && { dates }) };
  } catch (error) {
    if (error instanceof CalcError) return { error: error.diagnostic };
    throw error;
  }
}

function roundAll(value: PlainValue, round: (value: number) => number): PlainValue {
  if (typeof value === 'number') return round(value);
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map((entry) => roundAll(entry, round));
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, roundAll(entry, round)]));
}
