import { hash } from 'node:crypto';
import { CodedError } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';

/** JSON that is the same whatever order the members were set in. */
export function stableStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableStringify).join(',')}]`;
  if (value instanceof Map) return stableStringify(Object.fromEntries(value));
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null';
  const members = Object.keys(value)
    .filter((name) => value[name] !== undefined)
    .toSorted()
    .map((name) => `${JSON.stringify(name)}:${stableStringify(value[name])}`);
  return `{${members.join(',')}}`;
}

/** Names a plan by everything that it was made from, so that only what was reviewed is applied. */
export const digestPlan = (inputs: unknown): string => hash('sha256', stableStringify(inputs));

export class PlanError<Code extends string, Plan> extends CodedError<Code> {
  /** As it is now, when the refusal is about a plan. */
  readonly plan: Plan | undefined;
  constructor(code: Code, message: string, plan?: Plan) {
    super(code, message);
    this.plan = plan;
  }
}
