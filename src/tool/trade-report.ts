// What the owner is told of a commit that an agent has sent without him.
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { GitCommit } from '@corvask/uta-protocol/ledger.ts';
import { inOneLine, quoted } from '@corvask/uta-protocol/one-line.ts';
import { outcomeWords } from '@corvask/uta-protocol/outcome-words.ts';
import type { UTAAccountSDK } from '../services/uta-client/uta-account-sdk.ts';

/** Nothing when nothing reached the broker. `orders` are its operations as the owner would have read them. */
export async function tradeReport(account: UTAAccountSDK, hash: string, orders: readonly string[]): Promise<string | undefined> {
  let commit: JsonForm<GitCommit> | undefined;
  try {
    commit = await account.show(hash);
    if (commit === undefined || commit.results.every(({ status }) => status === 'rejected')) return undefined;
  } catch {
    // The connection to the trading service was lost, so the orders may have been sent.
  }
  const outcome = commit?.results.map((result) => outcomeWords(result)).join('; ') ?? 'Nobody knows yet what became of it';
  const reason = commit && `\n\nThe agent’s reason: ${quoted(commit.message)}`;
  const about = [inOneLine(account.label), account.simulated && 'paper money', outcome].filter(Boolean).join(' · ');
  const text = `Sent without asking you: ${orders.map(inOneLine).join('; ')}\n\n${about}.${reason ?? ''}`;
  return text.replace(/[*[\]`<>]/g, ' '); // texts of agents and brokers must not act as Markdown
}
