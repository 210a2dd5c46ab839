/*
 * Checks the parts that the platform adapters share: error texts, reconnecting, commands, the
 * registry, report formatting and attachments. Nothing here reaches a network; a manual clock, an
 * in-memory chat and arrays that collect replies and journal events stand in for the outside. Each
 * test builds its own objects, so none depends on another having run. Secrets get the closest
 * look, since they must stay out of both the error texts and the journal.
 */
import { TELEGRAM_CONNECTOR_DEFINITION } from '@corvask/connector-protocol/connector-catalogue.ts';
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { expect, test } from 'vitest';
import { MemoryChat } from '../../test/memory-chat.ts';
import { formatAdapterError, secretsOf } from './adapter-error.ts';
import { AdapterHealthTracker } from './adapter-health.ts';
import { decodeConnectorAttachment, isCanonicalBase64, replyMedia } from './attachment-content.ts';
import { CommandRegistry } from './command-registry.ts';
import { ConnectorRegistry } from './connector-registry.ts';
import { escapeMarkdown, formatInboxNotification, formatPlainInboxNotification } from './inbox-message.ts';
import type { ConnectorIOInput } from './io-journal.ts';
import { superviseLongConnection } from './long-connection.ts';

/**
 * Builds from the right, so the first message is the outermost error: `chain('a', 'b')` is an
 * error `a` with the cause `b`. Without messages it is undefined.
 */
const chain = (...messages: string[]): Error | undefined =>
  messages.reduceRight<Error | undefined>((cause, message) => new Error(message, { cause }), undefined);

// Repeated texts count once, so `same, same, other` gives two, and the walk ends at four, which
// drops the `5`. An error with an empty message is read by its code, and a wrapped error is found
// under `error` as well as `cause`. For undefined the walk never begins, and `String(error)`
// supplies the text.
test.for([
  [new Error('alone'), 'alone'],
  [chain('same', 'same', 'other'), 'same — other'],
  [chain('1', '2', '3', '4', '5'), '1 — 2 — 3 — 4'],
  [new Error('fetch failed', { cause: Object.assign(new AggregateError([]), { code: 'ECONNREFUSED' }) }), 'fetch failed — ECONNREFUSED'],
  [Object.assign(new Error('sending failed'), { error: new Error('socket hang up') }), 'sending failed — socket hang up'],
  ['a text', 'a text'],
  [undefined, 'undefined'],
] as const)('%o reads "%s"', ([error, text]) => {
  expect(formatAdapterError(error)).toBe(text);
});

test('neither the secrets of the adapter nor what looks like one is in the text', () => {
  const token = 'not/shaped like a key';
  // The spaces around the token must be trimmed, or it would not match the text below. `chatId` is
  // not a secret field, so the `42` has to survive.
  const secrets = secretsOf(TELEGRAM_CONNECTOR_DEFINITION, { enabled: true, settings: { botToken: ` ${token} `, chatId: '42' } });
  // The token appears once URL-encoded and once plain, and both must go. The Bearer value is not
  // among the adapter's secrets; only its shape gives it away.
  const error = new Error(`42 at https://x.org/${encodeURIComponent(token)}/send`, { cause: new Error(`${token}, Bearer abcdefgh12345`) });
  expect(formatAdapterError(error, secrets)).toBe('42 at https://x.org/[REDACTED]/send — [REDACTED], Bearer [REDACTED]');
});

test.for([
  ['is soon followed by the next', 0, 5000],
  ['but did not last long enough is none', 1, 60_000],
] as const)('sessions that do not come up are tried ever more rarely, and one that did %s', async ([, steadyMs, lastPause]) => {
  const clock = manualClock();
  const health = new AdapterHealthTracker('telegram', clock);
  const end = new AbortController();
  // Six sessions fail, and the seventh comes up and ends at once. The clock does not move in
  // between, so it lasted 0 ms: enough for a `steadyMs` of 0, which brings the pause back to 5000,
  // but not for 1, which leaves it at 60,000.
  const ups = [false, false, false, false, false, false, true];
  const supervision = superviseLongConnection({
    label: 'telegram',
    health,
    signal: end.signal,
    clock,
    random: () => 0.5,
    steadyMs,
    log: () => undefined,
    disconnect: () => new Promise(() => undefined), // a client that waits for ever
    runSession: async (up) => {
      if (ups.shift()) up();
      else throw new Error('no answer');
    },
  });
  const pauses: number[] = [];
  for (let session = 0; session < 7; session += 1) {
    // Lets the time pass after which a `disconnect` that never settles is given up; only then is
    // the next attempt scheduled.
    await clock.advance(10_000);
    const { status, nextAttemptAt = '' } = health.get();
    expect(status).toBe('degraded');
    pauses.push(Date.parse(nextAttemptAt) - clock.now());
    await clock.advance(pauses.at(-1) ?? 0);
  }
  // The pause doubles from 5000, and the fifth would be 80,000 but is held at 60,000.
  expect(pauses).toEqual([5000, 10_000, 20_000, 40_000, 60_000, 60_000, lastPause]);
  // Nothing moves the clock after this, so the await below ends only if the abort itself breaks
  // off the waiting.
  end.abort();
  await supervision;
});

