import type { CliAdapter, NativeSessionFile } from '../cli-adapter.ts';

/** Those of several whose first prompt stands at the beginning of a conversation; none where the agent does not show it. */
export async function whoBegan<Candidate>(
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
