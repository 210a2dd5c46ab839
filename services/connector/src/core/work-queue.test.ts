import { readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test, vi } from 'vitest';
import { openChatService } from '../../test/chat-service.ts';
import { createConnectorWorkQueue } from './work-queue.ts';

const file = 'data/state/connector-work-queue.json';

async function queue() {
  const home = await tempHome();
  const clock = manualClock();
  const open = () => createConnectorWorkQueue({ home: home.root, clock });
  return { home, clock, open, work: open(), [Symbol.asyncDispose]: home[Symbol.asyncDispose] };
}

test('work is lent in order, comes back when its lease ends, and is gone once it is settled', async () => {
  await using opened = await queue();
  const { home, clock, work } = opened;
  expect((await work.claim('inbound', 9)).items).toEqual([]);
  expect(await readdir(home.root)).toEqual([]);
  await Promise.all(['a', 'b', 'c', 'a'].map((id) => work.enqueue('inbound', id, { text: id })));
  await work.enqueue('uta', 'a', {});
  const first = await work.claim('inbound', 2);
  expect(first.items).toEqual([
    { id: 'a', payload: { text: 'a' } },
    { id: 'b', payload: { text: 'b' } },
  ]);
  expect((await work.claim('inbound', 9)).items.map(({ id }) => id)).toEqual(['c']);
  await work.release(first.claimId, ['b', 'c']);
  expect((await work.claim('inbound', 9)).items.map(({ id }) => id)).toEqual(['b']);
  await clock.advance(30_000);
  const second = await work.claim('inbound', 1);
  expect(second.items.map(({ id }) => id)).toEqual(['a']);
  await work.ack(first.claimId, ['a']);
  await clock.advance(30_000);
  await work.ack(second.claimId, ['a', 'b']); // late, but not claimed again yet
  expect((await work.claim('inbound', 9)).items.map(({ id }) => id)).toEqual(['b', 'c']);
  clock.set(-3_600_000);
  expect((await work.claim('inbound', 9)).items).toHaveLength(2);
});

test('what was lent to a runtime that has ended comes before what is newer', async () => {
  await using opened = await queue();
  const { work } = opened;
  const claimed = async (taker?: string) => (await work.claim('inbound', 9, taker)).items.map(({ id }) => id);
  await work.enqueue('inbound', 'Buy 9', {});
  expect(await claimed('before')).toEqual(['Buy 9']);
  await work.enqueue('inbound', 'No!', {});
  expect(await claimed()).toEqual(['No!']);
  expect(await claimed('now')).toEqual(['Buy 9']);
  expect(await claimed('now')).toEqual([]);
});

test('both items and claims outlive a restart, sealed', async () => {
  await using opened = await queue();
  const { home, clock, open, work } = opened;
  await work.enqueue('artifact', 'a', { entryId: 'secret report' });
  const { claimId } = await work.claim('artifact', 1);
  expect(await readFile(home.path(file), 'utf8')).not.toContain('secret report');
  expect((await stat(home.path(file))).mode & 0o777).toBe(0o600);
  const restarted = open();
  expect((await restarted.claim('artifact', 1)).items).toEqual([]);
  await clock.advance(30_000);
  expect((await open().claim('artifact', 1)).items).toEqual([{ id: 'a', payload: { entryId: 'secret report' } }]);
  await restarted.ack(claimId, ['a']);
  expect((await open().claim('artifact', 1)).items).toEqual([]);
});

test('a full kind refuses more, lent items count, and the others are not held up', async () => {
  await using opened = await queue();
  const { work } = opened;
  for (let n = 0; n < 20; n += 1) await work.enqueue('artifact', `a${n}`, n);
  await work.claim('artifact', 20);
  await expect(work.enqueue('artifact', 'more', 1)).rejects.toThrow('Connector artifact queue is full. Try again.');
  await work.enqueue('artifact', 'a0', 1);
  await work.enqueue('uta', 'more', 1);
});

test('what changes nothing writes nothing', async () => {
  await using opened = await queue();
  const { home, work } = opened;
  await work.enqueue('uta', 'a', 1);
  const before = await readFile(home.path(file), 'utf8');
  const { claimId } = await work.claim('uta', 0);
  await work.enqueue('uta', 'a', 2);
  await work.ack(claimId, ['a']);
  await work.release(claimId, []);
  expect(await readFile(home.path(file), 'utf8')).toBe(before);
});

test.for(['{"version":1,"entries":[]}', '{"$sealed":'])('a file with %s is kept aside, and what comes next is taken', async (damaged) => {
  await using opened = await queue();
  const { home } = opened;
  await opened.work.enqueue('uta', 'a', 1);
  using _ = vi.spyOn(console, 'warn').mockReturnValue();
  await writeFile(home.path(file), damaged);
  const work = opened.open();
  await work.enqueue('uta', 'b', 1);
  expect((await work.claim('uta', 1)).items).toEqual([{ id: 'b', payload: 1 }]);
  const kept = (await readdir(dirname(home.path(file)))).find((name) => name.startsWith('connector-work-queue.json.unreadable-'));
  expect(await readFile(join(dirname(home.path(file)), kept ?? ''), 'utf8')).toBe(damaged);
});

test('a write that fails leaves the queue as it was', async () => {
  await using opened = await queue();
  const { home, work } = opened;
  await writeFile(home.path('data'), 'in the way');
  await expect(work.enqueue('uta', 'a', 1)).rejects.toThrow(/./);
  const { rm } = await import('node:fs/promises');
  await rm(home.path('data'));
  expect((await work.claim('uta', 1)).items).toEqual([]);
});

test('what the owner writes in the moment in which the chat service stops is there for the next one', async () => {
  await using opened = await queue();
  const { home, work } = opened;
  const service = await openChatService({ home });
  void service.requests.acceptInbound({ connectorId: 'telegram', eventId: '1', text: 'No, keep it', userId: '1', chatId: 'chat-1' });
  await service.stop();
  expect((await work.claim('inbound', 9)).items).toMatchObject([{ payload: { text: 'No, keep it' } }]);
});