test('a command is found however it is written, journaled without names, and its failure handed on without secrets', async () => {
  const events: ConnectorIOInput[] = [];
  const recorder = { record: async (event: ConnectorIOInput) => void events.push(event) };
  const commands = new CommandRegistry('telegram', recorder, (error) => formatAdapterError(error, ['the-token']));
  const replies: string[] = [];
  const call = { connectorId: 'telegram', userId: '12345', reply: async (text: string) => void replies.push(text) };
  commands.register('/Status ', ({ command, reply }) => reply(command));
  commands.register('fail', () => Promise.reject(new Error('no: the-token')));
  // `/Status ` was stored without its slash, space and capital, so this is the same name.
  expect(() => commands.register('status', async () => undefined)).toThrow('Connector command already registered: status');
  expect(() => commands.register('/ ', async () => undefined)).toThrow('Connector command name cannot be empty');
  // An unknown command yields false and leaves no event in the journal, as the list below shows.
  expect(await commands.execute({ ...call, command: 'other' })).toBe(false);
  expect(await commands.execute({ ...call, command: 'STATUS' })).toBe(true);
  await expect(commands.execute({ ...call, command: '/fail' })).rejects.toThrow('no');
  expect(replies).toEqual(['status']);
  const user = expect.stringMatching(/^sha256:[0-9a-f]{20}$/);
  expect(events.map(({ stage, payload }) => [stage, payload])).toEqual([
    ['command.received', { command: 'status', user, chat: undefined }],
    ['command.replied', { message: 'status' }],
    ['command.received', { command: 'fail', user, chat: undefined }],
    ['command.failed', { error: 'no: [REDACTED]' }],
  ]);
  expect(new Set(events.map(({ correlationId }) => correlationId)).size).toBe(2);
});

test('the registry knows each connector once, and by its own name', () => {
  const registry = new ConnectorRegistry();
  const { registration } = new MemoryChat();
  registry.register(registration);
  expect(() => registry.register(registration)).toThrow('Connector adapter already registered: telegram');
  expect(registry.create('telegram').id).toBe('telegram');
  expect(() => registry.create('slack')).toThrow('Unknown connector adapter: slack');
  // The id is now `slack`, but the factory still makes a `telegram` adapter, which `create` must
  // notice.
  registry.register({ ...registration, definition: { ...registration.definition, id: 'slack' } });
  expect(() => registry.create('slack')).toThrow('Connector adapter factory mismatch: expected slack, got telegram');
  expect(registry.definitions().map(({ id }) => id)).toEqual(['telegram', 'slack']);
});

test('a report reads well with and without Markdown, and is cut where a chat has had enough', () => {
  const report = {
    id: 'e',
    createdAt: '2030-01-01T00:00:00Z',
    workspaceId: 'w_1',
    title: 'A.B',
    body: ` *bold* ${'x'.repeat(1592)}😀 `,
    href: 'http://x/inbox',
    provenance: { actorLabel: ' ', resumeId: 'r-1' },
  };
  // Trimmed, the body has 7 + 1592 + 2 = 1601 UTF-16 units, as the emoji takes two. The emoji goes
  // as a whole and one ellipsis takes its place, which makes 1600 and leaves no half of a pair.
  const body = `*bold* ${'x'.repeat(1592)}…`;
  expect(formatInboxNotification(report)).toBe(`**A\\.B**\nWorkspace: w\\_1\nFrom: @r\\-1\n\n${body}\n\nhttp://x/inbox`);
  expect(formatPlainInboxNotification({ ...report, href: undefined, provenance: { actorLabel: 'codex', resumeId: 'r-1' } })).toBe(
    `A.B\nWorkspace: w_1\nFrom: codex · @r-1\n\n${body}`,
  );
  expect(escapeMarkdown('\\`*_{}[]()#+-.!|>a')).toBe('\\\\\\`\\*\\_\\{\\}\\[\\]\\(\\)\\#\\+\\-\\.\\!\\|\\>a');
});

// Node's own decoder lets missing padding, the URL alphabet and line breaks pass, so the check has
// to refuse them itself. The last text, 350,000 groups of four, shows that length alone does not
// break it.
test.for([
  ['', true],
  ['QUJD', true],
  ['QUI=', true],
  ['QQ==', true],
  ['QUI', false],
  ['QQ=', false],
  ['Q===', false],
  ['QU=D', false],
  ['QU-_', false],
  ['QUJD\n', false],
  ['A'.repeat(1_400_000), true],
] as const)('%j is whole base64: %s', ([text, expected]) => {
  expect(isCanonicalBase64(text)).toBe(expected);
});

test('a file without content is a file', () => {
  const contentSha256 = 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855';
  const empty = { filename: 'a', mediaType: 'text/plain', sizeBytes: 0, contentSha256, contentBase64: '' };
  expect(decodeConnectorAttachment(empty).content).toHaveLength(0);
  // Only the size differs from the accepted file, so it alone causes the error.
  expect(() => decodeConnectorAttachment({ ...empty, sizeBytes: 1 })).toThrow('Connector attachment size mismatch: a');
});

// A `market/` path needs no extension to be an image. `.webp` makes a sticker in either case,
// while `sticker/.png` has no name before its extension and counts as a plain image.
test.for([
  ['market/yfinance|AAPL/1d', 'image'],
  ['sticker/happy.WEBP', 'sticker'],
  ['sticker/happy.gif', 'file'],
  ['sticker/.png', 'image'],
  ['a/b.JPEG', 'image'],
  ['a/b.pdf', 'file'],
] as const)('%s is shown as %s', ([path, expected]) => {
  expect(replyMedia(path)).toBe(expected);
});
