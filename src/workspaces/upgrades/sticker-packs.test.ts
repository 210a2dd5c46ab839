import { mkdir, readdir, readFile, rename, symlink, unlink, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { createStickerPacks } from './sticker-packs.ts';
import { createStickerProjections } from './sticker-projection.ts';

const webp = (mark: string, size = 20) => Buffer.concat([Buffer.from('RIFF....WEBP'), Buffer.alloc(size - 12, mark)]);
const png = (mark: string) => Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from(mark)]);
const CATS = { id: 'cats', name: 'Cats', version: '1' };
const SKILL = '.claude/skills/nerith-stickers/SKILL.md';

async function stickers() {
  const home = await tempHome({
    'default/stickers/color/pack.json': {
      schemaVersion: 1,
      id: 'nerith-color',
      name: 'Owl',
      version: '1',
      stickers: [{ file: 'hi.webp', description: 'waves\nhello' }],
    },
  });
  await writeFile(home.path('default/stickers/color/hi.webp'), webp('h'));
  await mkdir(home.path('ws'));
  const packs = createStickerPacks({ home: home.root, appHome: home.root });
  const projections = createStickerProjections(packs);
  const workspace = home.path('ws');
  const apply = async (packId: string, { enabled = true, restore = false } = {}) => {
    const { digest } = await projections.preview(workspace, { enabled, packId });
    return projections.apply(workspace, { enabled, packId }, digest, restore);
  };
  return { home, packs, projections, workspace, apply, [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test("the owner's images become a pack, once however often they come", async () => {
  await using its = await stickers();
  const images = [
    { file: 'happy_cat-2.webp', bytes: webp('c') },
    { file: 'Hi.png', bytes: png('x'), description: ' hello ' },
  ];
  const pack = await its.packs.importImages(images, CATS);
  expect(pack.stickers).toEqual([
    { file: 'happy_cat-2.webp', description: 'happy cat 2' },
    { file: 'Hi.png', description: 'hello' },
  ]);
  expect((await its.packs.importImages(images, CATS)).revision).toBe(pack.revision);
  expect(await readdir(its.home.path('data/stickers'))).toEqual(['packs']);
  expect(await readdir(its.home.path('data/stickers/packs/cats/revisions'))).toHaveLength(1);
  expect((await its.packs.catalog()).map(({ id, source }) => [id, source])).toEqual([
    ['nerith-color', 'builtin'],
    ['cats', 'imported'],
  ]);
  expect(await its.packs.image('cats', 'Hi.png')).toEqual(png('x'));
  await expect(its.packs.image('cats', 'other.png')).rejects.toThrow('Sticker not found');
  await expect(its.packs.image('cats', '../x.png')).rejects.toThrow();
  await expect(its.packs.setDefault('dogs')).rejects.toThrow('Sticker pack not found');
  await its.packs.setDefault('cats');
  expect(await its.packs.defaultPack()).toBe('cats');
});

test.for([
  [[], 'Select 1–100 images'],
  [Array.from({ length: 101 }, (_, index) => [`a${index}.png`, png('')] as const), 'Select 1–100 images'],
  [[['a.png', webp('a')]], 'Expected PNG or WebP image bytes'],
  [[['a.webp', webp('a', 512 * 1024 + 1)]], 'Each sticker must be at most 512 KiB'],
  [
    [
      ['Hi.png', png('')],
      ['hi.png', png('')],
    ],
    'Duplicate sticker filenames',
  ],
  [[['../a.png', png('')]], 'Invalid string'],
] as const)('import %#: %s', async ([files, message]) => {
  await using its = await stickers();
  const images = files.map(([file, bytes]) => ({ file, bytes }));
  await expect(its.packs.importImages(images, CATS)).rejects.toThrow(message);
  await expect(its.packs.importImages([{ file: 'a.png', bytes: png('') }], { ...CATS, id: 'nerith-color' })).rejects.toThrow(
    'Choose a different ID',
  );
});

test('a new workspace gets the default pack, also beside a broken one', async () => {
  await using its = await stickers();
  await mkdir(its.home.path('data/stickers/packs/broken'), { recursive: true });
  await writeFile(its.home.path('data/stickers/packs/broken/current.json'), '{"revision":1}');
  await expect(its.packs.catalog()).rejects.toThrow();
  await its.projections.initialize(its.workspace);
  expect(await readFile(its.home.path('ws', SKILL), 'utf8')).toContain('- [[sticker/hi.webp]] — waves hello\n');
  expect(await its.projections.inspect(its.workspace)).toMatchObject({
    state: { enabled: true, packId: 'nerith-color' },
    changed: [],
    skillPresent: true,
  });
});

test('another pack takes the place of the first, but no file that the owner has changed or made', async () => {
  await using its = await stickers();
  await its.projections.initialize(its.workspace);
  await its.packs.importImages([{ file: 'cat.webp', bytes: webp('c') }], CATS);
  await writeFile(its.home.path('ws', SKILL), 'edited');
  expect((await its.projections.inspect(its.workspace)).changed).toEqual([SKILL]);
  await expect(its.apply('cats')).rejects.toThrow('Local files conflict');
  await its.apply('cats', { restore: true });
  expect(await readdir(its.home.path('ws/sticker'))).toEqual(['cat.webp']);

  await its.apply('cats', { enabled: false });
  expect(await readdir(its.home.path('ws/sticker'))).toEqual(['cat.webp']);
  expect(await readdir(its.home.path('ws/.claude/skills'))).toEqual([]);
  await writeFile(its.home.path('ws/sticker/hi.webp'), 'own');
  await expect(its.apply('nerith-color', { restore: true })).rejects.toThrow('Local files conflict');
  const { digest } = await its.projections.preview(its.workspace, { enabled: true, packId: 'cats' });
  await unlink(its.home.path('ws/sticker/cat.webp'));
  await expect(its.projections.apply(its.workspace, { enabled: true, packId: 'cats' }, digest)).rejects.toThrow('Files changed; review');
});

test('a change that was cut off is undone, unless somebody has edited meanwhile', async () => {
  await using its = await stickers();
  const { before, desired } = await its.projections.preview(its.workspace, { enabled: true, packId: 'nerith-color' });
  const encoded = (contents: typeof before) =>
    Object.fromEntries([...contents].map(([path, bytes]) => [path, bytes?.toString('base64') ?? null]));
  await mkdir(its.home.path('ws/.nerith'));
  await mkdir(its.home.path('ws/sticker'));
  await writeFile(
    its.home.path('ws/.nerith/sticker-transaction.json'),
    JSON.stringify({ before: encoded(before), after: encoded(desired) }),
  );
  await writeFile(its.home.path('ws/sticker/hi.webp'), 'edited');
  await expect(its.projections.recover(its.workspace)).rejects.toThrow('Sticker recovery needs review');
  await writeFile(its.home.path('ws/sticker/hi.webp'), webp('h'));
  await its.projections.recover(its.workspace);
  expect(await readdir(its.home.path('ws/sticker'))).toEqual([]);
  expect(await readdir(its.home.path('ws/.nerith'))).toEqual([]);
});

test('stickers go through no link', async () => {
  await using its = await stickers();
  await mkdir(its.home.path('elsewhere'));
  await symlink(its.home.path('elsewhere'), its.home.path('ws/sticker'));
  await expect(its.projections.initialize(its.workspace)).rejects.toThrow('Sticker paths must be regular files without symlinks');
  await unlink(its.home.path('ws/sticker'));
  await rename(its.home.path('elsewhere'), its.home.path('ws/sticker'));
  await its.projections.initialize(its.workspace);
});
