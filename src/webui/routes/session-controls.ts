/*
 * Lets the owner see a session's current execution, its blocks and its past executions, interrupt
 * the current one, lift a block and set the cooldown. The session routes turn the path into a
 * session with `sessionNamed` and go on with its `resumeId`, which is the key for both the
 * executions and the admission. Writing calls carry an actor that says which entry they came
 * through. What the manager rejects on an interruption or a release is answered with 409.
 */
import { Hono } from 'hono';
import * as z from 'zod';
import { errorMessage } from '@corvask/base/error-code.ts';
import { readBody, refusal } from '../../core/http-error.ts';
import { longAnswer } from '../../core/long-answer.ts';
import type { SessionRegistry } from '../../workspaces/session-registry.ts';
import type { SessionExecutionManager } from '../../workspaces/sessions/execution-manager.ts';
import { cooldownSecondsSchema } from '../../workspaces/sessions/session-admission.ts';
import { sessionNamed } from './session-request.ts';

interface SessionControlOptions {
  sessionRegistry: Pick<SessionRegistry, 'get'>;
  /** `interrupt` also ends the background task that the execution serves. */
  executions: Pick<SessionExecutionManager, 'current' | 'list' | 'interrupt' | 'admission'>;
}

/**
 * Strict, so an unknown key is refused rather than ignored: `{ executionId: 'e', force: true }`
 * gets a 400.
 */
const interruptSchema = z.strictObject({ executionId: z.string().min(1) });
const settingsSchema = z.strictObject({ cooldownSeconds: cooldownSecondsSchema });

/** What the owner sees of a Session's execution and does about it. Mounted under `/api/workspaces`. */
export function sessionControlRoutes({ sessionRegistry, executions }: SessionControlOptions) {
  const { admission } = executions;
  return (
    new Hono()
      .put('/session-controls/settings', async (c) => {
        // The range in the message is plain text and has to be changed together with
        // `cooldownSecondsSchema`.
        const { cooldownSeconds } = await readBody(c, settingsSchema, 'bad_request', 'cooldownSeconds must be 10–86400');
        await admission.configure(cooldownSeconds, { kind: 'user', entry: 'session-control-settings' });
        return c.json({ ok: true });
      })
      .get('/:id/sessions/:sid/control', (c) => {
        const { resumeId } = sessionNamed({ sessionRegistry }, c);
        // `serverNow` lets a client compare times with the server's clock instead of its own.
        return c.json({
          execution: executions.current(resumeId),
          blocks: admission.blocks(resumeId),
          cooldownSeconds: admission.cooldownSeconds(),
          serverNow: Date.now(),
        });
      })
      /** All of them, or only the newest, which may be the last of thousands. */
      .get('/:id/sessions/:sid/executions', async (c) =>
        longAnswer({
          executions: await executions.list(sessionNamed({ sessionRegistry }, c).resumeId, c.req.query('last') === '1' ? 1 : Infinity),
        }),
      )
      .post('/:id/sessions/:sid/interrupt', async (c) => {
        // The session is looked up before the body is read, so an unknown one is a 404 whatever
        // was sent.
        const { resumeId, wsId } = sessionNamed({ sessionRegistry }, c);
        const { executionId } = await readBody(c, interruptSchema, 'bad_request', 'executionId is required');
        const actor = { kind: 'user', entry: 'session-interrupt', workspaceId: wsId } as const;
        // The caller names the execution it means, so a request that arrives late cannot end a
        // newer one. If that execution has already ended, `stopped` is false.
        return c.json({ stopped: await executions.interrupt(resumeId, executionId, actor).catch(refuseWith('interrupt_failed')) });
      })
      .post('/:id/sessions/:sid/blocks/:blockId/release', async (c) => {
        const { resumeId, wsId } = sessionNamed({ sessionRegistry }, c);
        const actor = { kind: 'user', entry: 'session-block-release', workspaceId: wsId } as const;
        await admission.release(resumeId, c.req.param('blockId'), actor).catch(refuseWith('release_failed'));
        return c.json({ ok: true });
      })
  );
}

/**
 * Makes a handler for `catch` that only ever throws, so the awaited value keeps its type. It may
 * stand below its uses, because the routes call it only when a request comes in, after the module
 * has loaded.
 */
const refuseWith = (code: string) => (error: unknown) => {
  throw refusal(409, code, errorMessage(error));
};
