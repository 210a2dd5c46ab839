// The quant language: bindings, a line each, and one last line with the result. There is nothing else. For the usual
// things from other languages, the error says what to write instead.
import { CalcError, type Position } from './calc-error.ts';
import type { Argument, Assign, Expression, Operator, Program } from './syntax-tree.ts';
import { describeToken, tokenize, type Token, type TokenType } from './tokens.ts';

/**
 * Looked up only behind a finished expression. In `a if b`, the name a is complete, and `if`
 * stands where the line should end.
 */
const KEYWORDS = new Set(['if', 'else', 'elif', 'and', 'or', 'not', 'for', 'while', 'in', 'lambda']);
/**
 * Bounds the recursion of the parser. 200 brackets around a value are accepted; the 201st is an
 * error.
 */
const maxDepth = 200;

export const parse = (source: string): Program => new Parser(source).parseProgram();

/**
 * Recursive descent over a list of tokens. Each reading method starts at the first token of its
 * piece and leaves `#at` on the first token behind it. The first error is thrown and ends the
 * parse, so an instance is good for one script.
 */
class Parser {
  readonly #tokens: Token[];
  #at = 0;
  /** How deep the expression being read is nested; one that stands by itself is not. */
  #depth = -1;

  constructor(source: string) {
    // The whole source is split up first, so an error from the tokenizer comes before any error of
    // grammar.
    this.#tokens = tokenize(source);
  }

