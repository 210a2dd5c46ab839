// How agents report to the owner, and read what others have reported.
import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { inboxFiles } from '@corvask/connector-protocol/content-references.ts';
import * as z from 'zod';
import { MAX_REPORT, MAX_REPORT_REFERENCES } from '../core/size-limits.ts';
import { localTime } from '../core/local-time.ts';
import type { InboxEntry } from '../core/inbox-store.ts';
import { resolveInboxFile } from '../workspaces/inbox-file.ts';
import { resolveInboxOrigin } from '../workspaces/tool-caller.ts';
import { provenanceOriginOf } from './tool-origin.ts';
import type { WorkspaceToolContext } from './workspace-tool-context.ts';
import { ToolRefusal, workspaceTool } from './workspace-tool.ts';

const MISSING_HINT = 'The owner has the message, but cannot open these files. Write them at these paths; the links then work.';

export const inboxPushFactory = workspaceTool({
  name: 'inbox_push',
  description:
    'Send a notification or report to the human Inbox. body is Markdown; use [[report/file.pdf]] for live files relative to this Workspace root. CLI --body-file reads a Markdown file as the published body. Use normal replies for in-chat responses. Inbox is not a file store or an Agent-to-Agent channel. Origin is recorded automatically.',
  inputSchema: z.object({
    body: z.string().min(1).describe('Markdown message to the human. Inline [[relative/path.ext]] references resolve in this Workspace.'),
  }),
  async execute({ body }, context) {
    const { workspaceId, workspaceLabel, origin, inboxStore, log } = context;
    if (body.length > MAX_REPORT) {
      throw new Error(`body has ${body.length} characters, at most ${MAX_REPORT} are possible: write a file here and refer to it`);
    }
    const files = inboxFiles({ body });
    if (files.length > MAX_REPORT_REFERENCES) {
      throw new Error(
        `body refers to ${files.length} files, at most ${MAX_REPORT_REFERENCES} are possible: list them in a file and refer to that`,
      );
    }
    const fileRevisions = await revisionsOf(files, context.resolveWorkspace(workspaceId)?.dir);
    const entry = await inboxStore.append({ workspaceId, workspaceLabel, body, fileRevisions, ...(origin && { origin }) });
    // The report is stored already: an agent that got an error would send it again.
    await recordSent(entry, context).catch((err: unknown) => log.warn('inbox.provenance_failed', { inboxEntryId: entry.id, err }));
    const missing = files.filter(({ path }) => fileRevisions[path] === undefined).map(({ path }) => path);
    return { entryId: entry.id, ts: entry.ts, ...(missing.length > 0 && { missing, hint: MISSING_HINT }) };
  },
});

/** What the files are now that a report refers to. One after another, since there may be many, and large ones. */
async function revisionsOf(files: readonly { path: string }[], workspace: string | undefined): Promise<Record<string, string>> {
  const revisions: [path: string, revision: string][] = [];
  for (const { path } of files) {
    const file = await resolveInboxFile(workspace, path);
    const revision = file && (await revisionOf(file).catch(() => undefined));
    if (revision) revisions.push([path, revision]);
  }
  return Object.fromEntries(revisions);
}

async function revisionOf(path: string): Promise<string | undefined> {
  // If a pipe has replaced the file, opening it would otherwise wait for a writer.
  await using file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  if (!(await file.stat()).isFile()) return undefined;
  const hash = createHash('sha256');
  for await (const piece of file.createReadStream()) hash.update(piece as Buffer);
  return `sha256:${hash.digest('hex')}`;
}

