/*
 * Checks what `toSafeInboxOrigin` drops: a `runId` that is no string, a field outside its list,
 * and the whole origin when its `kind` is unknown or missing.
 */
import { expect, test } from 'vitest';
import { toSafeInboxOrigin } from './inbox-origin.ts';

test.for<[stored: unknown, kept: unknown]>([
  [
    { kind: 'headless', runId: 7, resumeId: 'r', issueId: 'i', issueWorkspaceId: 'w' },
    { kind: 'headless', resumeId: 'r', issueId: 'i' },
  ],
  [{ kind: 'robot', runId: 'r' }, undefined],
  [{ runId: 'r' }, undefined],
  [null, undefined],
])('of the stored origin %j only %j is kept', ([stored, kept]) => expect(toSafeInboxOrigin(stored)).toStrictEqual(kept));
