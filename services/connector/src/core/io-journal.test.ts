import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import { attachmentOf } from '../../test/adapter-suite.ts';
import { ConnectorIOJournal, journalArtifactPayload, journalNotificationPayload } from './io-journal.ts';

const event = (n: number, text = '') => ({ correlationId: 'c', direction: 'inbound', stage: 'test', payload: { n, text } }) as const;

async function numbers(file: string) {
  const lines = (await readFile(file, 'utf8')).trimEnd().split('\n');
  return lines.map((line) => (JSON.parse(line) as { payload: { n: number } }).payload.n);
}

test('events stand in the order in which they were told, and the file before the current one is kept', async () => {
  await using home = await tempHome();
  const path = home.path('logs/connector-io.jsonl');
  const journal = new ConnectorIOJournal({ path, warn: console.error, maxBytes: 1000 });
  for (const n of [1, 2, 3]) void journal.record(event(n));
  await journal.flush();
  expect(await numbers(path)).toEqual([1, 2, 3]);
  expect(Object.keys(JSON.parse((await readFile(path, 'utf8')).split('\n')[0] ?? '') as object)).toEqual(
    'version eventId at correlationId direction stage payload'.split(' '),
  );
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  await journal.record(event(4, 'x'.repeat(2000)));
  expect([await numbers(path), await numbers(`${path}.1`)]).toEqual([[4], [1, 2, 3]]);
  await journal.record(event(5));
  expect([await numbers(path), await numbers(`${path}.1`)]).toEqual([[5], [4]]);
});

test('an event that cannot be written is lost with a warning, and the next one is not', async () => {
  await using home = await tempHome();
  const warnings: string[] = [];
  const path = home.path('logs/connector-io.jsonl');
  const journal = new ConnectorIOJournal({ path, warn: (text) => warnings.push(text) });
  await writeFile(home.path('logs'), 'in the way');
  await journal.record(event(1));
  expect(warnings).toEqual([expect.stringContaining('Connector I/O journal unavailable: ')]);
  await rm(home.path('logs'));
  await mkdir(home.path('logs'));
  await journal.record(event(2));
  expect(await readFile(path, 'utf8')).toContain('"n":2');
});

test('of files only the evidence is journaled', () => {
  const source = { sizeBytes: 9, contentSha256: 'b'.repeat(64) };
  const attachment = { ...attachmentOf('a.md', 'text'), source };
  const { contentBase64, source: _, ...evidence } = attachment;
  const notification = { id: 'e', createdAt: '2030-01-01T00:00:00Z', workspaceId: 'w', title: 't', body: 'b' };
  expect(journalNotificationPayload(notification)).toEqual({ notification });
  expect(journalNotificationPayload({ ...notification, attachments: [attachment] })).toEqual({
    notification,
    attachmentEvidence: [{ ...evidence, source, normalized: true }],
  });
  const ids = { requestId: 'r', entryId: 'e', docIndex: 0 };
  const delivered = journalArtifactPayload({ ...ids, connectorId: 'c', attachment });
  expect(delivered).toEqual({ ...ids, ...evidence });
  expect(JSON.stringify(delivered)).not.toContain(contentBase64);
});
