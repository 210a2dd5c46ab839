/*
 * Changes what is stored about a session: its presence, its display name and its runtime. Each
 * handler first validates the ids of the path, then finds the workspace, and leaves the change
 * itself to the service or to `changeSessionRuntime`. The answers are built from what these
 * return, not from the request.
 */
import { Hono } from 'hono';
import { refusal, safeJson } from '../../core/http-error.ts';
import { projectPublicSessionRuntime } from '../../workspaces/launch/session-runtime-binding.ts';
import { sessionPresence, sessionPresenceSchema } from '../../workspaces/sessions/resume-registry.ts';
import type { SessionRouteOptions } from './session-service.ts';
import { assertAvailable } from './session-refusals.ts';
import { validIds } from './session-request.ts';
import { changeSessionRuntime } from './session-runtime-change.ts';
import { activeWorkspace, runtimeWorkspace } from './workspace-request.ts';

/** What belongs to a Session whether it runs or not. Mounted under `/api/workspaces`. */
export function resumeRoutes(options: SessionRouteOptions) {
  const { service } = options;
  // Called for its refusal; the handlers do not use what it returns.
  const requireActive = (id: string) => activeWorkspace(service.registry, id, 'workspace_not_found');
  return new Hono()
    .patch('/:id/resumes/:resumeId', async (c) => {
      const { id: wsId, resumeId } = validIds(c.req.param());
      requireActive(wsId);
      // A failed parse leaves `data` undefined, so a missing, mistyped or unknown presence ends in
      // the same 400.
      const { data: presence } = sessionPresenceSchema.safeParse((await safeJson(c))['presence']);
      if (presence === undefined) throw refusal(400, 'invalid_presence', 'presence must be active, archived, or deleted');
      const identity = await service.setSessionPresence({ wsId, resumeId, presence });
      return c.json({ resumeId, presence: sessionPresence(identity), lifecycle: identity.lifecycle });
    })
    .patch('/:id/resumes/:resumeId/metadata', async (c) => {
      const { id: wsId, resumeId } = validIds(c.req.param());
      requireActive(wsId);
      const { displayName: name } = await safeJson(c);
      // A missing name is refused, so an empty body cannot clear the name by accident; only an
      // explicit null does.
      if (typeof name !== 'string' && name !== null) throw refusal(400, 'invalid_display_name', 'displayName must be a string or null');
      const { displayName } = await service.setSessionDisplayName({ wsId, resumeId, displayName: name ?? undefined });
      return c.json({ resumeId, ...(displayName && { displayName }) });
    })
    .put('/:id/resumes/:resumeId/runtime', async (c) => {
      const { id: wsId, resumeId } = validIds(c.req.param());
      const choice = await safeJson(c);
      const workspace = runtimeWorkspace(service, wsId, 'workspace_not_found');
      const identity = service.resumeRegistry.get(resumeId);
      // The optional chaining covers unknown sessions too: undefined differs from `wsId`. A
      // session of another workspace is thus answered as if it did not exist.
      if (identity?.wsId !== wsId) throw refusal(404, 'resume_not_found', 'Assigned Session does not exist');
      assertAvailable(identity);
      // Only built here, not thrown: `changeSessionRuntime` gets it along with the choice.
      const busy = refusal(409, 'session_busy', 'Wait for the current turn to finish before changing credential, model, or effort');
      const binding = await changeSessionRuntime(options, workspace, identity, choice, busy);
      // The binding goes out only in its public projection.
      return c.json({ resumeId, agent: identity.agent, runtime: projectPublicSessionRuntime(binding) });
    });
}
