/*
 * Computes the value of a parsed script. Bindings are evaluated in order and stored by name, then
 * the result expression is evaluated and must come out as a plain value. Calls to `bars` fetch
 * series through the bar service and record them, and the other functions work on columns of those
 * series. What was recorded can be read with `sources()` after `run()`. Use a new instance for
 * each script, since names and fetched series stay in it.
 */
import { errorMessage } from '@corvask/base/error-code.ts';
import { turn } from '@corvask/base/turns.ts';
import type { BarMeta, BarSeries, BarService } from '../../market-data/bars/bar.ts';
import { arithmetic } from '../arithmetic.ts';
import { CalcError } from './calc-error.ts';
import { callFunction, checkArity, FUNCTIONS } from './functions.ts';
import { nearestName } from './nearest-name.ts';
import type { Expression, Node, Program } from './syntax-tree.ts';
import { asNum, asStr, Column, isPlain, Series, SERIES_COLUMNS, type PlainValue, type Value } from './values.ts';

/**
 * Counts the entries of one list or dict; a nested one has its own count.
 */
const MAX_PANEL = 200;

/** One run of a script. Nothing of it is kept. */
export class Evaluator {
  readonly #barService: Pick<BarService, 'getBars'>;
  readonly #names = new Map<string, Value>();
  /** By bar id and interval. */
  readonly #fetched = new Map<string, Map<string, BarSeries>>();

  constructor(barService: Pick<BarService, 'getBars'>) {
    this.#barService = barService;
  }

  async run({ bindings, result }: Program): Promise<PlainValue> {
    // A name is stored after its value is computed, so `x = x + 1` fails unless an earlier line
    // defined x. A binding that fails ends the run even if the result does not use it.
    for (const { name, value } of bindings) this.#names.set(name, await this.#evalExpr(value));
    const value = await this.#evalExpr(result);
    if (isPlain(value)) return value;
    const kind = value instanceof Column ? 'a series column' : 'a series';
    const advice = 'reduce it with [-1] or an indicator (e.g. sma(s.close, 50)), or return a panel like { "1h": rsi(s.close, 14) }';
    throw new CalcError('type', `The result is ${kind}, not a value — ${advice}`, { line: result.pos.line });
  }

  /** Where the numbers came from, by bar id; by "barId@interval" for one that was fetched at several. */
  sources(): { dataRange: Record<string, BarMeta>; dates: Record<string, string[]> } {
    // With "1d" alone the key is the bar id. Once "1h" was fetched too, both get the longer form,
    // so neither overwrites the other.
    const all = Array.from(this.#fetched, ([barId, intervals]) =>
      Array.from(intervals, ([interval, series]) => ({ key: intervals.size === 1 ? barId : `${barId}@${interval}`, interval, ...series })),
    ).flat();
    return {
      dataRange: Object.fromEntries(all.map(({ key, meta, interval }) => [key, { ...meta, interval }])),
      dates: Object.fromEntries(all.map(({ key, bars }) => [key, bars.map(({ date }) => date)])),
    };
  }

