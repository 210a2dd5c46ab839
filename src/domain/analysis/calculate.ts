import { errorMessage } from '@corvask/base/error-code.ts';
import { arithmetic } from './arithmetic.ts';
import { fourDecimalsFrom, roundPrice } from './rounding.ts';

/** The value of an arithmetic expression, shown as a price is. */
export function calculate(expression: string): number {
  try {
    if (!/^[-+*/().\d\s]+$/.test(expression)) throw new Error('Invalid expression: only numbers and basic operators allowed');
    const result = evaluate(expression);
    if (!Number.isFinite(result)) throw new Error('Invalid calculation result');
    return roundResult(result);
  } catch (error) {
    throw new Error(`Calculation error: ${errorMessage(error)}`, { cause: error });
  }
}

/** Halves go up, as people count: 1.00005 is 1.0001, although the number lies a little below. Large numbers have no such places. */
function roundResult(result: number): number {
  if (Math.abs(result) < fourDecimalsFrom) return roundPrice(result);
  return Math.abs(result) < 2 ** 39 ? Math.round(result * 10_000) / 10_000 : result;
}

const precedence: Readonly<Record<string, number>> = { '(': 0, '+': 1, '-': 1, '*': 2, '/': 2, negate: 3 };

/** Keeps what is still to be done in a list, so that no depth of parentheses is too much. */
function evaluate(expression: string): number {
  const values: number[] = [];
  const waiting: string[] = [];
  const applyOperators = (least: number) => {
    while (waiting.length > 0 && precedence[waiting.at(-1)!]! >= least) {
      const operator = waiting.pop()!;
      const right = values.pop()!;
      values.push(operator === 'negate' ? -right : arithmetic[operator as keyof typeof arithmetic](values.pop()!, right));
    }
  };
  let afterValue = false;
  for (const [token] of expression.matchAll(/\d+\.?\d*|\.\d+|[^\s]/g)) {
    const isValue = /\d/.test(token);
    if (token === '.') throw new Error('A point without digits');
    if (afterValue && (isValue || token === '(')) throw new Error(`Missing operator before "${token}"`);
    if (!afterValue && ['*', '/', ')'].includes(token)) throw new Error(`Missing number before "${token}"`);
    if (isValue) values.push(Number(token));
    else if (token === '(') waiting.push(token);
    else if (token === ')') {
      applyOperators(1);
      if (waiting.pop() === undefined) throw new Error('Missing opening parenthesis');
    } else if (afterValue) {
      applyOperators(precedence[token]!);
      waiting.push(token);
    } else if (token === '-') waiting.push('negate');
    afterValue = isValue || token === ')';
  }
  if (values.length === 0 && waiting.length === 0) return NaN;
  if (!afterValue) throw new Error('Missing number at the end');
  applyOperators(1);
  if (waiting.length > 0) throw new Error('Missing closing parenthesis');
  return values[0]!;
}