  parseProgram(): Program {
    const bindings: Assign[] = [];
    let result: Expression | undefined;
    this.#skipNewlines();
    while (!this.#is('eof')) {
      // Reached only if something follows a bare expression. The error points at that later line,
      // not at the expression.
      if (result !== undefined) {
        const message = 'Only the final line may be a bare result expression; earlier lines must be `name = ...` bindings';
        throw new CalcError('syntax', message, this.#peek().pos);
      }
      // It takes two tokens to tell `x = 1` from a result that begins with a name, such as `x +
      // 1`.
      if (this.#is('name') && this.#peek(1).type === '=') {
        const name = this.#next().value;
        const { pos } = this.#next();
        bindings.push({ type: 'assign', name, value: this.#parseExpr(), pos });
      } else {
        result = this.#parseExpr();
      }
      this.#endStatement();
    }
    if (result !== undefined) return { type: 'program', bindings, result };
    // Also reached by an empty script, as the loop then never runs.
    const { line } = this.#peek().pos;
    throw new CalcError('syntax', 'Script must end with a result expression (e.g. `sma(s.close, 50)`)', { line });
  }

  #endStatement(): void {
    const { type, value, pos } = this.#peek();
    if (type === 'name' && KEYWORDS.has(value)) {
      const message = `\`${value}\` is not supported — v2 is a pure expression language (no if/else/and/or/loops)`;
      const suggestion = 'Compute the values you need and compare them in your own reasoning, not inside the script.';
      throw new CalcError('reflex', message, pos, suggestion);
    }
    // A second expression on the same line fails here, since only a newline or the end may follow.
    if (type !== 'eof') this.#eat('newline');
    this.#skipNewlines();
  }

  /**
   * Products are the operands of sums, so `1 + 2 * 3` reads 2 * 3 as one operand. This is an arrow
   * function because it is handed on as a callback and must keep its `this`.
   */
  #parseExpr = (): Expression => this.#nested(() => this.#binary(['+', '-'], () => this.#binary(['*', '/'], this.#parseUnary)));

  #binary(operators: readonly TokenType[], operand: () => Expression): Expression {
    let left = operand();
    while (operators.includes(this.#peek().type)) {
      const op = this.#next().type as Operator;
      // What was read so far becomes the left side, so `10 - 4 - 3` means (10 - 4) - 3, which is 3
      // and not 9. The evaluator walks down these left sides in a loop.
      left = { type: 'binary', op, left, right: operand(), pos: left.pos };
    }
    return left;
  }

  #parseUnary = (): Expression => {
    if (!this.#is('-')) return this.#parsePostfix();
    const { pos } = this.#next();
    // The minus takes a value with all its attributes and indexes but no product: `-s.close[-1]`
    // negates the price, and `-2 * 3` is (-2) * 3. Each further minus counts as a level.
    return { type: 'unary', op: '-', operand: this.#nested(this.#parseUnary), pos };
  };

  /** A value with the attributes and indexes behind it. */
  #parsePostfix(): Expression {
    let obj = this.#parsePrimary();
    for (;;) {
      const { type, pos } = this.#peek();
      if (type === '.') {
        this.#next();
        const name = this.#eat('name');
        obj = { type: 'attr', obj, name: name.value, pos: name.pos };
      } else if (type === '[') {
        this.#next();
        const index = this.#parseExpr();
        // Asked before the closing bracket is required, so `s.close[0:5]` gets advice about slices
        // rather than a plain syntax error.
        if (this.#is(':')) throw slice(this.#peek().pos);
        this.#eat(']');
        obj = { type: 'index', obj, index, pos };
      } else if (type === '(') {
        // A call such as `sma(...)` is already consumed by `#parsePrimary`. A bracket found here
        // follows some other value, as in `s.close.rolling(50)`.
        const suggestion = 'Use the function form, e.g. `sma(s.close, 50)` instead of `s.close.rolling(50).mean()`';
        throw new CalcError('reflex', 'Method chaining is not supported here', pos, suggestion);
      } else {
        return obj;
      }
    }
  }

  #parsePrimary(): Expression {
    const { type, value, pos } = this.#next();
    if (type === 'num') return { type, value: Number(value), pos };
    if (type === 'str') return { type, value, pos };
    if (type === 'name') return this.#is('(') ? { type: 'call', callee: value, args: this.#arguments(), pos } : { type, id: value, pos };
    if (type === '[') return { type: 'list', elements: this.#panel(']', this.#parseExpr), pos };
    if (type === '{') return { type: 'dict', entries: this.#panel('}', () => this.#entry()), pos };
    if (type !== '(') throw new CalcError('syntax', `Unexpected ${describeToken(type, value)}`, pos);
    const inner = this.#parseExpr();
    this.#eat(')');
    // Brackets leave no node of their own; the shape of the tree alone keeps the grouping.
    return inner;
  }

  #arguments(): Argument[] {
    const args: Argument[] = [];
    this.#eat('(');
    // Only an empty list may close at once. After a comma another argument must follow, so `f(a,)`
    // is an error, unlike `[a,]`.
    while (args.length > 0 || !this.#is(')')) {
      const name = this.#is('name') && this.#peek(1).type === '=' ? this.#next().value : undefined;
      if (name !== undefined) this.#next();
      args.push({ ...(name !== undefined && { name }), value: this.#parseExpr() });
      if (!this.#is(',')) break;
      this.#next();
    }
    this.#eat(')');
    return args;
  }

  /** The entries of a list or dict, which may take several lines and end with a comma. */
  #panel<Entry>(end: TokenType, parseEntry: () => Entry): Entry[] {
    const entries: Entry[] = [];
    this.#skipNewlines();
    // Asked again after each comma, which is what permits a comma at the end.
    while (!this.#is(end)) {
      entries.push(parseEntry());
      this.#skipNewlines();
      if (!this.#is(',')) break;
      this.#next();
      this.#skipNewlines();
    }
    this.#eat(end);
    return entries;
  }

  #entry(): { key: string; value: Expression } {
    const { type, value, pos } = this.#next();
    if (type !== 'str' && type !== 'name' && type !== 'num') {
      throw new CalcError('syntax', `Dict key must be a string or name, got ${describeToken(type, value)}`, pos);
    }
    this.#eat(':');
    // The key is the text of the token, so a number written 1.0 stays "1.0".
    return { key: value, value: this.#parseExpr() };
  }

  /** Reads one level further in. Long chains such as "a + b + c" are no levels. */
  #nested(read: () => Expression): Expression {
    this.#depth += 1;
    if (this.#depth > maxDepth) throw new CalcError('syntax', `Nested deeper than ${maxDepth} levels`, this.#peek().pos);
    const expression = read();
    // Not reached when `read` throws, which does no harm because the error ends the parse.
    this.#depth -= 1;
    return expression;
  }

  /**
   * Past the end it keeps giving the last token, so looking ahead needs no check of the bounds.
   */
  #peek = (ahead = 0): Token => this.#tokens[Math.min(this.#at + ahead, this.#tokens.length - 1)]!;
  #is = (type: TokenType): boolean => this.#peek().type === type;

  #next(): Token {
    const token = this.#peek();
    this.#at += 1;
    return token;
  }

  #eat(type: TokenType): Token {
    const { type: found, value, pos } = this.#peek();
    if (found === type) return this.#next();
    throw new CalcError('syntax', `Expected ${describeToken(type)} but got ${describeToken(found, value)}`, pos);
  }

  #skipNewlines(): void {
    while (this.#is('newline')) this.#next();
  }
}

/**
 * Only builds the error; the caller throws it.
 */
const slice = (pos: Position) =>
  new CalcError(
    'reflex',
    'Slices are not supported',
    pos,
    'Use count= on bars(...) to limit the window; index a single value with [-1] / [-n].',
  );
