/*
 * Serves the listing, starting, pausing, resuming, AI access and deletion of Sessions. A handler
 * turns the path into a record or a workspace, checks that the Session may still be used, and
 * leaves the work to `service`. The registry holds the rows and the resume registry holds the
 * identities, so a row is shown only if its identity is available.
 */
import { Hono } from 'hono';
import { refusal, safeJson } from '../../core/http-error.ts';
import { longAnswer } from '../../core/long-answer.ts';
import { projectPublicSession } from '../../workspaces/sessions/public-session.ts';
import { SESSIONS_PER_WORKSPACE } from '../../workspaces/service/public-view.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import { isAvailable, sessionPresence } from '../../workspaces/sessions/resume-registry.ts';
import { wholeNumber } from '../whole-number.ts';
import type { SessionRouteOptions } from './session-service.ts';
import { assertAvailable, workspaceToWorkIn } from './session-refusals.ts';
import { launchChoiceOf, parseSeedPrompt, sessionNamed, validId, validIds } from './session-request.ts';
import { changeSessionRuntime } from './session-runtime-change.ts';
import { runtimeWorkspace } from './workspace-request.ts';

/** A Session's life: started, paused, resumed, deleted. Mounted under `/api/workspaces`. */
export function sessionRoutes(options: SessionRouteOptions) {
  const { service } = options;
  // Looks the identity up at each call, so a Session deleted a moment ago is left out at once.
  const isListed = ({ resumeId }: SessionRecord): boolean => isAvailable(service.resumeRegistry.get(resumeId));
  return (
    new Hono()
      /** One that the lists of all workspaces leave out, since it rests for long. */
      .get('/sessions/:sid', (c) => {
        const record = service.sessionRegistry.findById(c.req.param('sid'));
        if (record === undefined || !isListed(record)) throw refusal(404, 'not_found');
        return c.json({ session: service.publicSession(record) });
      })
      .get('/:id/sessions', (c) => {
        const { id } = validIds(c.req.param());
        const resumeId = c.req.query('resumeId');
        // A resume id asks for one Session, so there is no paging, and an unknown or deleted one
        // gives an empty list instead of a 404.
        if (resumeId !== undefined) {
          const record = service.sessionRegistry.findByResumeId(id, resumeId);
          return c.json({ sessions: record && isListed(record) ? [service.publicSession(record)] : [], hasMore: false });
        }
        const limit = wholeNumber(c.req.query('limit'), SESSIONS_PER_WORKSPACE, 500);
        // The filter goes into the paging, and `before` is the cursor of the next page: undefined
        // means that nothing follows.
        const { items, before } = service.sessionRegistry.pageOf(id, { before: c.req.query('before'), limit, isWanted: isListed });
        // `publicSession` is passed on unbound and also receives the index, so it must not come to
        // rely on `this` or take a second parameter.
        return longAnswer({ sessions: items.map(service.publicSession), hasMore: before !== undefined, before });
      })
      .post('/:id/sessions/spawn', async (c) => {
        const body = await safeJson(c);
        const resumeId = validId(body['resumeId']) ? body['resumeId'] : undefined;
        // The resume id goes along so that a Session retired with its workspace is refused as
        // retired and not as a missing workspace.
        const workspace = workspaceToWorkIn(service, c.req.param('id'), resumeId);
        const initialPrompt = parseSeedPrompt(body['initialPrompt']);
        const session = await service.sessionStart.spawnInteractiveSession(workspace, {
          origin: { kind: 'user', entry: 'session-spawn' },
          ...launchChoiceOf(body),
          ...(resumeId === undefined ? { initialPrompt, createdBy: { kind: 'interactive', surface: 'spawn' } } : { resumeId }),
        });
        return c.json(session, 201);
      })
      .post('/:id/sessions/:sid/:action{pause|stop}', async (c) => {
        const wasRunning = await service.pauseSession(sessionNamed(service, c), c.req.param('action') === 'stop' ? 'stop' : 'pause');
        return c.json({ ok: true, wasRunning });
      })
      .post('/:id/sessions/:sid/resume', async (c) => {
        const record = sessionNamed(service, c);
        const { wsId, agent, resumeId } = record;
        // Comes before the workspace lookup: a retired Session may have lost its workspace, and
        // would then answer `workspace_not_found`.
        assertAvailable(service.resumeRegistry.get(resumeId));
        const workspace = runtimeWorkspace(service, wsId, 'workspace_not_found');
        const adapter = service.adapters.get(agent);
        // A 500, since the adapter is named by the stored record and not by the request.
        if (adapter === undefined) throw refusal(500, 'unknown_agent', `record references unknown adapter: ${agent}`);
        return c.json({ ok: true, ...(await service.sessionStart.resumeSession(workspace, adapter, record)) });
      })
      .put('/:id/sessions/:sid/runtime', async (c) => {
        // Read first, because from here to the claim in `changeSessionRuntime` there is no
        // `await`: no other request can change the Session between the checks and the claim.
        const choice = await safeJson(c);
        const workspace = runtimeWorkspace(service, c.req.param('id'), 'workspace_not_found');
        const record = sessionNamed(service, c);
        // Only built here. It is thrown if the claim fails, and lets each route name the conflict
        // in its own way.
        const busy = refusal(409, 'session_not_paused', 'Pause this Session before changing its credential, model, or effort');
        const identity = service.resumeRegistry.get(record.resumeId);
        if (identity === undefined) throw refusal(409, 'session_identity_missing', 'This Session has no durable resume identity');
        assertAvailable(identity);
        const runtimeBinding = await changeSessionRuntime(options, workspace, record, choice, busy);
        const { displayName } = identity;
        // `identity` was read before the change, so the binding shown is the one just returned.
        return c.json({ session: projectPublicSession(record, { runtimeBinding, displayName, presence: sessionPresence(identity) }) });
      })
      .delete('/:id/sessions/:sid', async (c) => c.json({ ok: true, wasRunning: await service.deleteSession(sessionNamed(service, c)) }))
  );
}