async function recordSent(entry: InboxEntry, context: WorkspaceToolContext): Promise<void> {
  const { id: inboxEntryId, ts: at, workspaceId } = entry;
  const sent = { action: 'sent', origin: provenanceOriginOf(context), at } as const;
  const { provenanceStore } = context.service;
  const reports = inboxFiles(entry).map((file) => ({
    artifact: { kind: 'report', workspaceId, ...file } as const,
    fingerprint: `report:${workspaceId}:${file.path}:${file.revision ?? 'unversioned'}:sent:${inboxEntryId}`,
  }));
  const inbox = { artifact: { kind: 'inbox', inboxEntryId } as const, fingerprint: `inbox:${inboxEntryId}:sent` };
  // In this order, but with one write for all of them.
  await Promise.all([inbox, ...reports].map((made) => provenanceStore.append({ ...sent, ...made })));
}

export const inboxReadFactory = workspaceTool({
  name: 'inbox_read',
  description:
    'Read human Inbox notifications and reports. body is the published Markdown. files are derived from its [[relative/path.ext]] references: relativePath is rooted in the source Workspace, absolutePath is directly readable with native file tools (null if missing, unreadable or unsafe), and revision identifies the published file content when available. File contents are not expanded. Use self to filter this Workspace. Origin identifies the producing Session or Issue.',
  inputSchema: z.object({
    self: z
      .union([z.boolean(), z.stringbool()])
      .optional()
      .describe(
        'Only entries pushed by THIS workspace. Their doc paths are relative to your own cwd, so you can use native file tools directly.',
      ),
    limit: z.int().positive().optional().describe('Max entries to return, newest first (default 20).'),
    before: z.string().min(1).optional().describe('Only what is older than this entry: `before` in an answer that has more.'),
    id: z.string().min(1).optional().describe('Only this entry, with its whole body.'),
  }),
  async execute({ self, limit, before, id }, context, { isShort }) {
    const { workspaceId, inboxStore } = context;
    if (id !== undefined) {
      const entry = await inboxStore.get(id);
      if (entry === null) throw new ToolRefusal(`inbox entry not found: ${id}`);
      return { count: 1, hasMore: false, entries: [await entryForAgent(entry, context)] };
    }
    if (before !== undefined && (await inboxStore.get(before)) === null) throw new ToolRefusal(`inbox entry not found: ${before}`);
    const isCut = isShort && limit === undefined;
    const page = await inboxStore.read({
      before,
      limit: limit ?? (isCut ? SHORT_ANSWER_ENTRIES : 20),
      ...(self && { workspaceId }),
    });
    const { entries } = page;
    const room = isCut ? Math.max(200, Math.floor(SHORT_ANSWER_CHARS / Math.max(1, entries.length))) : Infinity;
    const shown = entries.map(async (entry) => cutBody(await entryForAgent(entry, context), room));
    return { count: entries.length, hasMore: page.hasMore, before: page.before, entries: await Promise.all(shown) };
  },
});

/** The entries of a short answer, and the characters of all their bodies. */
const SHORT_ANSWER_ENTRIES = 10;
const SHORT_ANSWER_CHARS = 4000;

const cutBody = <T extends { id: string; body: string }>(entry: T, room: number): T & { cut?: string } =>
  entry.body.length <= room
    ? entry
    : {
        ...entry,
        body: `${entry.body.slice(0, room)}…`,
        cut: `${room} of ${entry.body.length} characters; whole: nerith inbox read --id ${entry.id} --all`,
      };

async function entryForAgent(entry: InboxEntry, { workspaceId, resolveWorkspace, service }: WorkspaceToolContext) {
  const directory = resolveWorkspace(entry.workspaceId)?.dir;
  const files = inboxFiles(entry).map(async ({ path: relativePath, revision }) => {
    const absolutePath = (await resolveInboxFile(directory, relativePath)) ?? null;
    return { relativePath, absolutePath, revision };
  });
  return {
    id: entry.id,
    ts: localTime(entry.ts),
    mine: entry.workspaceId === workspaceId,
    workspaceId: entry.workspaceId,
    workspace: entry.workspaceLabel ?? entry.workspaceId,
    body: entry.body,
    files: await Promise.all(files),
    origin: resolveInboxOrigin(entry, service),
  };
}
