import { manualClock } from '@corvask/testing/manual-clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import { expect, test } from 'vitest';
import type { ExecutionOrigin } from './execution.ts';
import { recordedLogger } from '#test/recorded-logger.ts';
import { openSessionAdmission } from './session-admission.ts';

const owner: ExecutionOrigin = { kind: 'user', entry: 'session-interrupt' };

async function opened() {
  const home = await tempHome();
  const clock = manualClock();
  const open = () => openSessionAdmission({ path: home.path('state/admission.json'), log: recordedLogger().logger, clock });
  const admission = await open();
  const refusal = (resumeId = 'amber-fox') => {
    try {
      admission.assertAllowed(resumeId);
      return undefined;
    } catch (error) {
      return error;
    }
  };
  return { admission, clock, open, refusal, [Symbol.asyncDispose]: () => home[Symbol.asyncDispose]() };
}

test('cooldowns lapse by themselves, and the last one tells when', async () => {
  await using at = await opened();
  const { admission, clock, refusal } = at;
  expect(refusal()).toBeUndefined();
  await admission.cooldown('amber-fox', 'e1', owner);
  await admission.cooldown('amber-fox', 'e1', owner);
  await admission.configure(20, owner);
  await clock.advance(595_000);
  await admission.cooldown('amber-fox', 'e2', owner);
  expect(refusal()).toMatchObject({
    code: 'session_blocked',
    retryAt: clock.now() + 20_000,
    blocks: [{ executionId: 'e1' }, { executionId: 'e2' }],
  });
  await clock.advance(5000);
  expect(admission.blocks('amber-fox')).toMatchObject([{ executionId: 'e2' }]);
  await clock.advance(15_000);
  expect([refusal(), refusal('blue-owl')]).toEqual([undefined, undefined]);
  await admission.cooldown('amber-fox', 'e3', owner);
  clock.set(-60 * 60_000); // it had been an hour ahead
  expect(refusal()).toBeUndefined();
});

test('the third failure in a row blocks a Session until the owner releases it, also after a restart', async () => {
  await using at = await opened();
  const { admission, refusal } = at;
  for (const failed of [true, true, false, true, true]) await admission.outcome('amber-fox', 'e1', failed, 'child-exit:1');
  expect(refusal()).toBeUndefined();
  await admission.outcome('amber-fox', 'e2', true, 'timeout');
  await admission.outcome('amber-fox', 'e3', true, 'timeout');
  await admission.cooldown('amber-fox', 'e3', owner);
  expect(refusal()).toMatchObject({ retryAt: undefined, message: expect.stringContaining('another start (timeout).; User interrupted') });

  const next = await at.open();
  const [fault, cooldown] = next.blocks('amber-fox');
  expect(fault).toMatchObject({ kind: 'execution-fault', executionId: 'e2' });
  await next.release('amber-fox', fault!.id, owner);
  await next.release('amber-fox', cooldown!.id, owner);
  await next.outcome('amber-fox', 'e4', true, 'timeout');
  next.assertAllowed('amber-fox');
  await expect(next.release('blue-owl', fault!.id, owner)).rejects.toMatchObject({ code: 'block_not_found' });
});

test('only a user changes what blocks a Session', async () => {
  await using at = await opened();
  const { admission } = at;
  const agent: ExecutionOrigin = { kind: 'session', entry: 'session-interrupt' };
  const refused = { code: 'user_required' };
  await expect(admission.configure(60, agent)).rejects.toMatchObject(refused);
  await expect(admission.cooldown('amber-fox', 'e1', agent)).rejects.toMatchObject(refused);
  await expect(admission.release('amber-fox', 'b1', agent)).rejects.toMatchObject(refused);
});
