import type { CliAdapter, NativeSessionFile } from '../cli-adapter.ts';

/**
 * The candidates whose first prompt stands somewhere in the beginning of the conversation: a short one may fit others, too. Empty when the
 * agent's record can't be read.
 */
export async function candidatesWithPrompt<Candidate>(
  adapter: Pick<CliAdapter, 'readBeginning'>,
  cwd: string,
  session: NativeSessionFile,
  candidates: readonly Candidate[],
  promptOf: (candidate: Candidate) => string | undefined,
): Promise<Candidate[]> {
  if (candidates.every((candidate) => promptOf(candidate) === undefined)) return [];
  const beginning = (await adapter.readBeginning?.(cwd, session).catch(() => undefined)) ?? '';
  return candidates.filter((candidate) => {
    const prompt = promptOf(candidate);
    return prompt !== undefined && beginning.includes(JSON.stringify(prompt).slice(1, -1));
  });
}
