/*
 * Checks the record schemas of the connector API at their limits, and the small helpers that go
 * with them. A table feeds records that differ from a valid base in one respect to `faults`, which
 * reduces a parse to the paths of its issues. The tests after it cover defaults, expiry, the
 * built-in catalogue and the failure sentences. The base records are shared by the cases, so a
 * case spreads one into a new object instead of changing it.
 */
import { expect, test } from 'vitest';
import type * as z from 'zod';
import { connectorAttachmentSchema } from './attachment.ts';
import { isConnectorActionExpired } from './chat-request.ts';
import { BUILTIN_CONNECTOR_DEFINITIONS, builtinConnectorHasCapability } from './connector-catalogue.ts';
import { connectorAdapterMutationSchema, connectorConfigSchema, isInboxPushEnabled } from './connector-config.ts';
import { connectorDefinitionSchema } from './connector-definition.ts';
import {
  artifactFailureMessage,
  connectorArtifactFailureReasonSchema,
  connectorArtifactFailureSchema,
  connectorArtifactRequestSchema,
} from './inbox-file-request.ts';
import { inboxNotificationSchema } from './inbox-notification.ts';
import { inboundOwnerMessageSchema, ownerChatMessageSchema } from './owner-chat.ts';
import { connectorModelRequestSchema } from './session-model.ts';
import { connectorUtaFailureReasonSchema, connectorUtaFailureSchema, connectorUtaRequestSchema, utaFailureMessage } from './uta-review.ts';

const createdAt = '2030-01-01T00:00:00.000Z';
/**
 * The case with 1,400,000 characters of content keeps this `sizeBytes` of 0 and still has to pass:
 * the schema does not compare the two. A file of 1,048,576 bytes takes 349,526 groups of four
 * base64 characters, 1,398,104 in all, so it fits within that limit.
 */
const attachment = { filename: 'a.md', mediaType: 'text/markdown', sizeBytes: 0, contentSha256: 'a'.repeat(64), contentBase64: '' };
const notification = { id: 'e', createdAt, workspaceId: 'w', title: 't' };
/**
 * "final" may come without text, so the base passes as it stands; the same record as "progress" is
 * at fault in `text`.
 */
const event = { id: 'e', adapterId: 'telegram', conversationId: 'c', phase: 'final' };
/**
 * Sits on the highest index allowed, so the plain case already tests the upper bound and 1000 is
 * the first number past it.
 */
const fileRequest = { requestId: 'art-1', connectorId: 'telegram', entryId: 'e', docIndex: 999, createdAt };
/**
 * A review needs neither account nor hash. Changed to "push" alone it gets two issues, `utaId`
 * before `pendingHash`, in the order in which the schema's refinement goes through them.
 */
const utaRequest = { requestId: 'uta-1', connectorId: 'telegram', createdAt, action: 'review' };
/**
 * Null is a valid choice for `model` and `effort`, whereas a model of blanks is trimmed to nothing
 * and refused. The schema is strict, and an extra key is reported at the object that holds it,
 * hence the path `selection` and not `selection.extra`.
 */
const selection = { credential: 'native', model: null, effort: null };

/** Where a record is at fault; none for one that passes. */
const faults = (schema: z.ZodType, record: unknown) => schema.safeParse(record).error?.issues.map(({ path }) => path.join('.')) ?? [];

// Each row ends with the paths expected to be at fault, nested ones joined with dots, and an empty
// list means that the record passes.
test.for<[name: string, schema: z.ZodType, record: object, faults: string[]]>([
  ['attachment of 1 MiB', connectorAttachmentSchema, { ...attachment, sizeBytes: 1_048_576 }, []],
  ['attachment of a byte more', connectorAttachmentSchema, { ...attachment, sizeBytes: 1_048_577 }, ['sizeBytes']],
  ['attachment with the longest content', connectorAttachmentSchema, { ...attachment, contentBase64: 'A'.repeat(1_400_000) }, []],
  ['attachment with too much', connectorAttachmentSchema, { ...attachment, contentBase64: 'A'.repeat(1_400_001) }, ['contentBase64']],
  ['attachment with a digest in capitals', connectorAttachmentSchema, { ...attachment, contentSha256: 'A'.repeat(64) }, ['contentSha256']],
  ['notification', inboxNotificationSchema, { ...notification, createdAt: '2030-01-01T00:00:00Z' }, []],
  ['notification with an offset', inboxNotificationSchema, { ...notification, createdAt: '2030-01-01T01:00:00+01:00' }, ['createdAt']],
  [
    'notification with six files',
    inboxNotificationSchema,
    { ...notification, attachments: '123456'.split('').map(() => attachment) },
    ['attachments'],
  ],
  ['final event without text', ownerChatMessageSchema, event, []],
  ['event with an empty text', ownerChatMessageSchema, { ...event, text: '' }, ['text']],
  ['progress without text', ownerChatMessageSchema, { ...event, phase: 'progress' }, ['text']],
  ['lease that is too short', ownerChatMessageSchema, { ...event, activityLeaseMs: 999 }, ['activityLeaseMs']],
  ['owner text that is too long', inboundOwnerMessageSchema, { connectorId: 'c', userId: 'u', text: 'x'.repeat(32_769) }, ['text']],
  ['file request', connectorArtifactRequestSchema, fileRequest, []],
  ['file request past the last index', connectorArtifactRequestSchema, { ...fileRequest, docIndex: 1000 }, ['docIndex']],
  ['file request between two files', connectorArtifactRequestSchema, { ...fileRequest, docIndex: 1.5 }, ['docIndex']],
  ['review', connectorUtaRequestSchema, utaRequest, []],
  ['push of nothing', connectorUtaRequestSchema, { ...utaRequest, action: 'push' }, ['utaId', 'pendingHash']],
  ['push', connectorUtaRequestSchema, { ...utaRequest, action: 'push', utaId: 'a', pendingHash: 'f'.repeat(16) }, []],
  ['push of a long hash', connectorUtaRequestSchema, { ...utaRequest, pendingHash: 'f'.repeat(17) }, ['pendingHash']],
  ['mutation that only switches off', connectorAdapterMutationSchema, { enabled: false }, []],
  ['mutation that only removes', connectorAdapterMutationSchema, { removeSecrets: ['botToken'] }, []],
  ['mutation that unsets too much', connectorAdapterMutationSchema, { unset: Array(33).fill('a') }, ['unset']],
  ['later version of the settings', connectorConfigSchema, { version: 2 }, ['version']],
  ['setting that is no plain value', connectorConfigSchema, { adapters: { a: { settings: { b: null } } } }, ['adapters.a.settings.b']],
  ['model choice', connectorModelRequestSchema, { selection, revision: 'r'.repeat(100) }, []],
  ['model of blanks', connectorModelRequestSchema, { selection: { ...selection, model: '  ' } }, ['selection.model']],
  ['model choice with more in it', connectorModelRequestSchema, { selection: { ...selection, extra: 1 } }, ['selection']],
])('%s', ([, schema, record, expected]) => {
  // The whole list is compared, so a second fault that nobody expected fails the case as much as a
  // missing one.
  expect(faults(schema, record)).toEqual(expected);
});

