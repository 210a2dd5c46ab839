/*
 * Checks when a Session may be started, by running the admission against a real state file in a
 * temporary directory with a clock that moves by hand. Each test opens its own admission through a
 * helper, records interrupts and failed executions, and then looks at the error with which a start
 * is refused, or at its absence. The program's fingerprint and the set of lost conversations are
 * shared objects that a test changes while the admission is open, since both are asked again at
 * each check. Opening a second admission on the same path stands for a restart.
 */
import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { ExecutionOrigin } from './execution.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { openSessionAdmission } from './session-admission.ts';

const execution = (executionId: string, resumeId = 'amber-fox') => ({ executionId, resumeId, agent: 'claude' });

const owner: ExecutionOrigin = { kind: 'user', entry: 'session-interrupt' };

async function openAdmission() {
  const home = await tempHome();
  const clock = manualClock();
  // The admission gets a function that reads this object, so a test updates the program by
  // assigning another fingerprint.
  const program = { fingerprint: 'old' };
  /** The Sessions whose conversation is lost. */
  const lost = new Set<string>();
  // Each call reads the same path again, so a second one sees what the first admission has saved.
  const open = () =>
    openSessionAdmission({
      path: home.path('state/admission.json'),
      log: recordedLogger().logger,
      clock,
      fingerprintOf: () => program.fingerprint,
      lostConversation: (resumeId) => (lost.has(resumeId) ? { id: 'n-1', reason: 'It is gone.' } : undefined),
    });
  const admission = await open();
  // Gives the error instead of throwing it, so that a test can compare it or expect undefined. The
  // check also changes state: assertAllowed is what adds the block for a lost conversation, and
  // blocks() alone would not show one.
  const refusal = (resumeId = 'amber-fox') => {
    try {
      admission.assertAllowed(resumeId);
      return undefined;
    } catch (error) {
      return error;
    }
  };
  return { admission, program, lost, clock, open, refusal, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('cooldowns lapse by themselves, and the last one tells when', async () => {
  await using at = await openAdmission();
  const { admission, clock, refusal } = at;
  expect(refusal()).toBeUndefined();
  await admission.addCooldown('amber-fox', 'e1', owner);
  // The same execution again adds nothing; a second block would show up in the list of blocks
  // below.
  await admission.addCooldown('amber-fox', 'e1', owner);
  // The expiry is computed when a cooldown is added, so e1 keeps its 600 seconds and e2, added at
  // 595, gets 20 and ends at 615.
  await admission.configure(20, owner);
  await clock.advance(595_000);
  await admission.addCooldown('amber-fox', 'e2', owner);
  expect(refusal()).toMatchObject({
    code: 'session_blocked',
    retryAt: clock.now() + 20_000,
    blocks: [{ executionId: 'e1' }, { executionId: 'e2' }],
  });
  // At exactly 600 seconds e1 is over, because a block holds only while its expiry is greater than
  // the present time.
  await clock.advance(5000);
  expect(admission.blocks('amber-fox')).toMatchObject([{ executionId: 'e2' }]);
  await clock.advance(15_000);
  expect([refusal(), refusal('blue-owl')]).toEqual([undefined, undefined]);
  await admission.addCooldown('amber-fox', 'e3', owner);
  // The expiry of e3 is still ahead here. What ends it is its beginning, which now lies further in
  // the future than CLOCK_PLAY_MS allows; without that rule the Session would wait for the clock
  // to catch up.
  clock.set(-60 * 60_000); // it had been an hour ahead
  expect(refusal()).toBeUndefined();
});

test('after failures in a row a message of the owner lets a Session start again, unless more stands against it', async () => {
  await using at = await openAdmission();
  const { admission, refusal, clock } = at;
  const fail = async () => {
    for (const id of ['e1', 'e2', 'e3']) await admission.recordOutcome(execution(id), true, 'child-exit:1');
  };
  await fail();
  await admission.addCooldown('amber-fox', 'e4', owner);
  // The cooldown was not made by the failure policy, so nothing is released, not even the fault.
  // Once the cooldown has lapsed, the fault still stands, as it has no expiry.
  expect(await admission.allowAfterFailures('amber-fox', owner)).toBe(false);
  await clock.advance(600_000);
  expect(refusal()).toMatchObject({ code: 'session_blocked' });
  expect(await admission.allowAfterFailures('amber-fox', owner)).toBe(true);
  expect(refusal()).toBeUndefined();
});

test('the third failure in a row blocks a Session until the owner releases it, also after a restart', async () => {
  await using at = await openAdmission();
  const { admission, refusal } = at;
  // The success in the middle deletes the count, so the five outcomes leave it at 2, one short of
  // a block.
  for (const failed of [true, true, false, true, true]) await admission.recordOutcome(execution('e1'), failed, 'child-exit:1');
  expect(refusal()).toBeUndefined();
  await admission.recordOutcome(execution('e2'), true, 'timeout');
  // The block by e2 has used up the count, so this failure counts as 1 and adds no second fault.
  await admission.recordOutcome(execution('e3'), true, 'timeout');
  await admission.addCooldown('amber-fox', 'e3', owner);
  // A fault has no end, so no time for a retry can be given although the cooldown has one.
  expect(refusal()).toMatchObject({ retryAt: undefined, message: expect.stringContaining('another start (timeout).; User interrupted') });

  const next = await at.open();
  const [fault, cooldown] = next.blocks('amber-fox');
  expect(fault).toMatchObject({ kind: 'execution-fault', executionId: 'e2' });
  await next.release('amber-fox', fault!.id, owner);
  await next.release('amber-fox', cooldown!.id, owner);
  await next.recordOutcome(execution('e4'), true, 'timeout');
  next.assertAllowed('amber-fox');
  // The id exists, but under amber-fox; a block is found only by its id together with its own
  // Session.
  await expect(next.release('blue-owl', fault!.id, owner)).rejects.toMatchObject({ code: 'block_not_found' });
});

test('what a program refused to start goes on once that is updated, and one answer is enough for what could not be read', async () => {
  await using at = await openAdmission();
  const { admission, program, refusal } = at;
  // The keys are passed on as the misfit of each outcome, and only 'refused' marks the block as
  // one that ends with another fingerprint.
  const sessions = { refused: ['r1'], unread: ['u1', 'u2'] } as const;
  for (const [misfit, ids] of Object.entries(sessions))
    for (const id of ids)
      for (const executionId of ['e1', 'e2', 'e3'])
        await admission.recordOutcome(execution(executionId, id), true, "Codex 0.39.0 doesn't fit", misfit as keyof typeof sessions);
  const blocked = () => ['r1', 'u1', 'u2'].filter((id) => refusal(id) !== undefined);
  expect(blocked()).toEqual(['r1', 'u1', 'u2']);
  program.fingerprint = 'new';
  expect(blocked()).toEqual(['u1', 'u2']);
  // All three blocks name the agent claude and the old fingerprint, so this one release covers u2
  // as well.
  await admission.release('u1', admission.blocks('u1')[0]!.id, owner);
  expect(blocked()).toEqual([]);
  await admission.recordOutcome(execution('e4', 'r1'), true, 'child-exit:1'); // the first failure of another version
  expect(blocked()).toEqual([]);
});

test('the release of any fault begins the count of failures anew', async () => {
  await using at = await openAdmission();
  const { admission, refusal, lost } = at;
  for (const id of ['e1', 'e2']) await admission.recordOutcome(execution(id), true, 'child-exit:1');
  lost.add('amber-fox');
  // The count stands at 2, so this refusal comes from the lost conversation and not from the
  // failures.
  expect(refusal()).toMatchObject({ code: 'session_blocked' });
  await admission.release('amber-fox', admission.blocks('amber-fox')[0]!.id, owner);
  // Had the release kept the count of 2, this would be the third failure. The lost conversation
  // doesn't block again either, because its released block stays on record under the same id.
  await admission.recordOutcome(execution('e3'), true, 'child-exit:1');
  expect(refusal()).toBeUndefined();
});

test('only a user changes what blocks a Session', async () => {
  await using at = await openAdmission();
  const { admission } = at;
  const agent: ExecutionOrigin = { kind: 'session', entry: 'session-interrupt' };
  const refused = { code: 'user_required' };
  await expect(admission.configure(60, agent)).rejects.toMatchObject(refused);
  await expect(admission.addCooldown('amber-fox', 'e1', agent)).rejects.toMatchObject(refused);
  // No block b1 exists, yet the answer is user_required: the actor is checked before the block is
  // looked up.
  await expect(admission.release('amber-fox', 'b1', agent)).rejects.toMatchObject(refused);
});
