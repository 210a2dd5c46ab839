import type { ReadStream, WriteStream } from 'node:tty';
import { createInterface } from 'node:readline/promises';
import { LauncherError } from './launcher-error.ts';

/** Asks at the terminal; only a plain yes approves. */
export async function confirmRemotePlan(
  question: string,
  input: Pick<ReadStream, 'isTTY'> & NodeJS.ReadableStream,
  output: Pick<WriteStream, 'isTTY'> & NodeJS.WritableStream,
  signal: AbortSignal,
): Promise<boolean> {
  if (!input.isTTY || !output.isTTY) {
    const advice = 'Review with --plan, then re-run with --yes to approve the remote plan.';
    throw new LauncherError('ENOTERMINAL', `No interactive terminal is available. ${advice}`);
  }
  const lines = createInterface({ input, output });
  const ended = new Promise<string>((done) => void lines.once('close', () => done('')));
  try {
    const answer = await Promise.race([lines.question(`${question} [y/N] `, { signal }), ended]);
    return ['y', 'yes'].includes(answer.trim().toLowerCase());
  } finally {
    lines.close();
  }
}
