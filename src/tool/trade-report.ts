// Tells the owner of each commit that an agent has sent without him.
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readJson, writeJson } from '@corvask/base/json-file.ts';
import { inOneLine, quoted } from '@corvask/uta-protocol/one-line.ts';
import { outcomeWords } from '@corvask/uta-protocol/outcome-words.ts';
import * as z from 'zod';
import type { InboxAuthor } from '../core/inbox-store.ts';
import type { UTAManagerSDK } from '../services/uta-client/uta-manager-sdk.ts';

const sentCommitSchema = z.object({
  accountId: z.string(),
  hash: z.string(),
  /** Its operations as the owner would have read them. */
  orders: z.array(z.string()),
  /** The agent that sends it. */
  author: z.custom<InboxAuthor>().optional(),
});
type SentCommit = z.infer<typeof sentCommitSchema>;

export interface TradeReportOptions {
  /** Holds a file for each commit that has no report yet. */
  dir: string;
  manager: UTAManagerSDK;
  /** Leaves a report for him, in the name of the agent. */
  tellOwner: (body: string, author: InboxAuthor | undefined) => Promise<unknown>;
}

export type TradeReports = ReturnType<typeof createTradeReports>;

export function createTradeReports({ dir, manager, tellOwner }: TradeReportOptions) {
  const pathOf = (hash: string) => join(dir, `${hash}.json`);
  /** How many pushes of a commit are under way here: agents repeat what they have no answer to. */
  const pushCounts = new Map<string, number>();
  const reportedHashes = new Set<string>();
  /** Gives whether there was something to tell. */
  const report = async (commit: SentCommit): Promise<boolean> => {
    const text = await reportText(manager, commit);
    if (text !== undefined) await tellOwner(text, commit.author);
    await rm(pathOf(commit.hash), { force: true });
    return text !== undefined;
  };
  const reportOnce = async (commit: SentCommit): Promise<void> => {
    if (reportedHashes.has(commit.hash)) return;
    reportedHashes.add(commit.hash);
    const isReported = await report(commit).catch(() => false); // the account is not in service: `reportRest` tries again
    if (!isReported) reportedHashes.delete(commit.hash);
  };
  return {
    /** Runs the push of a commit, and reports what came of it once no other push of it is under way: that one may send the orders. */
    async whileSending<T>(commit: SentCommit, push: () => Promise<T>): Promise<T> {
      const { hash } = commit;
      if (reportedHashes.has(hash)) return push();
      pushCounts.set(hash, (pushCounts.get(hash) ?? 0) + 1);
      try {
        await writeJson(pathOf(hash), commit).catch(() => undefined); // while the disk is full, the account refuses what it must
        return await push();
      } finally {
        const others = (pushCounts.get(hash) ?? 1) - 1;
        if (others > 0) pushCounts.set(hash, others);
        else {
          pushCounts.delete(hash);
          await reportOnce(commit);
        }
      }
    },

    /** Reports what the system did not come to, such as when it was stopped in the middle of a push. To be called again and again. */
    async reportRest(): Promise<void> {
      for (const name of await readdir(dir).catch(() => [])) {
        const hash = name.replace(/\.json$/, '');
        if (pushCounts.has(hash)) continue;
        const commit = await readJson(pathOf(hash), sentCommitSchema.nullable(), null).catch(() => null);
        if (commit) await reportOnce(commit);
      }
    },
  };
}

/** Nothing when nothing reached the broker. Fails while nobody can tell. */
async function reportText(manager: UTAManagerSDK, { accountId, hash, orders }: SentCommit): Promise<string | undefined> {
  const account = await manager.get(accountId);
  if (account === undefined) throw new Error(`${accountId} is not in service`);
  if ((await account.status()).sending?.hash === hash) throw new Error(`${hash} is still on its way`);
  const commit = await account.show(hash);
  if (commit === undefined || commit.results.every(({ status }) => status === 'rejected')) return undefined;
  const outcome = commit.results.map((result) => outcomeWords(result)).join('; ');
  const about = [inOneLine(account.label), account.simulated && 'paper money', outcome].filter(Boolean).join(' · ');
  const text = `Sent without asking you: ${orders.map(inOneLine).join('; ')}\n\n${about}.\n\nThe agent’s reason: ${quoted(commit.message)}`;
  return text.replace(/[*[\]`<>]/g, ' '); // texts of agents and brokers must not act as Markdown
}
