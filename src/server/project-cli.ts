// The commands that need no workspace, for programs that work with a home from outside of its workspaces.
import { otherProjectMessage, PROJECT_HEADER } from '@corvask/base/project-header.ts';
import { Hono } from 'hono';
import { HttpError } from '../core/http-error.ts';
import type { ToolCenter } from '../core/tool-center.ts';
import { getExport, isWorkspaceTool } from './cli-commands.ts';
import { cliManifest } from './cli-manifest.ts';
import { readToolCall, runToolCall, commandAnswer } from './tool-call.ts';

export function createProjectCliRoutes({ toolCenter, project }: { toolCenter: ToolCenter; project: string }): Hono {
  const manifestOf = (key: string) => {
    const cliExport = getExport(key);
    if (cliExport === undefined) throw new HttpError(404, 'Unknown CLI export');
    return cliManifest(key, cliExport, (name) => (isWorkspaceTool(name) ? undefined : toolCenter.get(name)));
  };

  return new Hono()
    .use(async (c, next) => {
      if (c.req.header(PROJECT_HEADER) !== project) throw new HttpError(409, otherProjectMessage);
      return next();
    })
    .get('/:export/manifest', (c) => c.json({ ...manifestOf(c.req.param('export')), projectId: project }))
    .post('/:export/invoke', async (c) => {
      const { groups } = manifestOf(c.req.param('export'));
      const call = await readToolCall(c);
      const offered = Object.values(groups).some((verbs) => Object.values(verbs).some(({ tool }) => tool === call.name));
      const tool = offered ? toolCenter.get(call.name) : undefined;
      if (tool === undefined) {
        throw new HttpError(404, 'Command unavailable at Project scope; Workspace commands require Workspace context');
      }
      return c.json(commandAnswer(tool, call, await runToolCall(c, tool, call, { by: 'somebody outside of the workspaces' })));
    });
}
