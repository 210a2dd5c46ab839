import {
  CORRELATION,
  AVERAGE,
  EMA,
  HIGHEST,
  LOWEST,
  MAX,
  MEDIAN,
  MIN,
  ROC,
  SLOPE,
  SMA,
  STDEV,
  SUM,
  ZSCORE,
} from '../indicator/statistics.ts';
import { ATR, BBANDS, MACD, MFI, OBV, RSI, RVOL, VWAP } from '../indicator/technical.ts';
import { CalcError } from './calc-error.ts';
import { Column, type PlainValue, type Value } from './values.ts';

interface BuiltIn {
  /** Takes the columns, then the numbers. */
  run: (...args: never[]) => PlainValue;
  /** How many columns it takes. */
  columns: number;
  /** The index of the column whose length counts as the number of bars; the first when absent. */
  countedColumn?: number;
  /** The numbers behind the columns: how many must be given, and what the others are when they are not. */
  numbers?: number;
  defaults?: readonly (number | undefined)[];
  /** How many bars these numbers need. */
  bars?: (...numbers: number[]) => number;
  /** Which of the numbers is no count of bars. */
  factor?: number;
  /** Compares two columns moment by moment, and they may come from markets that are open on other days. */
  isPaired?: boolean;
}

const barsForPeriod = (n = 0) => n;
const barsWithSkipped = (n = 0, skipped = 0) => n + skipped;
const barsForChanges = (n = 0) => n + 1;

/** In the order in which a misspelt name is compared with them. */
export const FUNCTIONS: ReadonlyMap<string, BuiltIn> = new Map<string, BuiltIn>([
  ['sma', { run: SMA, columns: 1, numbers: 1, bars: barsForPeriod }],
  ['ema', { run: EMA, columns: 1, numbers: 1, bars: barsForPeriod }],
  ['stdev', { run: STDEV, columns: 1 }],
  ['max', { run: MAX, columns: 1 }],
  ['min', { run: MIN, columns: 1 }],
  ['sum', { run: SUM, columns: 1 }],
  ['average', { run: AVERAGE, columns: 1 }],
  ['rsi', { run: RSI, columns: 1, defaults: [14], bars: barsForChanges }],
  ['bbands', { run: BBANDS, columns: 1, numbers: 1, defaults: [2], bars: barsForPeriod, factor: 1 }],
  ['macd', { run: MACD, columns: 1, numbers: 3, bars: (_fast, slow = 0, signal = 0) => slow + signal }],
  ['atr', { run: ATR, columns: 3, countedColumn: 2, numbers: 1, bars: barsForChanges }],
  ['rvol', { run: RVOL, columns: 1, defaults: [20], bars: barsForChanges }],
  ['obv', { run: OBV, columns: 2 }],
  ['mfi', { run: MFI, columns: 4, countedColumn: 2, defaults: [14], bars: barsForChanges }],
  ['vwap', { run: VWAP, columns: 4 }],
  ['median', { run: MEDIAN, columns: 1 }],
  ['roc', { run: ROC, columns: 1, numbers: 1, bars: barsForChanges }],
  ['zscore', { run: ZSCORE, columns: 1, defaults: [undefined], bars: barsForPeriod }],
  ['slope', { run: SLOPE, columns: 1, numbers: 1, bars: barsForPeriod }],
  ['correlation', { run: CORRELATION, columns: 2, isPaired: true }],
  ['highest', { run: HIGHEST, columns: 1, numbers: 1, defaults: [undefined], bars: barsWithSkipped }],
  ['lowest', { run: LOWEST, columns: 1, numbers: 1, defaults: [undefined], bars: barsWithSkipped }],
]);

/** To be asked before the arguments are computed: each may fetch bars. */
export function checkArity(name: string, { columns, numbers = 0, defaults = [] }: BuiltIn, argumentCount: number, line: number): void {
  const fewest = columns + numbers;
  const most = fewest + defaults.length;
  if (argumentCount >= fewest && argumentCount <= most) return;
  const expected = fewest === most ? fewest : `${fewest}-${most}`;
  throw new CalcError('arity', `${name} expects ${expected} argument${most === 1 ? '' : 's'}, got ${argumentCount}`, { line });
}

/** Checks the arguments one after another, then whether there are enough bars, and computes. */
export function callFunction(name: string, builtIn: BuiltIn, args: readonly Value[], line: number): PlainValue {
  const { run, columns, countedColumn = 0, numbers = 0, defaults = [], bars, factor, isPaired } = builtIn;
  const fail = (kind: 'type' | 'insufficient-bars', message: string) => new CalcError(kind, `${name}${message}`, { line });
  const series: (readonly number[])[] = [];
  const numberArguments: number[] = [];
  for (const [i, arg] of args.entries()) {
    if (i < columns) {
      if (!(arg instanceof Column)) throw fail('type', ` arg ${i + 1} must be a series column (e.g. s.close)`);
      series.push(arg.values);
    } else {
      if (typeof arg !== 'number') throw fail('type', ` arg ${i + 1} must be a number`);
      numberArguments.push(arg);
    }
  }
  const [first, second] = args;
  if (isPaired && first instanceof Column && second instanceof Column) {
    series.splice(0, 2, ...first.pairedWith(second));
    const common = series[0]!.length;
    if (common < 2) throw fail('insufficient-bars', ` needs 2 bars of the same moment, and the two series have ${common} in common`);
  }
  for (const [i, number] of numberArguments.entries()) {
    // A z-score over 0 values is one over all.
    const isCount = (Number.isInteger(number) && number > 0) || (number === 0 && run === ZSCORE);
    if (i !== factor && !isCount) throw fail('type', ` arg ${columns + i + 1} must be a positive whole number`);
  }
  const all = [...numberArguments, ...defaults.slice(numberArguments.length - numbers)];
  const needed = bars?.(...(all as number[])) ?? 0;
  const length = series[countedColumn]?.length ?? 0;
  if (length < needed) {
    const advice = 'Raise count= on bars(...) or shorten the period.';
    throw fail('insufficient-bars', `(period=${needed}) needs ≥${needed} bars, but the series has ${length}. ${advice}`);
  }
  return (run as (...args: unknown[]) => PlainValue)(...series, ...all);
}