  /** Goes down a chain such as "a + b - c" or "s.close[-1]" in a loop: it may be as long as the script. */
  async #evalExpr(expression: Expression): Promise<Value> {
    await turn();
    // Links are collected from the outside in and applied from the inside out. For `10 - 4 - 3`
    // the chain holds "- 3" and then "- 4", and the start is 10; reversed, it gives 6 and then 3.
    const chain = [];
    let start = expression;
    while (start.type === 'binary' || start.type === 'attr' || start.type === 'index') {
      chain.push(start);
      start = start.type === 'binary' ? start.left : start.obj;
    }
    let value = await this.#evaluateStart(start);
    for (const link of chain.toReversed()) value = await this.#evaluateStep(value, link);
    return value;
  }

  async #evaluateStart(node: Exclude<Expression, Node<'binary' | 'attr' | 'index'>>): Promise<Value> {
    switch (node.type) {
      case 'num':
      case 'str':
        return node.value;
      case 'name':
        return this.#valueOfName(node);
      case 'unary':
        return -asNum(await this.#evalExpr(node.operand), '-', node.pos.line);
      case 'call':
        // `bars` is handled apart because it needs the bar service and takes named arguments,
        // which the functions in FUNCTIONS refuse.
        return node.callee === 'bars' ? this.#evalBars(node) : this.#evalFunction(node);
      case 'list':
        return this.#panel(node, node.elements);
      default: {
        const values = await this.#panel(
          node,
          node.entries.map(({ value }) => value),
        );
        // When a key occurs twice the last value wins, though both were evaluated and counted.
        return Object.fromEntries(node.entries.map(({ key }, i) => [key, values[i]!]));
      }
    }
  }

  async #evaluateStep(value: Value, node: Node<'binary' | 'attr' | 'index'>): Promise<Value> {
    const { line } = node.pos;
    if (node.type === 'attr') return columnOf(value, node);
    if (node.type === 'index') return valueAt(value, asNum(await this.#evalExpr(node.index), '[]', line), node);
    // The left side is checked before the right one is evaluated, so a wrong type there stops the
    // run before the right side can fetch bars.
    const left = asNum(value, node.op, line);
    const right = asNum(await this.#evalExpr(node.right), node.op, line);
    // Without this, the script would go on with Infinity or NaN instead of failing.
    if (node.op === '/' && right === 0) throw new CalcError('type', 'Division by zero', { line });
    return arithmetic[node.op](left, right);
  }

  #valueOfName({ id, pos }: Node<'name'>): Value {
    const value = this.#names.get(id);
    // Compares with undefined because 0 is a valid value of a name.
    if (value !== undefined) return value;
    const declared = [...this.#names.keys()];
    const message = `"${id}" is not defined. Declared: [${declared.join(', ') || 'none'}]`;
    throw new CalcError('undeclared-name', message, pos, didYouMean(id, declared));
  }

  async #panel({ pos: { line } }: Expression, entries: readonly Expression[]): Promise<PlainValue[]> {
    // Checked before evaluation, so that an oversized panel fetches nothing.
    if (entries.length > MAX_PANEL) {
      throw new CalcError('type', `A panel takes at most ${MAX_PANEL} entries, got ${entries.length}`, { line });
    }
    const values: PlainValue[] = [];
    // One after another, so the error reported is that of the first bad entry and later entries
    // are not evaluated.
    for (const entry of entries) {
      const value = await this.#evalExpr(entry);
      if (!isPlain(value)) {
        const message = 'A panel entry must be a single value — reduce a series with [-1] or an indicator (e.g. sma(s.close, 50))';
        throw new CalcError('type', message, { line: entry.pos.line });
      }
      values.push(value);
    }
    return values;
  }

  async #evalFunction({ callee, args, pos }: Node<'call'>): Promise<Value> {
    const builtIn = FUNCTIONS.get(callee);
    if (builtIn === undefined) {
      throw new CalcError('unknown-function', `Unknown function "${callee}"`, pos, didYouMean(callee, [...FUNCTIONS.keys(), 'bars']));
    }
    if (args.some(({ name }) => name !== undefined)) {
      throw new CalcError('type', `${callee}(...) takes positional arguments only`, pos);
    }
    // Stands before the arguments are evaluated, so a call with the wrong number of them causes no
    // fetch.
    checkArity(callee, builtIn, args.length, pos.line);
    // Arguments are evaluated concurrently, but the values keep the order in which they were
    // written. If several fail, the first failure to occur is reported.
    const values = await Promise.all(args.map(({ value }) => this.#evalExpr(value)));
    return callFunction(callee, builtIn, values, pos.line);
  }

  async #evalBars({ args, pos }: Node<'call'>): Promise<Series> {
    // Takes the first two arguments without a name, wherever the named ones stand among them.
    const [idArg, intervalArg] = args.filter(({ name }) => name === undefined);
    if (idArg === undefined || intervalArg === undefined) {
      const suggestion = 'e.g. bars("alpaca-paper|AAPL", "1d", count=250)';
      throw new CalcError('arity', 'bars(barId, interval, ...) needs a barId and an interval', pos, suggestion);
    }
    // Of an option given twice the last one counts, and the earlier one is not even evaluated. An
    // absent option gives undefined.
    const option = async <T>(name: string, convert: (value: Value, context: string, line: number) => T, context: string) => {
      const arg = args.findLast((given) => given.name === name);
      return arg && convert(await this.#evalExpr(arg.value), context, pos.line);
    };
    const barId = asStr(await this.#evalExpr(idArg.value), 'bars arg 1', pos.line);
    const interval = asStr(await this.#evalExpr(intervalArg.value), 'bars arg 2', pos.line);
    const count = await option('count', asNum, 'count');
    const asOf = await option('asOf', asStr, 'asOf arg 1');
    const start = await option('start', asStr, 'start arg 1');
    const end = await option('end', asStr, 'end arg 1');
    const asset = await option('asset', asStr, 'asset arg 1');

    // Failures of the fetch become 'data-source' errors here, which tells the agent that the
    // script itself is not to blame.
    const series = await this.#barService
      .getBars({ barId, assetClass: asset || undefined }, { interval, count, asOf, start, end })
      .catch((error) => {
        const detail = errorMessage(error);
        throw new CalcError('data-source', `bars("${barId}") failed: ${detail}`, pos, barFetchSuggestion(detail));
      });
    // Filed under the id that the service reports, which is the one `sources()` shows. Fetching
    // the same id and interval again replaces the earlier series.
    if (series.meta.barId) {
      // Nothing is awaited between reading and storing the inner map. Concurrent calls for one id
      // at two intervals therefore both end up in it.
      const intervals = this.#fetched.get(series.meta.barId) ?? new Map<string, BarSeries>();
      this.#fetched.set(series.meta.barId, intervals.set(interval, series));
    }
    // Comes after the recording, so `sources()` also knows a fetch that returned no bars.
    if (series.bars.length === 0) throw new CalcError('insufficient-bars', `bars("${barId}", "${interval}") returned no data`, pos);
    return new Series(series);
  }
}

function columnOf(value: Value, { name, pos }: Node<'attr'>): Column {
  if (!(value instanceof Series)) {
    const suggestion = name === 'iloc' ? 'use [-1] for the latest value' : undefined;
    throw new CalcError('type', `".${name}" is only valid on a bars(...) series`, pos, suggestion);
  }
  // Finding the name in the list, rather than reading it as a property, limits scripts to the
  // listed columns.
  const field = SERIES_COLUMNS.find((column) => column === name);
  if (field !== undefined) return new Column(value, field);
  throw new CalcError('reflex', `Unknown series column ".${name}"`, pos, `columns are: ${SERIES_COLUMNS.join(', ')}`);
}

/** Below 0 it counts from the newest. */
function valueAt(value: Value, index: number, { pos }: Node<'index'>): number {
  const { line } = pos;
  // Must come before `at()`, which would cut 1.5 down to 1 without complaint.
  if (!Number.isInteger(index)) throw new CalcError('type', 'Index must be an integer', { line });
  if (typeof value === 'number') {
    const suggestion =
      'Indicators (sma/ema/rsi/…) already return the latest value — drop the [-1]. Only raw columns like s.close are series.';
    throw new CalcError('reflex', 'Cannot index a scalar', pos, suggestion);
  }
  if (!(value instanceof Column)) throw new CalcError('type', 'Indexing is only valid on a series column (e.g. s.close[-1])', pos);
  // With three values, 0 and -3 both give the oldest and -1 the newest; 3 and -4 give undefined
  // and end in the error below.
  const found = value.values.at(index);
  if (found !== undefined && index < value.values.length) return found;
  throw new CalcError('insufficient-bars', `Index ${index} out of range — the series has ${value.values.length} bars`, { line });
}

function didYouMean(name: string, candidates: string[]): string | undefined {
  // Without a near candidate this is undefined, and CalcError then leaves the suggestion out.
  const nearest = nearestName(name, candidates);
  return nearest && `did you mean "${nearest}"?`;
}

/** What to do about a source that failed. Its own words tell what kind of failure it was. */
function barFetchSuggestion(detail: string): string {
  // Tested first, so a message that mentions both a proxy and 429 gets the advice to wait. 429
  // must stand by itself: 14290 does not match.
  if (/^RATE_LIMITED:|rate[^]?limit|too many requests|\b429\b/i.test(detail)) {
    return 'Not a script error — the data source throttled/blocked this client. Wait a few minutes and retry, or switch source (an "fmp|<symbol>" barId if an FMP key is set, or a connected broker barId).';
  }
  if (/^NETWORK_UNREACHABLE:|cannot reach|unreachable|\bDNS\b|proxy/i.test(detail)) {
    return 'Not a script error — the data source was unreachable from this network. Do not retry blindly; try a different source, or surface the network/VPN issue to the user.';
  }
  return 'Not a script error in the math — check the barId is one returned by searchBars/searchContracts (vendor barIds also need asset=). If the source genuinely has no data for this symbol/interval, try another source.';
}
