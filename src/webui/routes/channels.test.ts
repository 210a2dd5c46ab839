import { readFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { openWebChannels } from '../../core/web-channels.ts';
import { createChannelsRoutes } from './channels.ts';
import { routeClient } from '#test/route-client.ts';

const file = 'data/config/web-subchannels.json';
const standard = { id: 'default', label: 'Nerith' };

async function openChannels(files: Record<string, unknown> = {}) {
  const home = await tempHome(files);
  const channels = await openWebChannels(home.root);
  return { home, channels, call: routeClient(createChannelsRoutes(channels)), [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('channels get an id of their label, also when they are created at once', async () => {
  await using web = await openChannels();
  expect(await web.call('GET', '/')).toEqual([200, { channels: [standard] }]);
  const create = (label: string) => web.call('POST', '/', { label, systemPrompt: '', disabledTools: [] });
  const answers = await Promise.all([' Research Desk ', 'Research-Desk!', 'default', '研究'].map(create));
  expect(answers).toEqual([
    [201, { channel: { id: 'research-desk', label: 'Research Desk' } }],
    [201, { channel: { id: 'research-desk-2', label: 'Research-Desk!' } }],
    [201, { channel: { id: 'default-2', label: 'default' } }],
    [201, { channel: { id: expect.stringMatching(/^channel-[0-9a-f]{6}$/), label: '研究' } }],
  ]);
  expect(await web.call('POST', '/', { label: ' NERITH ' })).toEqual([409, { error: 'A channel named "NERITH" already exists' }]);
  expect(await create('research desk')).toMatchObject([409, {}]);
  expect(await create('  ')).toEqual([400, { error: 'name is required' }]);
  expect(await web.call('GET', '/')).toMatchObject([200, { channels: [standard, {}, {}, {}, {}] }]);
});

test('an edit changes what it names and removes what it empties', async () => {
  await using web = await openChannels({ [file]: [{ id: 'desk', label: 'Desk', systemPrompt: 'Be brief', disabledTools: ['a'] }] });
  expect(await web.call('PUT', '/desk', { profile: 'fast', disabledTools: [] })).toEqual([
    200,
    { channel: { id: 'desk', label: 'Desk', systemPrompt: 'Be brief', profile: 'fast' } },
  ]);
  expect(await web.call('PUT', '/desk', { systemPrompt: '', id: 'other' })).toEqual([
    200,
    { channel: { id: 'desk', label: 'Desk', profile: 'fast' } },
  ]);
  const before = await readFile(web.home.path(file), 'utf8');
  expect(await web.call('PUT', '/desk', { label: '' })).toMatchObject([500, {}]);
  expect(await web.call('PUT', '/desk', '{')).toEqual([400, { error: 'Invalid JSON' }]);
  expect(await web.call('PUT', '/nowhere', { label: 'x' })).toEqual([404, { error: 'channel not found' }]);
  expect(await readFile(web.home.path(file), 'utf8')).toBe(before);
  expect(await web.call('PUT', '/default', { label: ' ', profile: 'deep' })).toEqual([200, { channel: { ...standard, profile: 'deep' } }]);
  expect(await web.call('GET', '/')).toMatchObject([200, { channels: [{ profile: 'deep' }, { id: 'desk' }] }]);
});

test('a deleted channel leaves its transcript to the next one of its name', async () => {
  await using web = await openChannels({ [file]: [{ id: 'desk', label: 'Desk' }] });
  const first = await web.channels.transcript('desk')?.appendUser('Hello');
  expect(await web.call('DELETE', '/desk')).toEqual([200, { success: true }]);
  expect(await web.call('DELETE', '/desk')).toEqual([404, { error: 'channel not found' }]);
  expect(await web.call('DELETE', '/default')).toEqual([400, { error: 'cannot delete default channel' }]);
  expect(web.channels.transcript('desk')).toBeUndefined();
  await web.call('POST', '/', { label: 'Desk' });
  expect(await web.channels.transcript('desk')?.appendUser('Again')).toMatchObject({ parentUuid: first?.uuid });
});

test('a transcript that a crash cut short is opened, kept and continued on a new line', async () => {
  using warn = vi.spyOn(console, 'warn').mockReturnValue();
  const whole = '{"type":"user","uuid":"u1"}\n{"type":"progress","uuid":"p1"}\n';
  await using web = await openChannels({ 'data/sessions/web/default.jsonl': `${whole}{"type":"assist` });
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('web/default.jsonl'));
  const transcript = web.channels.transcript('default');
  const appended = await Promise.all([
    transcript?.appendUser('one'),
    transcript?.appendAssistant([{ type: 'text', text: 'two' }], 'x', { a: 1 }),
  ]);
  expect(appended).toMatchObject([
    { parentUuid: 'u1', sessionId: 'web/default', message: { role: 'user', content: 'one' }, provider: 'human' },
    { parentUuid: appended[0]?.uuid, provider: 'x', metadata: { a: 1 } },
  ]);
  expect(await transcript?.readAll()).toEqual([{ type: 'user', uuid: 'u1' }, ...appended]);
  expect(await readFile(web.home.path('data/sessions/web/default.jsonl'), 'utf8')).toContain(`${whole}{"type":"assist\n{`);

  for (const uuid of ['b1', 'b2']) await transcript?.appendRaw({ type: 'system', subtype: 'compact_boundary', uuid });
  const last = await transcript?.appendUser('three');
  expect(await transcript?.readActive()).toEqual([{ type: 'system', subtype: 'compact_boundary', uuid: 'b2' }, last]);
});
