/*
 * Checks how the stored origin of a Session is read back: unknown members are dropped, an optional
 * part that doesn't fit is left out, and a required part that doesn't fit makes the whole origin
 * unreadable.
 */
import { expect, test } from 'vitest';
import { sessionMetadataSchema } from './session-birth.ts';

const issue = { kind: 'issue', workspaceId: 'w1', issueId: 'i1', policy: 'new-each-run', fire: 'schedule' };
const conversation = { kind: 'conversation', caller: { kind: 'agent', resumeId: 'amber-fox' }, reason: 'issue-comment' };
const subject = { kind: 'issue', workspaceId: 'w1', issueId: 'i1', relation: 'run' };

// An empty issueId loses the origin, whereas an empty runId or an incomplete inbox subject loses
// just itself.
test.for<[stored: unknown, read: unknown]>([
  [
    { kind: 'interactive', surface: 'verdane', note: 'x' },
    { kind: 'interactive', surface: 'verdane' },
  ],
  [{ kind: 'interactive', surface: 'other' }, undefined],
  [issue, issue],
  [{ ...issue, issueId: '' }, undefined],
  [{ ...issue, fire: 'weekly' }, undefined],
  [
    { ...conversation, subject: { ...subject, runId: '', commentId: 'c1' } },
    { ...conversation, subject: { ...subject, commentId: 'c1' } },
  ],
  [{ ...conversation, subject: { kind: 'inbox' } }, conversation],
  [{ ...conversation, caller: { kind: 'agent' } }, undefined],
  [['interactive'], undefined],
])('of %o it reads %o', ([stored, read]) => {
  // A failed parse has no data, which matches an expected undefined. toEqual also passes over
  // members that are present but undefined, such as a runId that was caught.
  expect(sessionMetadataSchema.safeParse({ createdBy: stored }).data).toEqual(read && { createdBy: read });
});
