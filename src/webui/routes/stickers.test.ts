/*
 * Runs the sticker routes against real packs and projections in a temporary home, with only the
 * workspace registry replaced by a list. The path tested is import, choice of a default, preview
 * and apply. The digest from the preview ties the last two together: apply accepts it only while
 * the files are as they were previewed.
 */
import { writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { routeClient } from '#test/route-client.ts';
import { WorkspaceOperationGuard } from '../../workspaces/lifecycle/operation-guard.ts';
import { createStickerPacks } from '../../workspaces/upgrades/sticker-packs.ts';
import { createStickerProjections } from '../../workspaces/upgrades/sticker-projection.ts';
import { createStickerRoutes } from './stickers.ts';

const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 0, 0, 0]);

async function desk() {
  // The empty files are there to create the two workspace folders.
  const home = await tempHome({ 'chat/x': '', 'rules/x': '' });
  // Only the template `chat` gets stickers. `rules` exists to be left out of the list and to be
  // refused.
  const workspaces = [
    { id: 'chat', template: 'chat' },
    { id: 'rules', template: 'verdane-v2' },
  ].map(({ id, template }) => ({ id, tag: '', dir: home.path(id), createdAt: '', template }));
  const stickerPacks = createStickerPacks({ home: home.root, appHome: home.root });
  const operationGuard = new WorkspaceOperationGuard();
  const service = {
    registry: { get: (id: string) => workspaces.find((each) => each.id === id), list: () => workspaces },
    operationGuard,
    stickerPacks,
    stickerProjections: createStickerProjections(stickerPacks),
  };
  const router = createStickerRoutes({ service });
  // Sends a multipart form: each image under `files`, and the rest as fields of their own, such as
  // `description:hi.png`, which ties a text to one image by its name.
  const importing = async (files: [name: string, content: Uint8Array][], fields: Record<string, string>) => {
    const form = new FormData();
    for (const [name, content] of files) form.append('files', new File([new Uint8Array(content)], name));
    for (const [name, value] of Object.entries(fields)) form.append(name, value);
    const response = await router.request('/import', { method: 'POST', body: form });
    return [response.status, await response.json()] as const;
  };
  return { home, router, call: routeClient(router), importing, operationGuard, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}
const packManifest = { id: 'own', name: 'Own', version: '1' };

test("the owner's images become a pack, and a chat workspace gets it as it was previewed", async () => {
  await using its = await desk();
  const { call, home } = its;
  expect(await its.importing([['hi.png', PNG]], { ...packManifest, 'description:hi.png': 'waves' })).toMatchObject([
    200,
    { id: 'own', source: 'imported', stickers: [{ file: 'hi.png', description: 'waves' }] },
  ]);
  expect(await call('PUT', '/default', { packId: 'own' })).toEqual([200, { ok: true }]);
  // The list of workspaces has to match in length, so this also shows that `rules` is not offered.
  expect(await call('GET', '/')).toMatchObject([
    200,
    { defaultPackId: 'own', packs: [{ id: 'own' }], workspaces: [{ id: 'chat', name: 'chat', state: null, skillPresent: false }] },
  ]);
  const image = await its.router.request('/packs/own/hi.png');
  expect([image.headers.get('content-type'), Buffer.from(await image.arrayBuffer())]).toEqual(['image/png', PNG]);

  const wish = { enabled: true, packId: 'own' };
  const [, { digest, files }] = (await call('POST', '/workspaces/chat/preview', wish)) as [number, { digest: string; files: string[] }];
  expect(files).toContain('sticker/hi.png');
  expect(await call('POST', '/workspaces/chat/apply', wish)).toEqual([400, { error: 'Preview is required' }]);
  // A plain file now lies where the folder `sticker` has to go, so apply fails even with a digest.
  await writeFile(home.path('chat/sticker'), '');
  expect(await call('POST', '/workspaces/chat/apply', { ...wish, digest })).toMatchObject([400, {}]);
  // A second desk with the same pack and workspace accepts the digest of the first, so the digest
  // does not depend on where the home lies.
  await using fresh = await desk();
  await fresh.importing([['hi.png', PNG]], { ...packManifest, 'description:hi.png': 'waves' });
  expect(await fresh.call('POST', '/workspaces/chat/apply', { ...wish, digest })).toMatchObject([200, { enabled: true, packId: 'own' }]);
  // The apply before has changed the files, so the same digest no longer fits and cannot be used
  // twice.
  expect(await fresh.call('POST', '/workspaces/chat/apply', { ...wish, digest })).toEqual([
    400,
    { error: 'Files changed; review the sticker update again' },
  ]);
});

test('what is no set of small images is refused, and so is a workspace that is busy or has no stickers', async () => {
  await using its = await desk();
  const refused = [400, { error: 'Select 1–100 PNG/WebP images, up to 512 KiB each' }];
  // 600 << 10 is 614,400 bytes, above the 524,288 of 512 KiB.
  expect(await its.importing([['big.png', Buffer.alloc(600 << 10)]], packManifest)).toEqual(refused);
  // Here `files` is a text field and no upload, which counts as no image.
  expect(await its.importing([], { ...packManifest, files: 'text' })).toEqual(refused);
  // 35 << 20 is 36,700,160 bytes. This is refused for the size of the request, with 413 instead of
  // the 400 for a single large image.
  expect((await its.importing([['huge.png', Buffer.alloc(35 << 20)]], packManifest))[0]).toBe(413);
  expect(await its.importing([['a.png', PNG]], { id: 'own' })).toMatchObject([400, {}]);
  const wish = { enabled: true, packId: 'own' };
  expect(await its.call('POST', '/workspaces/rules/preview', wish)).toEqual([404, { error: 'Chat Workspace not found' }]);
  // Nothing was imported into this desk, so the pack `own` is unknown.
  expect(await its.call('POST', '/workspaces/chat/preview', wish)).toEqual([400, { error: 'Sticker pack not found' }]);
  // Taken last, since a held workspace would otherwise hide the refusal above. Even a preview is
  // refused while it is held.
  its.operationGuard.acquire('chat', 'offboarding');
  expect(await its.call('POST', '/workspaces/chat/preview', wish)).toEqual([409, { error: 'Workspace has another checkout operation' }]);
});
