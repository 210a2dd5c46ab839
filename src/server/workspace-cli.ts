// The commands of the agents at work in a workspace.
import { errorMessage } from '@corvask/base/error-code.ts';
import { Hono } from 'hono';
import { HttpError } from '../core/http-error.ts';
import type { StructuredLogger } from '../core/logger.ts';
import { sessionOriginFromInboxOrigin } from '../core/provenance.ts';
import type { Tool, ToolCenter } from '../core/tool-center.ts';
import { isCliGroupEnabled, readNerithHarnessConfig, type NerithHarnessConfig } from '../workspaces/harness/harness-policy.ts';
import { agentName } from '../workspaces/tool-caller.ts';
import { CLI_EXPORTS, getExport, isWorkspaceTool, policyCommands, mappedToolNames, type CliExport } from './cli-commands.ts';
import { cliManifest, type CliManifest } from './cli-manifest.ts';
import { readToolCall, runToolCall, commandAnswer } from './tool-call.ts';
import { recordTradeDecisions, type TradeCommit } from './trade-provenance.ts';
import type { WorkspaceToolCenter } from './workspace-tool-center.ts';

export interface WorkspaceCliOptions {
  toolCenter: Pick<ToolCenter, 'get' | 'list'>;
  /** Absent until there is a workspace service. */
  workspaceTools: WorkspaceToolCenter | undefined;
  log: Pick<StructuredLogger, 'warn'>;
}

const commandTools = new Set(Object.values(CLI_EXPORTS).flatMap((cliExport) => [...mappedToolNames(cliExport)]));

/** Whether a workspace's policy allows a group of a program's commands. */
const groupFilter =
  (policy: NerithHarnessConfig, { binary }: CliExport) =>
  (group: string): boolean =>
    isCliGroupEnabled(policy, binary === CLI_EXPORTS.workspace.binary ? CLI_EXPORTS.data.binary : binary, group);

const readPolicy = (directory: string): Promise<NerithHarnessConfig> =>
  readNerithHarnessConfig(directory, policyCommands).catch((error: unknown) => {
    throw new HttpError(503, errorMessage(error));
  });

export function createWorkspaceCli({ toolCenter, workspaceTools, log }: WorkspaceCliOptions) {
  function resolve(workspaceId: string, key: string) {
    if (workspaceTools === undefined) throw new HttpError(503, 'workspace service unavailable');
    const workspace = workspaceTools.service.resolveRuntimeWorkspace(workspaceId);
    if (workspace === undefined) throw new HttpError(404, 'unknown workspace');
    const cliExport = getExport(key);
    if (cliExport === undefined) throw new HttpError(404, `unknown CLI export: ${key}`);
    return { workspaceTools, workspace, cliExport };
  }

  const toolFinder = (own: ReadonlyMap<string, Tool>) => (name: string) => (isWorkspaceTool(name) ? own.get(name) : toolCenter.get(name));

  async function manifest(workspaceId: string, key: string): Promise<CliManifest> {
    const { workspaceTools: tools, workspace, cliExport } = resolve(workspaceId, key);
    const policy = await readPolicy(workspace.dir);
    const own = tools.build(workspace);
    const kinds = new Set([...mappedToolNames(cliExport)].map(isWorkspaceTool));
    const unmapped = [...(kinds.has(false) ? toolCenter.list() : []), ...(kinds.has(true) ? own.keys() : [])].filter(
      (name) => !commandTools.has(name),
    );
    return { ...cliManifest(key, cliExport, toolFinder(own), groupFilter(policy, cliExport)), unmapped };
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
        const notice = await workspaceTools?.service.nerithHarnessUpgrades.upgradeNotice(workspaceId).catch(() => undefined);
        return c.json({ ...(notice && { warnings: [notice] }), ...shown });
      })
      .post('/:wsId/:export/invoke', async (c) => {
        const { workspaceTools: tools, workspace, cliExport } = resolve(c.req.param('wsId'), c.req.param('export'));
        const call = await readToolCall(c);
        const { name } = call;
        const groups = Object.entries(cliExport.groups).filter(([, { commands }]) => Object.values(commands).includes(name));
        if (groups.length === 0) throw new HttpError(404, `Unknown CLI command tool: ${name || '(none)'}`);
        const allowed = groupFilter(await readPolicy(workspace.dir), cliExport);
        if (!groups.some(([group]) => allowed(group))) {
          throw new HttpError(403, `CLI command disabled by Workspace configuration: ${name}`);
        }
        const caller = tools.originOf(c, workspace.id);
        const tool = toolFinder(tools.build(workspace, caller))(name);
        if (tool === undefined) throw new HttpError(404, `Tool not available: ${name}`);
        const origin = sessionOriginFromInboxOrigin(workspace.id, caller);
        const by = agentName(origin?.resumeId, workspace.id);
        const author = { workspaceId: workspace.id, workspaceLabel: workspace.tag, origin: caller };
        const commits: TradeCommit[] = [];
        try {
          return c.json(
            commandAnswer(tool, call, await runToolCall(c, tool, call, { by, author, onCommit: (commit) => commits.push(commit) })),
          );
        } finally {
          if (origin !== null) {
            await recordTradeDecisions(tools.service.provenanceStore, { commits, origin, at: Date.now() }).catch((err: unknown) =>
              log.warn('trade_decision_provenance.append_failed', { err }),
            );
          }
        }
      }),
  };
}
