// The commands of the agents at work in a workspace.
import { Hono } from 'hono';
import { HttpError } from '../core/http-error.ts';
import type { Tool, ToolCenter } from '../core/tool-center.ts';
import { CLI_EXPORTS, getExport, isWorkspaceTool, mappedToolNames } from './cli-commands.ts';
import { cliManifest, type CliManifest } from './cli-manifest.ts';
import { readToolCall, runToolCall, commandAnswer } from './tool-call.ts';
import { readToolPolicy } from './tool-policy.ts';
import type { WorkspaceToolCenter } from './workspace-tool-center.ts';

export interface WorkspaceCliOptions {
  toolCenter: Pick<ToolCenter, 'get' | 'list'>;
  /** Absent until there is a workspace service. */
  workspaceToolCenter: WorkspaceToolCenter | undefined;
}

const commandTools = new Set(Object.values(CLI_EXPORTS).flatMap((cliExport) => [...mappedToolNames(cliExport)]));

export function createWorkspaceCli({ toolCenter, workspaceToolCenter }: WorkspaceCliOptions) {
  function resolve(workspaceId: string, key: string) {
    if (workspaceToolCenter === undefined) throw new HttpError(503, 'workspace service unavailable');
    const workspace = workspaceToolCenter.service.resolveRuntimeWorkspace(workspaceId);
    if (workspace === undefined) throw new HttpError(404, 'unknown workspace');
    const cliExport = getExport(key);
    if (cliExport === undefined) throw new HttpError(404, `unknown CLI export: ${key}`);
    return { workspaceToolCenter, workspace, cliExport };
  }

  const toolFinder = (own: ReadonlyMap<string, Tool>) => (name: string) => (isWorkspaceTool(name) ? own.get(name) : toolCenter.get(name));

  async function manifest(workspaceId: string, key: string): Promise<CliManifest> {
    const { workspaceToolCenter: tools, workspace, cliExport } = resolve(workspaceId, key);
    const { allowsGroup } = await readToolPolicy(workspace.dir);
    const own = tools.build(workspace);
    const kinds = new Set([...mappedToolNames(cliExport)].map(isWorkspaceTool));
    const unmapped = [...(kinds.has(false) ? toolCenter.list() : []), ...(kinds.has(true) ? own.keys() : [])].filter(
      (name) => !commandTools.has(name),
    );
    return { ...cliManifest(key, cliExport, toolFinder(own), (group) => allowsGroup(cliExport, group)), unmapped };
  }

  return {
    /** For the owner's page. */
    manifestRoutes: new Hono().get('/:wsId/cli/:export/manifest', async (c) =>
      c.json(await manifest(c.req.param('wsId'), c.req.param('export'))),
    ),

    routes: new Hono()
      .get('/:wsId/:export/manifest', async (c) => {
        const workspaceId = c.req.param('wsId');
        const shown = await manifest(workspaceId, c.req.param('export'));
        const notice = await workspaceToolCenter?.service.nerithHarnessUpgrades.upgradeNotice(workspaceId).catch(() => undefined);
        return c.json({ ...(notice && { warnings: [notice] }), ...shown });
      })
      .post('/:wsId/:export/invoke', async (c) => {
        const { workspaceToolCenter: tools, workspace, cliExport } = resolve(c.req.param('wsId'), c.req.param('export'));
        const call = await readToolCall(c);
        const { name } = call;
        if (!mappedToolNames(cliExport).has(name)) throw new HttpError(404, `Unknown CLI command tool: ${name || '(none)'}`);
        const { allowsTool } = await readToolPolicy(workspace.dir);
        if (!allowsTool(name)) throw new HttpError(403, `CLI command disabled by Workspace configuration: ${name}`);
        const origin = tools.originOf(c, workspace.id);
        const tool = toolFinder(tools.build(workspace, origin))(name);
        if (tool === undefined) throw new HttpError(404, `Tool not available: ${name}`);
        const content = await tools.callAs({ workspace, origin }, (caller) => runToolCall(c, tool, call, caller));
        return c.json(commandAnswer(tool, call, content));
      }),
  };
}
