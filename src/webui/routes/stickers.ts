/*
 * Serves the sticker packs with their images and imports, and changes which packs a chat workspace
 * has. The routes for packs call the pack store directly. The two routes for one workspace go
 * through withWorkspace, which checks the workspace, parses the selection, takes a lease and
 * recovers before the projection is touched. A preview answers with a digest and apply refuses a
 * selection without one, so a client previews first and sends the digest back.
 */
import { Hono, type Context } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import * as z from 'zod';
import { errorMessage } from '@corvask/base/error-code.ts';
import { failures, HttpError, readJson } from '../../core/http-error.ts';
import type { WorkspaceOperationGuard } from '../../workspaces/lifecycle/operation-guard.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

interface StickerService extends Pick<WorkspaceService, 'stickerPacks' | 'stickerProjections'> {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  operationGuard: Pick<WorkspaceOperationGuard, 'acquire'>;
}

const selectionSchema = z.object({
  enabled: z.boolean(),
  packId: z.string(),
  digest: z.string().optional(),
  restore: z.boolean().optional(),
});
type Selection = z.infer<typeof selectionSchema>;

/**
 * The whole form is capped below what 100 images of full size would need: 68 × 512 KiB is already
 * 34 MiB, so at most 67 such images fit beside the form's own bytes.
 */
const IMPORT_BYTES = 34 * 1024 * 1024;
const IMAGE_BYTES = 512 * 1024;

const hasStickers = ({ template }: WorkspaceMeta): boolean => template === 'chat';

/** The owner's sticker packs, and which of them each chat workspace has. Mounted under `/api/workspaces/stickers`. */
export function createStickerRoutes({ service }: { service: StickerService }) {
  const { registry, operationGuard, stickerPacks: packs, stickerProjections: projections } = service;

  // A workspace that cannot be inspected becomes a row with an error and empty values. Without the
  // catch, one failure would reject the Promise.all of the listing and hide the other workspaces.
  async function inspect(workspace: WorkspaceMeta) {
    const about = { id: workspace.id, name: workspace.tag || workspace.id };
    try {
      return { ...about, ...(await projections.inspect(workspace.dir)) };
    } catch (error) {
      return { ...about, error: errorMessage(error), state: null, changed: [], skillPresent: false };
    }
  }

  /** Has the workspace's directory to itself, in which nothing of an earlier change is left half-way. */
  async function withWorkspace<T>(c: Context, act: (directory: string, selection: Selection) => Promise<T>): Promise<T> {
    const workspace = registry.get(c.req.param('id') ?? '');
    // A workspace of another template gets the same 404 as an unknown id.
    if (workspace === undefined || !hasStickers(workspace)) throw new HttpError(404, 'Chat Workspace not found');
    // The body is read and checked before the lease is taken, so a slow or invalid request does
    // not hold the workspace.
    const selection = selectionSchema.parse(await readJson(c));
    // The lease is released when this function is left, by return or by throw. A null is allowed
    // in a using declaration, so the check can follow it.
    using lease = operationGuard.acquire(workspace.id, 'sticker-projection');
    if (lease === null) throw new HttpError(409, 'Workspace has another checkout operation');
    await projections.recover(workspace.dir);
    // The await is needed: returning the bare promise would release the lease while act is still
    // running.
    return await act(workspace.dir, selection);
  }

  return new Hono()
    .onError(failures({}, (error) => new HttpError(400, errorMessage(error))))
    .get('/', async (c) =>
      c.json({
        packs: await packs.catalog(),
        defaultPackId: await packs.defaultPack(),
        workspaces: await Promise.all(registry.list().filter(hasStickers).map(inspect)),
      }),
    )
    .get('/packs/:id/:file', async (c) => {
      const { id, file } = c.req.param();
      return c.body(new Uint8Array(await packs.image(id, file)), 200, {
        'content-type': file.endsWith('.png') ? 'image/png' : 'image/webp',
        'cache-control': 'private, no-cache',
        'x-content-type-options': 'nosniff',
      });
    })
    .put('/default', async (c) => {
      await packs.setDefault(z.object({ packId: z.string() }).parse(await readJson(c)).packId);
      return c.json({ ok: true });
    })
    .post('/import', bodyLimit({ maxSize: IMPORT_BYTES, onError: tooLarge }), async (c) => {
      const form = await c.req.formData();
      const files = form.getAll('files');
      // Text entries and oversized files drop out here, and the length comparison below then
      // refuses the whole import instead of storing a part of it.
      const images = files.filter((file) => typeof file !== 'string' && file.size <= IMAGE_BYTES) as File[];
      if (images.length !== files.length || images.length === 0 || images.length > 100) {
        throw new HttpError(400, 'Select 1–100 PNG/WebP images, up to 512 KiB each');
      }
      // A missing form field reads as null, which the string schemas refuse.
      const { id, name, version } = z
        .object({ id: z.string(), name: z.string(), version: z.string() })
        .parse({ id: form.get('id'), name: form.get('name'), version: form.get('version') });
      const stickers = images.map(async (image) => {
        // Descriptions are matched by file name: cat.png takes the field "description:cat.png".
        // Two files of one name therefore share a description.
        const description = form.get(`description:${image.name}`);
        const bytes = new Uint8Array(await image.arrayBuffer());
        return { file: image.name, bytes, description: typeof description === 'string' ? description : undefined };
      });
      return c.json(await packs.importImages(await Promise.all(stickers), { id, name, version }));
    })
    .post('/workspaces/:id/preview', async (c) =>
      c.json(
        await withWorkspace(c, async (directory, selection) => {
          const { digest, conflicts, pack, before, desired } = await projections.preview(directory, selection);
          // Keeps the paths whose desired bytes differ from the present ones. A path that is
          // absent before and null in desired counts as unchanged.
          const files = [...desired].filter(([path, bytes]) => !sameBytes(before.get(path), bytes)).map(([path]) => path);
          return { digest, conflicts, revision: pack.revision, files };
        }),
      ),
    )
    .post('/workspaces/:id/apply', async (c) =>
      c.json(
        await withWorkspace(c, (directory, selection) => {
          const { digest, restore = false } = selection;
          if (digest === undefined) throw new HttpError(400, 'Preview is required');
          return projections.apply(directory, selection, digest, restore);
        }),
      ),
    );
}

/**
 * This constant stands below the factory that uses it, so the factory may run only once the module
 * has been evaluated.
 */
const tooLarge = (): never => {
  throw new HttpError(413, `An import holds at most ${IMPORT_BYTES >> 20} MiB`);
};

const NOTHING = Buffer.alloc(0);
/**
 * Undefined, null and an empty buffer compare as equal.
 */
const sameBytes = (a: Buffer | null | undefined, b: Buffer | null): boolean => (a ?? NOTHING).equals(b ?? NOTHING);
