import type { Clock } from '@corvask/base/clock.ts';
import type { Context } from 'hono';
import { PROOF_HEADER, RUN_HEADER, SESSION_HEADER, type CallerProofs } from '../core/caller-proof.ts';
import type { InboxOrigin } from '../core/inbox-origin.ts';
import type { Tool } from '../core/tool-center.ts';
import type { WorkspaceToolCenter } from '../workspaces/workspace-tool-center.ts';
import { createBacklinks } from '../workspaces/backlinks.ts';
import { originOfCall } from '../workspaces/tool-caller.ts';
import { workspaceToolContext, type ToolContextInputs } from './workspace-tool-context.ts';

interface WorkspaceToolsOptions extends Omit<ToolContextInputs, 'workspace' | 'origin' | 'backlinksTo'> {
  center: Pick<WorkspaceToolCenter, 'build'>;
  proofs: Pick<CallerProofs, 'verifies'>;
  clock?: Clock;
}

export type WorkspaceTools = ReturnType<typeof createWorkspaceTools>;

/** The tools of workspaces, and who calls them. */
export function createWorkspaceTools({ center, proofs, clock, ...context }: WorkspaceToolsOptions) {
  const { service } = context;
  const backlinksTo = createBacklinks(service.registry, { quickScanMs: 1000, ...(clock && { clock }) });
  return {
    service,

    build: (workspace: ToolContextInputs['workspace'], origin?: InboxOrigin): Map<string, Tool> =>
      center.build(workspaceToolContext({ ...context, backlinksTo, workspace, origin })),

    originOf(c: Context, workspaceId: string): InboxOrigin | undefined {
      const claim = { run: c.req.header(RUN_HEADER), session: c.req.header(SESSION_HEADER), proof: c.req.header(PROOF_HEADER) };
      return originOfCall(claim, workspaceId, service, proofs);
    },
  };
}
