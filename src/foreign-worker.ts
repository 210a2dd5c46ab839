// The thread behind `core/foreign-work.ts`, with all that is done there. The module of a job holds the job alone: no store, no
// settings and no log, since it runs beside the system and not in it.
import { parentPort } from 'node:worker_threads';
import { errorCode } from '@corvask/base/error-code.ts';
import type { ForeignResult, ForeignTask } from './core/foreign-work.ts';
import type { TextSearch } from './core/text-matches.ts';
import type { readIssueThread } from './workspaces/issues/issue-thread.ts';
import type { LinkScan } from './workspaces/link-scan.ts';

/** Each module is loaded when it is first needed. */
const jobs = {
  readStickerJournal: async (workspace: string) => (await import('./workspaces/upgrades/sticker-journal.ts')).readStickerJournal(workspace),
  readTurnReply: async (path: string) => (await import('./workspaces/headless/turn-reply.ts')).readTurnReply(path),
  readRunMessages: async (path: string) => (await import('./workspaces/headless/run-messages.ts')).readRunMessages(path),
  readIssueThread: async (thread: Parameters<typeof readIssueThread>[0]) =>
    (await import('./workspaces/issues/issue-thread.ts')).readIssueThread(thread),
  readSnapshot: async (file: { workspace: string; path: string }) =>
    (await import('./workspaces/upgrades/snapshot-reader.ts')).readSnapshot(file),
  scanLinks: async (scan: LinkScan) => (await import('./workspaces/link-scan.ts')).scanLinks(scan),
  findMatches: async (search: TextSearch) => (await import('./core/text-matches.ts')).findMatches(search),
};

export type ForeignJobs = typeof jobs;

parentPort?.on('message', ({ job, input }: ForeignTask) => {
  void runJob(job, input).then((result) => parentPort?.postMessage(result, []));
});

async function runJob(job: ForeignTask['job'], input: unknown): Promise<ForeignResult> {
  try {
    return { value: await (jobs[job] as (given: unknown) => Promise<unknown>)(input) };
  } catch (error) {
    return { error, code: errorCode(error) };
  }
}
