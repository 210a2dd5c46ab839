import { Hono } from 'hono';
import * as z from 'zod';
import { errorMessage } from '@corvask/base/error-code.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { inboxFiles } from '@corvask/connector-protocol/content-references.ts';
import { MAX_REPORT } from '../../core/size-limits.ts';
import { readJson, refusal } from '../../core/http-error.ts';
import { longAnswer } from '../../core/long-answer.ts';
import type { InboxEntry, InboxStore } from '../../core/inbox-store.ts';
import { resolveInboxFile } from '../../workspaces/inbox-file.ts';
import { serveFile } from '../served-file.ts';

const filled = z.string().min(1);
const seedSchema = z.object({
  workspaceId: z.string('workspaceId required').min(1, 'workspaceId required'),
  workspaceLabel: filled.optional().catch(undefined),
  body: z
    .string('non-empty body required')
    .max(MAX_REPORT, `body is too long: at most ${MAX_REPORT} characters`)
    .refine((text) => text.trim() !== '', 'non-empty body required'),
});

const BRIEF_CHARS = 300;

function assertEntryExists(found: boolean): void {
  if (!found) throw refusal(404, 'not_found');
}

/** What agents have reported to the owner, with the files that their reports refer to as they are now. */
export function createInboxRoutes(inbox: InboxStore, directoryOf: (workspaceId: string) => string | undefined) {
  const entryOf = async (id: string): Promise<InboxEntry> => {
    const entry = await inbox.get(id);
    if (entry === null) throw refusal(404, 'not_found');
    return entry;
  };
  return new Hono()
    .get('/history', async (c) => {
      const { limit, before, workspaceId, unread, brief } = c.req.query();
      const page = { limit: Number(limit) || 100, before: before || undefined, workspaceId: workspaceId || undefined };
      const { entries, ...rest } = await inbox.read({ ...page, unread: unread === '1' });
      if (brief !== '1') return longAnswer({ entries, ...rest });
      // Lists on pages only show how a report begins. The revisions of its files come with the list of its files.
      const begun = entries.map((entry) => ({ ...entry, body: truncate(entry.body, BRIEF_CHARS), fileRevisions: undefined }));
      return c.json({ entries: begun, ...rest });
    })
    .get('/:id', async (c) => c.json({ entry: await entryOf(c.req.param('id')) }))
    .post('/seed', async (c) => {
      const body = await readJson(c).catch(() => {
        throw refusal(400, 'invalid json');
      });
      const { data, error } = seedSchema.safeParse(body ?? {});
      if (data === undefined) throw refusal(400, error.issues[0]?.message ?? '');
      const entry = await inbox.append(data).catch((cause: unknown) => {
        throw refusal(400, errorMessage(cause));
      });
      return c.json({ entry });
    })
    .get('/:id/files', async (c) => {
      const entry = await entryOf(c.req.param('id'));
      const root = directoryOf(entry.workspaceId);
      const href = `/api/inbox/${encodeURIComponent(entry.id)}/files`;
      const files = inboxFiles(entry).map(async (file, index) => {
        const available = (await resolveInboxFile(root, file.path)) !== undefined;
        return { ...file, available, href: `${href}/${index}` };
      });
      return c.json({ files: await Promise.all(files) });
    })
    .get('/:id/files/:index', async (c) => {
      const entry = await entryOf(c.req.param('id'));
      const index = c.req.param('index');
      if (!/^\d+$/.test(index)) throw refusal(404, 'not_found');
      const path = inboxFiles(entry)[Number(index)]?.path ?? '';
      const file = await resolveInboxFile(directoryOf(entry.workspaceId), path);
      if (file === undefined) throw refusal(404, 'file_not_found');
      return serveFile(c, file, path);
    })
    .put('/:id/read', async (c) => {
      const { id } = c.req.param();
      const readAt = Date.now();
      const isAllBefore = c.req.query('before') === '1';
      assertEntryExists(await (isAllBefore ? inbox.markReadUpTo(id, readAt) : inbox.markRead(id, readAt)));
      return c.json({ ok: true, id, readAt });
    })
    .delete('/:id/read', async (c) => {
      const { id } = c.req.param();
      assertEntryExists(await inbox.markUnread(id));
      return c.json({ ok: true, id });
    })
    .delete('/:id', async (c) => {
      assertEntryExists(await inbox.delete(c.req.param('id')));
      return c.body(null, 204);
    });
}
