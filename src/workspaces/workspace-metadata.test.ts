/*
 * Checks two small JSON files of a workspace, its metadata and its harness receipt, by writing
 * them to a temporary directory and reading them back through their schemas.
 */
import { readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { readHarnessSource } from './harness/harness-source.ts';
import { readWorkspaceMetadata, writeWorkspaceMetadata } from './workspace-metadata.ts';

const invalid = (error: string) => ({ ok: false, reason: 'invalid', error: expect.stringContaining(error) as string });

// The size limit is inclusive: two braces and 16,382 spaces make exactly 16,384 bytes and pass,
// one more space fails. `defaultAgent` is refused as an unknown key.
test.for([
  ['{"displayName":" Desk "}', { ok: true, metadata: { displayName: 'Desk' } }],
  ['{"displayName":"  "}', invalid('displayName: ')],
  ['{"defaultAgent":"pi"}', invalid('defaultAgent')],
  ['{', invalid('invalid JSON: ')],
  [`{}${' '.repeat(16_382)}`, { ok: true, metadata: {} }],
  [`{}${' '.repeat(16_383)}`, invalid('workspace metadata file too large (max 16384 bytes)')],
] as const)('metadata %.40s', async ([text, expected]) => {
  await using home = await tempHome({ '.nerith/workspace.json': text });
  expect(await readWorkspaceMetadata(home.root)).toEqual(expected);
});

test('metadata is checked before it is written', async () => {
  await using home = await tempHome();
  expect(await readWorkspaceMetadata(home.root)).toEqual({ ok: false, reason: 'absent' });
  expect(await writeWorkspaceMetadata(home.root, { description: ' x ' })).toEqual({ description: 'x' });
  await expect(writeWorkspaceMetadata(home.root, { description: 'x'.repeat(1001) })).rejects.toThrow();
  // The rejected description of 1001 characters left the earlier file as it was, since checking
  // comes before writing.
  expect(await readFile(home.path('.nerith/workspace.json'), 'utf8')).toBe('{\n  "description": "x"\n}\n');
});

test.for([
  [{}, true],
  [{ commit: 'A'.repeat(40) }, false],
  [{ schemaVersion: 2 }, false],
  [{ version: undefined }, false],
] as const)('a receipt with %j can be used: %s', async ([change, usable]) => {
  // The extra key is dropped on reading and does no harm. An undefined `version` disappears in
  // JSON, so that case stands for a receipt without the key.
  const receipt = { schemaVersion: 1, template: 'verdane-v2', repository: 'r', version: '1', commit: 'a'.repeat(40) };
  await using home = await tempHome({ '.nerith/harness-source.json': { ...receipt, extra: 1, ...change } });
  expect(await readHarnessSource(home.root)).toEqual(usable ? receipt : null);
});
