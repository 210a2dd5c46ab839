// For tests: what an agent program does, as a list. A line that it does not expect ends it, and shows on its standard error.
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { isRecord } from '@corvask/base/is-record.ts';

export type Line = Record<string, unknown>;

export type CliStep =
  /** The next line that it is sent has at least these members. */
  | { expect: Line }
  /** Writes a line. In it a text such as "$.params.threadId" stands for that member of the line that came last. */
  | { answer: Line }
  /** From here on, each line like this gets that answer, and counts as expected. */
  | { whenever: Line; answer: Line }
  /** Writes a text as it stands. */
  | { print: string }
  | { warn: string }
  | { wait: number }
  | { exit: number | NodeJS.Signals }
  /** For processes: closes the standard input or output, takes no notice of SIGTERM, or leaves a child that holds the pipes. */
  | { act: 'close-input' | 'close-output' | 'ignore-sigterm' | 'leave-child' };

export type CliAct = Extract<CliStep, { act: unknown }>['act'];
export const BROKEN_SCRIPT = 64;

interface Stage {
  input: Readable;
  output: Writable;
  errors: Writable;
  /** Told of every line that comes in. */
  received: (line: Line) => void;
  act: (what: CliAct) => void;
}

/** Plays the steps. After the last one the program stays until its input ends. Gives its exit code or the signal that ends it. */
export async function playSteps(
  steps: readonly CliStep[],
  { input, output, errors, received, act }: Stage,
): Promise<number | NodeJS.Signals> {
  const standing: { whenever: Line; answer: Line }[] = [];
  const lines = linesOf(input);
  const say = (answer: Line, to: Line) => output.write(`${JSON.stringify(filledIn(answer, to))}\n`);
  let last: Line = {};
  /** The next line that no standing answer takes. */
  const next = async (): Promise<Line | undefined> => {
    for (;;) {
      const { value, done } = await lines.next();
      if (done) return undefined;
      last = JSON.parse(value) as Line;
      received(last);
      const step = standing.find(({ whenever }) => matches(last, whenever));
      if (step === undefined) return last;
      say(step.answer, last);
    }
  };
  for (const step of steps) {
    if ('whenever' in step) standing.push(step);
    else if ('expect' in step) {
      const line = await next();
      if (line !== undefined && matches(line, step.expect)) continue;
      errors.write(`expected ${JSON.stringify(step.expect)}, got ${JSON.stringify(line)}`);
      return BROKEN_SCRIPT;
    } else if ('answer' in step) say(step.answer, last);
    else if ('print' in step) output.write(step.print);
    else if ('warn' in step) errors.write(step.warn);
    else if ('wait' in step) await delay(step.wait);
    else if ('act' in step) act(step.act);
    else return step.exit;
  }
  while ((await next()) !== undefined);
  return 0;
}

async function* linesOf(input: Readable): AsyncGenerator<string, undefined> {
  let rest = '';
  try {
    for await (const chunk of input.setEncoding('utf8')) {
      const lines = (rest + String(chunk)).split('\n');
      rest = lines.pop() ?? '';
      yield* lines;
    }
  } catch {
    // It was closed under the program.
  }
}

function matches(value: unknown, wanted: unknown): boolean {
  if (Array.isArray(wanted)) {
    return Array.isArray(value) && value.length === wanted.length && wanted.every((entry, index) => matches(value[index], entry));
  }
  if (!isRecord(wanted)) return Object.is(value, wanted);
  return isRecord(value) && Object.entries(wanted).every(([key, member]) => matches(value[key], member));
}

function filledIn(value: unknown, from: Line): unknown {
  if (typeof value === 'string' && value.startsWith('$.')) {
    return value
      .slice(2)
      .split('.')
      .reduce<unknown>((found, key) => (isRecord(found) ? found[key] : undefined), from);
  }
  if (Array.isArray(value)) return value.map((entry) => filledIn(entry, from));
  return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, member]) => [key, filledIn(member, from)])) : value;
}
