import { MAX_SCRIPT } from '#src/core/size-limits.ts';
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

/** Numbers and characters of an answer, and how deep it may be nested. */
const maxContent = 1_000_000;
const maxDepth = 200;

/** Runs a script of the quant language. What is wrong with the script is a result; an indicator that cannot be computed throws. */
export async function runScript(script: string, { barService, precision, withDates }: ScriptOptions): Promise<ScriptResult> {
  const round = precision === undefined ? roundPrice : (value: number) => roundTo(value, precision);
  try {
    if (script.length > MAX_SCRIPT) throw new CalcError('syntax', `A script takes at most ${MAX_SCRIPT} characters, got ${script.length}`);
    const evaluator = new Evaluator(barService);
    const value = roundWithinLimits(await evaluator.run(parse(script)), round);
    const { dataRange, dates } = evaluator.sources();
    return { value, dataRange, ...(withDates && { dates }) };
  } catch (error) {
    if (error instanceof CalcError) return { error: error.diagnostic };
    throw error;
  }
}

/** Rounds the result, and refuses one that is too large: through names that repeat lists, a few lines can make more than memory holds. */
function roundWithinLimits(value: PlainValue, round: (value: number) => number): PlainValue {
  let room = maxContent;
  const useRoom = (size: number, depth: number) => {
    room -= size;
    if (room < 0 || depth > maxDepth) throw new CalcError('type', 'The result is too large — return fewer values, or fewer at a time');
  };
  const roundOne = (one: PlainValue, depth: number): PlainValue => {
    useRoom(typeof one === 'string' ? one.length : 1, depth);
    if (typeof one === 'number') return round(one);
    if (typeof one === 'string') return one;
    if (Array.isArray(one)) return one.map((entry) => roundOne(entry, depth + 1));
    const entries = Object.entries(one).map(([key, entry]) => {
      useRoom(key.length, depth);
      return [key, roundOne(entry, depth + 1)] as const;
    });
    return Object.fromEntries(entries);
  };
  return roundOne(value, 0);
}
