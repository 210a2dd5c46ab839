/*
 * Checks two steps: a tool call's claim is turned into an origin, and a stored origin is completed
 * for display. Both read the same fake records, which know one run and one Session. Proofs come
 * from a real `createCallerProofs()` instance that is also handed to the code under test, so a
 * case fails to sign when its proof was made for another id, another kind or by another instance.
 */
import { expect, test } from 'vitest';
import { createCallerProofs } from '../core/caller-proof.ts';
import type { InboxOrigin } from '../core/inbox-origin.ts';
import type { HeadlessTaskRecord } from './headless/task-registry.ts';
import type { SessionRecord } from './session-record.ts';
import { originOfCall, resolveInboxOrigin, type CallerRecords } from './tool-caller.ts';

/**
 * The trigger names workspace `other` while calls come from `ws`, so a mix-up of the two would
 * show in `issueWorkspaceId`.
 */
const run = { taskId: 'run-1', resumeId: 'resume-a', agent: 'claude', trigger: { kind: 'issue', workspaceId: 'other', issueId: 'i' } };
const session = { id: 'sess', resumeId: 'resume-b', agent: 'codex' };
/**
 * A missing run gives null and a missing Session undefined, because `originOfCall` compares the
 * run with null.
 */
const records: CallerRecords = {
  headlessTasks: { get: (id) => (id === 'run-1' ? (run as HeadlessTaskRecord) : null) },
  sessionRegistry: { get: (wsId, id) => (wsId === 'ws' && id === 'sess' ? (session as SessionRecord) : undefined) },
};

const proofs = createCallerProofs();
/**
 * Passing another instance as `by` gives a proof that `proofs` does not accept.
 */
const proofFor = (kind: 'run' | 'session', id: string, by = proofs) => by.environment(kind, id)['BRIVORA_CALLER'];
const asRun = { kind: 'headless', runId: 'run-1', resumeId: 'resume-a', agent: 'claude', issueId: 'i', issueWorkspaceId: 'other' };
const asSession = { kind: 'interactive', sessionId: 'sess', resumeId: 'resume-b', agent: 'codex' };

test.for<[who: string, claim: object, origin: object | undefined, workspace?: string]>([
  ['a run', { run: 'run-1', proof: proofFor('run', 'run-1') }, asRun],
  ['a Session', { session: 'sess', proof: proofFor('session', 'sess') }, asSession],
  ['a Session that also names a run', { run: 'run-1', session: 'sess', proof: proofFor('session', 'sess') }, asSession],
  ['a Session of another workspace', { session: 'sess', proof: proofFor('session', 'sess') }, undefined, 'other'],
  ['nobody', {}, undefined],
  ['a run without proof', { run: 'run-1' }, undefined],
  ['a run with the proof of another', { run: 'run-1', proof: proofFor('run', 'run-2') }, undefined],
  ['a run with the proof of a Session', { run: 'run-1', proof: proofFor('session', 'run-1') }, undefined],
  ['a run that an earlier runtime launched', { run: 'run-1', proof: proofFor('run', 'run-1', createCallerProofs()) }, undefined],
  ['a run that nobody knows', { run: 'run-2', proof: proofFor('run', 'run-2') }, undefined],
])('%s signs as %o', ([, claim, origin, workspace = 'ws']) => {
  // The spread comes last, so a case states just the fields it claims and the others stay
  // undefined.
  expect(originOfCall({ run: undefined, session: undefined, proof: undefined, ...claim }, workspace, records, proofs)).toEqual(origin);
});

// A `resumeId` of the entry's own wins over the record's, and a `manual` origin is not looked up
// even when it has a `sessionId`.
test.for<[stored: InboxOrigin, shown: object]>([
  [{ kind: 'headless', runId: 'run-1' }, { resumeId: 'resume-a' }],
  [{ kind: 'headless', runId: 'run-1', resumeId: 'own' }, {}],
  [{ kind: 'headless', runId: 'gone' }, {}],
  [{ kind: 'interactive', sessionId: 'sess' }, { resumeId: 'resume-b' }],
  [{ kind: 'manual', sessionId: 'sess' }, {}],
])('an entry of %o is shown with %o', ([origin, added]) => {
  expect(resolveInboxOrigin({ workspaceId: 'ws', origin }, records)).toEqual({ ...origin, ...added });
});
