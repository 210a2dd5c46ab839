/*
 * Tests the layout routes on a temporary home folder, through the same calls that a client would
 * make. Reading is lenient: whatever is stored, a complete layout comes back. Writing is strict: a
 * faulty proposal is refused with a message and leaves the stored layout as it was. The last test
 * also compares the file with the answer and provokes a failing write.
 */
import { readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { defaultUiLayout, uiLayoutPath, type UiLayout } from '../../core/ui-layout.ts';
import { routeClient } from '#test/route-client.ts';
import { createUiLayoutRoutes } from './ui-layout.ts';

async function openLayout(files: Record<string, unknown> = {}) {
  const home = await tempHome(files);
  const file = uiLayoutPath(home.root);
  return { file, call: routeClient(createUiLayoutRoutes(file)), [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

/**
 * What a stored object without groups gives: the pages spread over the built-in groups.
 */
const byPageOrder = [
  { id: 'primary', items: ['chat', 'verdane', 'inbox', 'tracked', 'market', 'issue'] },
  { id: 'beta', items: ['prediction', 'portfolio', 'office', 'connectors'] },
  { id: 'system', items: ['workspaces', 'automation', 'settings', 'dev'] },
];

// In the damaged layout, the text, the unknown id, the blank label and the second custom:b are
// dropped. The name constructor is one that plain objects inherit, so a careless lookup would find
// it. Page dev stays where it came first, in custom:b, and is missing from beta and system. Pages
// that were not placed return to their usual groups, and settings cannot be hidden.
test.for<[string, unknown, Partial<UiLayout>]>([
  ['nothing', undefined, defaultUiLayout()],
  ['a cut file', '{"version":1', defaultUiLayout()],
  ['an empty object', {}, { groups: byPageOrder as UiLayout['groups'], hidden: [] }],
  [
    'a damaged layout',
    {
      groups: [
        'x',
        { id: 'constructor', items: ['chat'] },
        { id: 'custom:a', label: ' ', items: ['chat'] },
        { id: 'custom:b', label: ' Mine ', items: ['dev', 'nowhere', 'dev'] },
        { id: 'custom:b', label: 'Again', items: ['chat'] },
        { id: 'beta', label: 'dropped', items: ['dev', 'inbox'] },
      ],
      hidden: ['settings', 'chat', 'chat'],
    },
    {
      version: 1,
      groups: [
        { id: 'primary', items: ['chat', 'verdane', 'tracked', 'market', 'issue'] },
        { id: 'custom:b', label: 'Mine', items: ['dev'] },
        { id: 'beta', items: ['inbox', 'prediction', 'portfolio', 'office', 'connectors'] },
        { id: 'system', items: ['workspaces', 'automation', 'settings'] },
      ],
      hidden: ['chat'],
    },
  ],
])('%s reads as a complete layout', async ([_name, stored, expected]) => {
  await using layout = await openLayout(stored === undefined ? {} : { 'data/ui-layout.json': stored });
  expect(await layout.call('GET', '/')).toEqual([200, expect.objectContaining(expected)]);
});

const group = (id: string, more: object = {}) => ({ id, items: [], ...more });
/**
 * The longest id that is accepted, with 63 characters after the colon. One more makes it unknown
 * in the table below.
 */
const longest = `custom:${'a'.repeat(63)}`;

// Every row breaks a single rule, so the message shows which check refused it. The label of 41
// characters lies just above the limit of 40.
test.for<[string, unknown[], string[]]>([
  ['Unknown group id: x', [group('x')], []],
  ['Unknown group id: custom:_a', [group('custom:_a', { label: 'A' })], []],
  [`Unknown group id: ${longest}a`, [group(`${longest}a`, { label: 'A' })], []],
  ['Duplicate group id: primary', [group('primary'), group('primary')], []],
  ['Custom groups need a label', [group('custom:a', { label: '  ' })], []],
  ['Group label must be at most 40 characters', [group('custom:a', { label: 'a'.repeat(41) })], []],
  ['Page appears in more than one group: chat', [group('beta', { items: ['chat', 'chat'] })], []],
  ['Settings cannot be hidden from the Activity Bar', [group('beta')], ['settings']],
])('refused: %s', async ([message, groups, hidden]) => {
  await using layout = await openLayout();
  expect(await layout.call('PUT', '/', { version: 1, groups, hidden })).toEqual([400, { error: 'invalid_ui_layout', message }]);
  // The refused proposal must not have left anything behind, so the default still comes back.
  expect(await layout.call('GET', '/')).toEqual([200, defaultUiLayout()]);
});

test('a layout is stored complete, and a write that fails is told', async () => {
  await using layout = await openLayout();
  // Sends one custom group and no hidden list. The answer adds the built-in groups around it and
  // trims the label.
  const [status, answer] = await layout.call('PUT', '/', { version: 1, groups: [group(longest, { label: ' Mine ' })] });
  expect([status, answer]).toMatchObject([
    200,
    { groups: [{ id: 'primary' }, { id: longest, label: 'Mine' }, { id: 'beta' }, { id: 'system' }] },
  ]);
  expect(await readFile(layout.file, 'utf8')).toBe(`${JSON.stringify(answer, null, 2)}\n`);
  expect(await layout.call('PUT', '/', '{')).toEqual([400, { error: 'invalid_ui_layout', message: 'Expected a JSON object' }]);

  // A file named data stands where the folder should be, so the layout cannot be written.
  await using blocked = await openLayout({ data: 'a file in the way' });
  expect(await blocked.call('PUT', '/', answer)).toEqual([
    500,
    { error: 'ui_layout_write_failed', message: expect.stringMatching(/^FileWriteError: Could not write/) },
  ]);
});
