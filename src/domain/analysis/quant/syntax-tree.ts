import type { Position } from './calc-error.ts';

export interface Program {
  type: 'program';
  bindings: Assign[];
  result: Expression;
}

export interface Assign {
  type: 'assign';
  name: string;
  value: Expression;
  pos: Position;
}

export type Operator = '+' | '-' | '*' | '/';

export interface Argument {
  /** Of a keyword argument. */
  name?: string;
  value: Expression;
}

export type Expression = { pos: Position } & (
  | { type: 'num'; value: number }
  | { type: 'str'; value: string }
  | { type: 'name'; id: string }
  | { type: 'unary'; op: '-'; operand: Expression }
  | { type: 'binary'; op: Operator; left: Expression; right: Expression }
  | { type: 'attr'; obj: Expression; name: string }
  | { type: 'index'; obj: Expression; index: Expression }
  | { type: 'call'; callee: string; args: Argument[] }
  | { type: 'list'; elements: Expression[] }
  | { type: 'dict'; entries: { key: string; value: Expression }[] }
);

export type Node<Type extends Expression['type']> = Extract<Expression, { type: Type }>;
