/*
 * Shows the takeover requests to the owner, changes the idle time, passes on decisions and notes
 * the owner's activity in a Session. Each listing is put together anew from the requests, the
 * Session registry and the issue files. Changes go through `takeovers`, and the handlers keep no
 * state of their own.
 */
import { Hono } from 'hono';
import * as z from 'zod';
import { errorText } from '@corvask/base/error-code.ts';
import { readBody, refusal } from '../../core/http-error.ts';
import { readIssue } from '../../workspaces/issues/workspace-issues.ts';
import type { WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import { sessionDisplayTitle, type SessionRegistry } from '../../workspaces/session-registry.ts';
import { idleSecondsSchema, type SessionTakeovers } from '../../workspaces/sessions/session-takeovers.ts';
import { sessionNamed } from './session-request.ts';

interface SessionTakeoverOptions {
  sessionRegistry: Pick<SessionRegistry, 'get'>;
  takeovers: SessionTakeovers;
  registry: Pick<WorkspaceRegistry, 'get'>;
}

const settingsSchema = z.object({ idleSeconds: idleSecondsSchema });
const decisionSchema = z.object({ decision: z.enum(['approve', 'reject']) });

/** Background turns that want a Session which the owner uses, and the owner's decisions on them. Mounted under `/api/workspaces`. */
export const sessionTakeoverRoutes = ({ sessionRegistry, takeovers, registry }: SessionTakeoverOptions) =>
  new Hono()
    .get('/session-takeovers', async (c) => {
      // The lookups of all requests run side by side, and `Promise.all` below keeps the order of
      // `list()`.
      const publicRequests = takeovers.list().map(async (request) => {
        const { workspaceId, recordId, origin, state } = request;
        // This is the Session that is wanted, in `workspaceId`. The issue below belongs to the
        // workspace of `origin`, which is a separate field.
        const session = sessionRegistry.get(workspaceId, recordId);
        // Titles only for the requests that wait for the owner's decision: there may be hundreds of others.
        const dir = /^(pending|waiting-idle)$/.test(state) ? registry.get(origin.workspaceId ?? '')?.dir : undefined;
        // A failed read becomes undefined, so an unreadable issue costs one request its title
        // instead of rejecting the whole list.
        const issue = dir && origin.issueId ? await readIssue(dir, origin.issueId).catch(() => undefined) : undefined;
        return {
          ...request,
          sessionTitle: session === undefined ? recordId : sessionDisplayTitle(session),
          ...(issue && { issueTitle: issue.title }),
        };
      });
      const requests = await Promise.all(publicRequests);
      return c.json({ requests, idleSeconds: takeovers.idleSeconds, serverNow: Date.now() });
    })
    .put('/session-takeovers/settings', async (c) => {
      const { idleSeconds } = await readBody(c, settingsSchema, 'invalid_timeout');
      await takeovers.configure(idleSeconds);
      // Reads the value back after `configure`, so the page shows what is in force.
      return c.json({ idleSeconds: takeovers.idleSeconds });
    })
    .post('/session-takeovers/:requestId/decision', async (c) => {
      const { decision } = await readBody(c, decisionSchema, 'invalid_decision');
      try {
        await takeovers.decide(c.req.param('requestId'), decision);
      } catch (error) {
        // Whatever `decide` throws becomes a 409 with its text.
        throw refusal(409, 'takeover_decision_failed', errorText(error));
      }
      return c.json({ ok: true });
    })
    .post('/:id/sessions/:sid/activity', (c) => {
      // Activity counts for the resume id, not for the record id in the path.
      takeovers.noteOwnerActivity(sessionNamed({ sessionRegistry }, c).resumeId);
      return c.json({ ok: true });
    });
