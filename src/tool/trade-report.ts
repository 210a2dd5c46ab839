// Tells the owner of each commit that an agent has sent without him.
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readJson, writeJson } from '@corvask/base/json-file.ts';
import { plainInChat } from '@corvask/base/plain-words.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import { plainFormats } from '@corvask/uta-protocol/number-formats.ts';
import { capitalize, inOneLine, quoted, withFullStop } from '@corvask/uta-protocol/one-line.ts';
import { outcomeWords, reasonWords } from '@corvask/uta-protocol/outcome-words.ts';
import * as z from 'zod';
import { withoutMarkdown, type InboxAuthor } from '../core/inbox-store.ts';
import type { UTAManagerSDK } from '../services/uta-client/uta-manager-sdk.ts';

const sentCommitSchema = z.object({
  accountId: z.string(),
  hash: z.string(),
  /** Its operations as the owner would have read them. */
  orders: z.array(z.string()),
  /** What its card would have warned him of, for each of them. */
  warnings: z.array(z.array(z.string())).optional(),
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
  /** An agent may repeat a push whose report is out already. */
  const reportedHashes = new Set<string>();
  /** Fails while the commit waits or is on its way, and while its account can't tell. */
  const report = (commit: SentCommit): Promise<void> =>
    inQueue(`trade report ${commit.hash}`, async () => {
      if (!reportedHashes.has(commit.hash)) {
        const text = await reportText(manager, commit);
        if (text !== undefined) await tellOwner(text, commit.author);
        reportedHashes.add(commit.hash);
      }
      await rm(pathOf(commit.hash), { force: true });
    });
  return {
    /** Runs an agent's push of a commit, and reports what came of it. */
    async whileSending<T>(commit: SentCommit, push: () => Promise<T>): Promise<T> {
      await writeJson(pathOf(commit.hash), commit).catch(() => undefined); // while the disk is full, the account refuses what it must
      try {
        return await push();
      } finally {
        await report(commit).catch(() => undefined); // `reportRest` tries again
      }
    },

    /** Reports what could not be reported at once, such as when the system was stopped in the middle of a push. To be called again and again. */
    async reportRest(): Promise<void> {
      for (const name of await readdir(dir).catch(() => [])) {
        const commit = await readJson(join(dir, name), sentCommitSchema.nullable(), null).catch(() => null);
        if (commit) await report(commit).catch(() => undefined);
      }
    },
  };
}

/** Nothing when nothing reached the broker, or when the owner has sent the commit himself. */
async function reportText(manager: UTAManagerSDK, { accountId, hash, orders, warnings = [] }: SentCommit): Promise<string | undefined> {
  const account = await manager.get(accountId);
  if (account === undefined) throw new Error(`${accountId} is not in service`);
  if ((await account.status()).pendingHash === hash) throw new Error(`${hash} is not in the ledger yet`);
  const commit = await account.show(hash);
  if (!commit?.unasked) return undefined;
  const outcomes = commit.results.map(({ error = '', ...result }, index) => {
    const operation = commit.operations[index];
    const contract = operation && 'contract' in operation ? operation.contract : undefined;
    const words = outcomeWords({ ...result, error: plainInChat(reasonWords(error)) }, plainFormats, contract);
    return { order: inOneLine(orders[index] ?? ''), warnings: warnings[index] ?? [], isRefused: result.status === 'rejected', words };
  });
  const { sent = [], refused = [] } = Object.groupBy(outcomes, ({ isRefused }) => (isRefused ? 'refused' : 'sent'));
  if (sent.length === 0) return undefined;
  const about = [inOneLine(account.label), !account.isReal && 'paper money', sent.map(({ words }) => words).join('; ')];
  const warned = new Set(sent.flatMap((one) => one.warnings));
  const paragraphs = [
    `Sent without asking you: ${sent.map(({ order }) => order).join('; ')}`,
    withFullStop(about.filter(Boolean).join(' · ')),
    ...refused.map(({ order, words }) => `Not carried out: ${order}. ${withFullStop(capitalize(words.replace(/^refused: /, '')))}`),
    ...(warned.size > 0 ? [`You would have been warned: ${[...warned].join(' ')}`] : []),
    `The agent’s reason: ${quoted(commit.message)}`,
  ];
  return withoutMarkdown(paragraphs.join('\n\n'));
}