test('what a record leaves out is filled in, anew each time, and what it does not know is dropped', () => {
  const config = connectorConfigSchema.parse({ more: 1 });
  expect(config).toEqual({ version: 1, adapters: {} });
  // Changes the first result on purpose: if the default for `adapters` were one shared object,
  // "telegram" would turn up in the next parse.
  config.adapters['telegram'] = { enabled: true, settings: {} };
  expect(connectorConfigSchema.parse({}).adapters).toEqual({});
  expect(inboxNotificationSchema.parse(notification).body).toBe('');
});

test('a mutation that changes nothing says so', () => {
  // An empty `set` counts as no change, although the key itself is present.
  expect(connectorAdapterMutationSchema.safeParse({ set: {} }).error?.issues[0]?.message).toBe('Connector adapter mutation is empty.');
});

test('only the plain word "no" keeps reports out of the chat', () => {
  // The string "false" and a missing setting both leave the push on; it takes the boolean to
  // switch it off.
  expect([{ inboxPush: false }, { inboxPush: 'false' }, {}].map(isInboxPushEnabled)).toEqual([false, true, true]);
});

// The second value is added to `createdAt` to give the time of the check. Exactly a minute is
// still in time and a millisecond more is not; a request dated more than a minute ahead is expired
// as well. A date that cannot be read must also count as expired, though a plain "greater than" on
// its NaN would be false.
test.for([
  [createdAt, 60_000, false],
  [createdAt, 60_001, true],
  [createdAt, -60_001, true],
  ['yesterday', 0, true],
] as const)('a request of %s is expired after %i ms: %s', ([time, later, expected]) => {
  expect(isConnectorActionExpired(time, Date.parse(createdAt) + later)).toBe(expected);
});

test('the catalogue fits its own schema, and only bots that hear ordinary messages carry a talk with an agent', () => {
  // Comparing the parsed copy with the original also catches a key that the schema would drop or a
  // default that it would fill in.
  for (const definition of BUILTIN_CONNECTOR_DEFINITIONS) expect(connectorDefinitionSchema.parse(definition)).toEqual(definition);
  const ids = BUILTIN_CONNECTOR_DEFINITIONS.map(({ id }) => id);
  expect(ids).toEqual(['discord', 'telegram', 'slack', 'feishu']);
  // "matrix" is not in the catalogue: an unknown id has to give false, not throw.
  expect([...ids, 'matrix'].filter((id) => builtinConnectorHasCapability(id, 'desk'))).toEqual(['telegram', 'feishu']);
  // The connectors with a `chatId` field have to be the same ones that have the "desk" capability.
  const learning = BUILTIN_CONNECTOR_DEFINITIONS.filter(({ fields }) => fields.some(({ key }) => key === 'chatId'));
  expect(learning.map(({ id }) => id)).toEqual(['telegram', 'feishu']);
});

test('every failure has a sentence that the record takes, with the name of the file however long that is', () => {
  const { createdAt: _, ...ids } = fileRequest;
  // Runs over the enum's own options, so a reason added later is tested without a change here.
  for (const reason of connectorArtifactFailureReasonSchema.options) {
    // `parse` throws if the sentence is longer than the 500 units that the record takes, which a
    // name of 5000 would cause if it were not cut.
    connectorArtifactFailureSchema.parse({ ...ids, reason, message: artifactFailureMessage(reason, 'n'.repeat(5000)) });
    expect(artifactFailureMessage(reason)).not.toContain('undefined');
  }
  expect(artifactFailureMessage('file_missing', 'weekly.md')).toContain('weekly.md');
  for (const reason of connectorUtaFailureReasonSchema.options) {
    connectorUtaFailureSchema.parse({ requestId: 'r', connectorId: 'c', reason, message: utaFailureMessage(reason) });
  }
});
