// How agents find their way among the workspaces.
import * as z from 'zod';
import type { WorkspaceMeta } from '../workspaces/lifecycle/workspace-registry.ts';
import { sessionDisplayTitle } from '../workspaces/session-registry.ts';
import { workspaceIdOf } from './workspace-names.ts';
import type { ToolWorkspaceService } from './workspace-tool-context.ts';
import { ToolRefusal, workspaceTool } from './workspace-tool.ts';

export const workspacePathFactory = workspaceTool({
  name: 'workspace_path',
  description: [
    "Resolve a workspace's absolute directory by its id — the addressing step for reading a peer workspace's files.",
    "An Inbox entry from another Workspace carries its `workspaceId`; pass it here, combine the returned path with the entry's relative document path, and use your native file, search, and Git tools.",
    'This command only tells which Workspace it is and where it lies. Reading, searching and editing there is what your own file tools are for.',
    "For your OWN entries (inbox_read `mine: true`) you don't need this — those doc paths are already relative to your current working directory.",
  ].join('\n\n'),
  inputSchema: z.object({
    id: z.string().min(1).describe('The workspace id to locate (e.g. the `workspaceId` from an inbox_read entry).'),
  }),
  execute({ id }, { resolveWorkspace }) {
    const workspace = resolveWorkspace(id);
    if (workspace === undefined) throw new ToolRefusal(`unknown workspace: ${id}`);
    return { id: workspace.id, tag: workspace.tag, path: workspace.dir };
  },
});

export const workspaceSessionsFactory = workspaceTool({
  name: 'workspace_sessions',
  description: [
    "List a workspace's known Sessions using Brivora-owned resumeId handles.",
    '',
    'Use this to audit who has worked at a workspace or to resolve a known artifact owner.',
    'Do not choose an arbitrary old Session when an artifact has no exact owner: that means',
    'the future collaboration flow should recruit a fresh Session at that workspace.',
    '',
    'Adapter-native session ids are intentionally hidden. Pass only resumeId to Brivora',
    'resume/collaboration commands; the backend owns the runtime-specific mapping.',
  ].join('\n'),
  inputSchema: z.object({
    id: z.string().min(1).describe('Workspace id to inspect.'),
    limit: z.int().min(1).max(100).default(50).describe('Newest Sessions to return.'),
  }),
  async execute({ id, limit }, context) {
    const directory = await context.service.sessionDirectory(workspaceIdOf(id, context), limit + 1);
    if (directory === undefined) throw new ToolRefusal(`unknown workspace: ${id}`);
    const { workspace, sessions } = directory;
    const hasMore = sessions.length > limit;
    const note = 'There are older Sessions. `nerith provenance show` finds the one that made a thing, however old it is.';
    return { workspace, hasMore, ...(hasMore && { note }), sessions: sessions.slice(0, limit) };
  },
});

export const workspaceListFactory = workspaceTool({
  name: 'workspace_list',
  description: [
    'List every active Brivora Workspace with its stable id, role shape, live workload counts, and recent attributable Session titles.',
    '',
    'Use this before auditing, delegating, consolidating, or upgrading desks. The result is the active office floor only; a missing Workspace may be departed rather than deleted.',
    'Use the recent Session titles to form a first-pass responsibility map. Use peer path or peer sessions only for a chosen Workspace that genuinely needs deeper inspection.',
  ].join('\n'),
  inputSchema: z.object({}),
  execute(_, { service }) {
    const workspaces = service.registry.list().map((workspace) => inventoryRow(service, workspace));
    return { count: workspaces.length, workspaces };
  },
});

const RECENT_SESSIONS = 4;

/** An active workspace, what goes on in it, and the Sessions that were last at work there. */
function inventoryRow(service: ToolWorkspaceService, workspace: WorkspaceMeta): object {
  const { sessionRegistry, resumeRegistry } = service;
  const { id, tag, template, createdAt } = workspace;
  void service.refreshSessionTitles(workspace).catch(() => undefined); // for the next time
  const { sessions, headless } = service.workspaceRuntimeActivity(id);
  const recent = sessionRegistry.listFor(id, RECENT_SESSIONS).map((record) => {
    const { resumeId, agent, state, lastActiveAt } = record;
    const title = resumeRegistry.get(resumeId)?.displayName?.trim() || sessionDisplayTitle(record);
    return { resumeId, agent, title, state, lastActiveAt };
  });
  return {
    id,
    tag,
    template,
    createdAt,
    sessions: { total: sessionRegistry.count(id), running: sessions.length, recent },
    headlessRunning: headless.length,
  };
}
