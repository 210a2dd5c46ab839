/*
 * Turns a finished background run, or a resumable conversation, into an interactive Session. Both
 * routes find the workspace and the resume id, then meet in `openOnce`, which shares one opening
 * among simultaneous requests. `openResumeAsSession` gives back a Session that is already live, or
 * checks that it can go on and starts it. The status tells the two apart: 200 for one that was
 * there, 201 for a started one.
 */
import { SharedTasks } from '@corvask/base/shared-reading.ts';
import { Hono, type Context } from 'hono';
import { HttpError, refusal, safeJson } from '../../core/http-error.ts';
import type { WorkspaceMeta } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { PublicSession } from '../../workspaces/sessions/public-session.ts';
import { resumeObstacleError } from '../../workspaces/sessions/session-start-error.ts';
import type { SessionRouteOptions } from './session-service.ts';
import { assertAvailable, startRefusal, workspaceToWorkIn } from './session-refusals.ts';
import { startedSession, validIds } from './session-request.ts';

interface OpenedSession {
  session: PublicSession;
  created: boolean;
}

/** Continues in a terminal what so far ran in the background. Mounted under `/api/workspaces`. */
export function sessionOpeningRoutes({ service }: SessionRouteOptions) {
  /** The openings that are under way. A second request for the same Session gets the outcome of the first. */
  const openings = new SharedTasks<OpenedSession>();

  async function openResumeAsSession(workspace: WorkspaceMeta, resumeId: string, title: string | undefined): Promise<OpenedSession> {
    const { id: wsId } = workspace;
    const record = service.sessionRegistry.findByResumeId(wsId, resumeId);
    // A row alone is not enough, as it may belong to a Session that no longer runs. The two
    // lookups mark absence differently: undefined for terminals, null for the web.
    if (record !== undefined && (service.pool.get(record.id) !== undefined || service.web.get(record.id) !== null)) {
      return { session: service.publicSession(record), created: false };
    }
    const identity = service.resumeRegistry.get(resumeId);
    // Also catches an unknown id, whose `wsId` is undefined. A Session of another workspace gets
    // the same answer.
    if (identity?.wsId !== wsId) throw resumeObstacleError('not_found');
    assertAvailable(identity);
    const { agent, latestTaskId } = identity;
    const run = latestTaskId === undefined ? null : service.headlessTasks.get(latestTaskId);
    if (run?.status === 'running') {
      throw refusal(409, 'run_still_running', 'wait for the headless run to finish before continuing it interactively');
    }
    if (!identity.agentSessionId) {
      throw refusal(409, 'session_unavailable', 'this run did not capture a resumable agent session id');
    }
    if (!service.adapters.get(agent)?.capabilities.resumeById) {
      throw refusal(409, 'resume_unsupported', `${agent} cannot resume this conversation`);
    }
    // The origin depends on whether a latest run was found, not on the route that was called. A
    // blank title falls back to the prompt of that run, then to the resume id.
    const started = await service.sessionStart
      .spawnInteractiveSession(workspace, {
        origin: { kind: 'user', entry: run === null ? 'resume-session-open' : 'headless-session-open' },
        agentId: agent,
        resumeId,
        title: title?.trim() || run?.prompt || `Conversation ${resumeId}`,
        sourceRunId: run?.taskId,
      })
      .catch((error: unknown) => {
        const answer = startRefusal(error);
        // Only a 400 keeps its status. A busy workspace, a 409 in `startRefusal`, becomes a 500
        // here with the same code and details.
        throw answer instanceof HttpError && answer.status !== 400 ? new HttpError(500, answer.message, answer.details) : answer;
      });
    const session = service.publicSession(startedSession(service, wsId, started.sessionId, 'spawned session record is missing'));
    return { session, created: true };
  }

  async function openOnce(c: Context, workspace: WorkspaceMeta, key: string, resumeId: string) {
    const { title } = await safeJson(c);
    // Requests that join a running opening get its outcome, so the title of the first one counts.
    const opened = await openings.run(`${workspace.id}::${key}`, () =>
      openResumeAsSession(workspace, resumeId, typeof title === 'string' ? title : undefined),
    );
    return c.json(opened, opened.created ? 201 : 200);
  }

  const workspaceOf = (id: string, resumeId: string | undefined) => workspaceToWorkIn(service, id, resumeId, 'workspace_not_found');

  return new Hono()
    .post('/:id/resumes/:resumeId/session', (c) => {
      const { id, resumeId } = validIds(c.req.param());
      return openOnce(c, workspaceOf(id, resumeId), resumeId, resumeId);
    })
    .post('/:id/headless/:taskId/session', (c) => {
      const { id, taskId } = validIds(c.req.param());
      const run = service.headlessTasks.get(taskId);
      // Asked before the run is checked, so a missing workspace is reported ahead of a missing
      // run.
      const workspace = workspaceOf(id, run?.resumeId);
      if (run?.wsId !== id) throw refusal(404, 'run_not_found');
      return openOnce(c, workspace, taskId, run.resumeId);
    });
}
