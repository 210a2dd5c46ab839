/*
 * Checks how a request for a run becomes its record: who asked, where the answer goes and which
 * chat shows it. The table sends requests through the builder and compares the parts that matter.
 * The last test then changes one valid record and expects the schema to refuse it.
 */
import { expect, test } from 'vitest';
import { buildDispatchCommunication, dispatchCommunicationSchema } from './dispatch-communication.ts';

type Request = Omit<Parameters<typeof buildDispatchCommunication>[0], 'target'>;
const target = { workspaceId: 'w', resumeId: 'r', agent: 'claude' };
const trigger = { kind: 'issue', workspaceId: 'w', issueId: 'i' } as const;
const desk = { connectorId: 'telegram' };
const questionFromWorkspace = { conversation: { source: { kind: 'workspace', workspaceId: 'w2' } } } as const;
/**
 * Without an id `commentId` is there but undefined, so `dispatchReply` passes over the comment
 * case and the reply becomes `caller`.
 */
const about = (commentId?: string): Request => ({
  inquiry: { subject: { kind: 'issue', workspaceId: 'w', issueId: 'i', relation: 'owner', commentId } },
});

test.for<[string, Request, object]>([
  ['nobody', { desk }, { origin: { kind: 'unknown' }, reply: { kind: 'none' } }],
  [
    'an Issue with a desk',
    { trigger, desk },
    {
      origin: { kind: 'issue-run', workspaceId: 'w', issueId: 'i' },
      reply: { kind: 'issue-run', workspaceId: 'w', issueId: 'i' },
      delivery: { connectorId: 'telegram', source: 'automation', contentWorkspaceId: 'w' },
    },
  ],
  [
    'a comment that came through the desk',
    { ...about('c'), trigger, desk: { ...desk, inboundConnectorId: 'telegram' } },
    {
      subject: { commentId: 'c' },
      reply: { kind: 'issue-comment', workspaceId: 'w', issueId: 'i', commentId: 'c' },
      delivery: { connectorId: 'telegram', source: 'conversation' },
    },
  ],
  [
    'a comment that came in elsewhere',
    { ...about('c'), desk: { ...desk, inboundConnectorId: 'slack' } },
    { reply: { kind: 'issue-comment' } },
  ],
  ['an inquiry', { ...about(), desk }, { reply: { kind: 'caller' } }],
  [
    'another workspace',
    { ...questionFromWorkspace, trigger },
    { origin: { kind: 'workspace', workspaceId: 'w2' }, reply: { kind: 'issue-run' } },
  ],
])('a run asked for by %s', ([, request, expected]) => {
  const communication = buildDispatchCommunication({ target, ...request });
  expect(communication).toMatchObject({ version: 1, target, ...expected });
  // `toMatchObject` lets extra keys pass, so an unwanted delivery has to be looked for by itself,
  // as when the comment came in through slack.
  expect('delivery' in communication).toBe('delivery' in expected);
  expect(dispatchCommunicationSchema.parse(JSON.parse(JSON.stringify(communication)))).toEqual(communication);
});

test('a delivery that does not fit the reply or the workspace is refused', () => {
  const sound = buildDispatchCommunication({ target, trigger, desk });
  // The sound record pairs an `issue-run` reply with an `automation` delivery for `w`. These
  // changes break the reply, the source and the workspace in turn.
  for (const change of [
    { reply: { kind: 'caller' } },
    { delivery: { connectorId: 'telegram', source: 'conversation', contentWorkspaceId: 'w' } },
    { target: { ...target, workspaceId: 'w2' } },
  ]) {
    expect(() => dispatchCommunicationSchema.parse({ ...sound, ...change })).toThrow(
      'Delivery must match explicit reply ownership and execution workspace',
    );
  }
  // The empty agent fails the minimum length, and the error names the field.
  expect(() => buildDispatchCommunication({ target: { ...target, agent: '' } })).toThrow('agent');
});
