import { Hono } from 'hono';
import { listDir } from '@corvask/base/inside-directory.ts';
import { UnfitFileError } from '@corvask/base/read-text.ts';
import { HttpError, refusal } from '../../core/http-error.ts';
import { gitLog, gitStatus } from '../../workspaces/git-views.ts';
import { longAnswer } from '../../core/long-answer.ts';
import type { WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import { readWorkspaceFile } from '../../workspaces/workspace-files.ts';
import { activeWorkspace, answerFailure, type RouteLog } from './workspace-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

interface WorkspaceFilesService extends Pick<WorkspaceService, 'git'> {
  registry: Pick<WorkspaceRegistry, 'get'>;
}

/** The longest text that is shown. */
const MAX_CHARS = 1_048_576;
const MAX_BYTES_PER_CHAR = 3;

const tooLarge = (sizeBytes: number) => new HttpError(413, 'file_too_large', { sizeBytes });

/** What lies in a workspace, and how it came there. Mounted under `/api/workspaces`. */
export const workspaceFilesRoutes = ({ service: { registry, git }, log }: { service: WorkspaceFilesService; log: RouteLog }) =>
  new Hono()
    .get('/:id/git/log', async (c) => {
      const { dir } = activeWorkspace(registry, c.req.param('id'));
      const limit = Number.parseInt(c.req.query('limit') ?? '', 10);
      const page = await gitLog(git, dir, Number.isNaN(limit) ? 30 : limit, c.req.query('before')).catch(
        answerFailure(log, 'git.log_failed', 'git_failed'),
      );
      return c.json({ entries: page.items, before: page.before });
    })
    .get('/:id/git/status', async (c) => {
      const { dir } = activeWorkspace(registry, c.req.param('id'));
      return c.json(await gitStatus(git, dir).catch(answerFailure(log, 'git.status_failed', 'git_failed')));
    })
    .get('/:id/files', async (c) => {
      const { dir } = activeWorkspace(registry, c.req.param('id'));
      return longAnswer(
        await listDir(dir, c.req.query('path'), c.req.query('before')).catch(answerFailure(log, 'files.list_failed', 'list_failed')),
      );
    })
    .get('/:id/file', async (c) => {
      const { dir } = activeWorkspace(registry, c.req.param('id'), 'workspace_not_found');
      const path = c.req.query('path');
      if (!path) throw refusal(400, 'path required');
      const content = await readWorkspaceFile(dir, path, { maxBytes: MAX_CHARS * MAX_BYTES_PER_CHAR }).catch((error: unknown) => {
        if (error instanceof UnfitFileError && error.code === 'file_too_large') throw tooLarge(error.bytes);
        return answerFailure(log, 'files.read_failed', 'read_failed')(error);
      });
      if (content === undefined) throw refusal(404, 'file_not_found');
      if (content.length > MAX_CHARS) throw tooLarge(content.length);
      return c.json({ path, content });
    });
