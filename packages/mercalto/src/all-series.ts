import { MarketDataError } from './market-data-error.ts';
import type { Row } from './provider.ts';

/** The answers of requests that ran at once, undefined for each that failed. Fails only when every one does, with the first one's error. */
export async function requireAnyAnswer<Answer>(requests: readonly Promise<Answer>[]): Promise<(Answer | undefined)[]> {
  const answers = await Promise.allSettled(requests);
  const failed = answers.find((answer) => answer.status === 'rejected');
  if (failed !== undefined && answers.every(({ status }) => status === 'rejected')) throw failed.reason;
  return answers.map((answer) => (answer.status === 'fulfilled' ? answer.value : undefined));
}

/** The rows of several series that are asked for at once. When some can't be had, the error has those of the others. */
export async function requireAllSeries<Name extends string, Answer>(
  names: readonly Name[],
  fetchOne: (name: Name, index: number) => Promise<Answer>,
  rowsOf: (answers: ReadonlyMap<Name, Answer>) => Row[],
): Promise<Row[]> {
  const answers = new Map<Name, Answer>();
  const failures: unknown[] = [];
  const settled = await Promise.allSettled(names.map(async (name, index) => [name, await fetchOne(name, index)] as const));
  for (const result of settled) {
    if (result.status === 'fulfilled') answers.set(...result.value);
    else failures.push(result.reason);
  }
  const rows = rowsOf(answers);
  const [failure] = failures;
  if (failures.length === 0) return rows;
  if (answers.size > 0 && failure instanceof MarketDataError) {
    failure.partial = { rows, missing: names.filter((name) => !answers.has(name)) };
  }
  throw failure;
}
