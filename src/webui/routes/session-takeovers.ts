import { Hono } from 'hono';
import * as z from 'zod';
import { errorText } from '@corvask/base/error-code.ts';
import { HttpError, readBody } from '../../core/http-error.ts';
import { sessionDisplayTitle, type SessionRegistry } from '../../workspaces/session-registry.ts';
import { idleSecondsSchema, type SessionTakeovers } from '../../workspaces/sessions/session-takeovers.ts';

export interface SessionTakeoverOptions {
  sessionRegistry: Pick<SessionRegistry, 'get'>;
  takeovers: SessionTakeovers;
}

const settingsSchema = z.object({ idleSeconds: idleSecondsSchema });
const decisionSchema = z.object({ decision: z.enum(['approve', 'reject']) });

/** Background turns that want a Session which the owner uses, and the owner's word on them. Mounted under `/api/workspaces`. */
export const sessionTakeoverRoutes = ({ sessionRegistry, takeovers }: SessionTakeoverOptions) =>
  new Hono()
    .get('/session-takeovers', (c) => {
      const requests = takeovers.list().map((request) => {
        const session = sessionRegistry.get(request.workspaceId, request.recordId);
        return { ...request, sessionTitle: session === undefined ? request.recordId : sessionDisplayTitle(session) };
      });
      return c.json({ requests, idleSeconds: takeovers.idleSeconds, serverNow: Date.now() });
    })
    .put('/session-takeovers/settings', async (c) => {
      const { idleSeconds } = await readBody(c, settingsSchema, 'invalid_timeout');
      await takeovers.configure(idleSeconds);
      return c.json({ idleSeconds: takeovers.idleSeconds });
    })
    .post('/session-takeovers/:requestId/decision', async (c) => {
      const { decision } = await readBody(c, decisionSchema, 'invalid_decision');
      try {
        await takeovers.decide(c.req.param('requestId'), decision);
      } catch (error) {
        throw new HttpError(409, 'takeover_decision_failed', { message: errorText(error) });
      }
      return c.json({ ok: true });
    })
    .post('/:id/sessions/:sid/activity', (c) => {
      const session = sessionRegistry.get(c.req.param('id'), c.req.param('sid'));
      if (session === undefined) throw new HttpError(404, 'not_found');
      takeovers.activity(session.resumeId);
      return c.json({ ok: true });
    });
