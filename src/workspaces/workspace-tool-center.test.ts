/*
 * Checks that a workspace tool center builds fresh tools for each request from factories kept in
 * order of registration, and, in a table of its own, what of a stored inbox origin survives being
 * read back.
 */
import { expect, test } from 'vitest';
import * as z from 'zod';
import { toSafeInboxOrigin } from '../core/inbox-origin.ts';
import { defineTool } from '../core/tool-center.ts';
import { WorkspaceToolCenter, type WorkspaceToolContext } from './workspace-tool-center.ts';

test('each request gets tools of its own, and a factory registered again goes to the end', async () => {
  const center = new WorkspaceToolCenter();
  const register = (name: string, word: string) =>
    center.register({
      name,
      build: ({ workspaceId }) => defineTool({ inputSchema: z.object({}), execute: () => `${word} ${workspaceId}` }),
    });
  register('one', 'old');
  register('two', 'two');
  register('one', 'new');
  // Setting an existing key of a Map keeps its old place, so the center has to delete 'one' before
  // it sets it again.
  expect(center.list()).toEqual(['two', 'one']);
  const [a, b] = ['a', 'b'].map((workspaceId) => center.build({ workspaceId } as WorkspaceToolContext).get('one'));
  expect([a, b].map((built) => built?.execute({}, { toolCallId: '', messages: [] }))).toEqual(['new a', 'new b']);
});

// toStrictEqual tells an absent key from one that holds undefined, so the numeric runId must be
// gone and not merely emptied.
test.for<[stored: unknown, kept: unknown]>([
  [
    { kind: 'headless', runId: 7, resumeId: 'r', issueId: 'i', issueWorkspaceId: 'w' },
    { kind: 'headless', resumeId: 'r', issueId: 'i' },
  ],
  [{ kind: 'robot', runId: 'r' }, undefined],
  [{ runId: 'r' }, undefined],
  [null, undefined],
])('of the stored origin %j only %j is kept', ([stored, kept]) => expect(toSafeInboxOrigin(stored)).toStrictEqual(kept));
