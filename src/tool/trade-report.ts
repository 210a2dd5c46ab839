// What the owner is told of a commit that an agent has sent without him.
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { GitCommit, PushResult } from '@corvask/uta-protocol/ledger.ts';
import { inOneLine, quoted } from '@corvask/uta-protocol/one-line.ts';
import { outcomeWords } from '@corvask/uta-protocol/outcome-words.ts';
import type { UTAAccountSDK } from '../services/uta-client/uta-account-sdk.ts';

interface SentCommit {
  hash: string;
  /** Its operations as the owner would have read them. */
  orders: readonly string[];
  /** What the push itself has answered, if it did. */
  result: JsonForm<PushResult> | undefined;
}

/** Nothing when nothing reached the broker. */
export async function tradeReport(account: UTAAccountSDK, { hash, orders, result: answer }: SentCommit): Promise<string | undefined> {
  let commit: Pick<JsonForm<GitCommit>, 'message' | 'results'> | undefined;
  try {
    commit = await account.show(hash);
    if (commit === undefined) return undefined;
  } catch {
    // The account may be made anew at this moment. Without an answer to the push, its orders may have been sent.
    commit = answer && { message: answer.message, results: [...answer.submitted, ...answer.rejected] };
  }
  if (commit?.results.every(({ status }) => status === 'rejected')) return undefined;
  const outcome = commit?.results.map((result) => outcomeWords(result)).join('; ') ?? 'Nobody knows yet what became of it';
  const reason = commit && `\n\nThe agent’s reason: ${quoted(commit.message)}`;
  const about = [inOneLine(account.label), account.simulated && 'paper money', outcome].filter(Boolean).join(' · ');
  const text = `Sent without asking you: ${orders.map(inOneLine).join('; ')}\n\n${about}.${reason ?? ''}`;
  return text.replace(/[*[\]`<>]/g, ' '); // texts of agents and brokers must not act as Markdown
}
