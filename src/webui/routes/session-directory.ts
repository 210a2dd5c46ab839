/*
 * Answers two lookups as JSON: what is known of one resume id, and the Session directory of one
 * workspace. Path ids are checked first, so a malformed one gets a 404 before the service is
 * asked, and an unknown one gets a 404 after it.
 */
import { Hono } from 'hono';
import { refusal } from '../../core/http-error.ts';
import { sessionSignature } from '../../workspaces/issues/issue-assignee.ts';
import { resumeObstacle, type ResumeRegistry } from '../../workspaces/sessions/resume-registry.ts';
import { validIds } from './session-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

interface SessionDirectoryService extends Pick<WorkspaceService, 'sessionDirectory'> {
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
}

/** Who works or has worked where. Mounted under `/api/workspaces`. */
export const sessionDirectoryRoutes = ({ service }: { service: SessionDirectoryService }) =>
  new Hono()
    .get('/signatures/:resumeId', (c) => {
      const { resumeId } = validIds(c.req.param());
      const identity = service.resumeRegistry.get(resumeId);
      if (identity === undefined) throw refusal(404, 'not_found');
      const { wsId, agent, lifecycle, presence, successorResumeId } = identity;
      // Spreading `false` adds no member, so `lifecycle` and `successorResumeId` are told of a
      // retired Session alone, and `presence` of a deleted one alone.
      return c.json({
        signature: sessionSignature(resumeId),
        resumeId,
        workspaceId: wsId,
        agent,
        resumable: resumeObstacle(identity) === undefined,
        ...(lifecycle === 'retired' && { lifecycle, successorResumeId }),
        ...(presence === 'deleted' && { presence }),
      });
    })
    .get('/:id/resumes', async (c) => {
      // An empty `resumeId` in the query counts as absent.
      const directory = await service.sessionDirectory(validIds(c.req.param()).id, 100, c.req.query('resumeId') || undefined);
      if (directory === undefined) throw refusal(404, 'workspace_not_found');
      return c.json(directory);
    });
