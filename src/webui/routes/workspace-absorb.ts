import { Hono } from 'hono';
import { refusal, safeJson } from '../../core/http-error.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { AbsorbResolution } from '../../workspaces/upgrades/absorb-plan.ts';
import type { WorkspaceAbsorbManager } from '../../workspaces/upgrades/workspace-absorb.ts';
import { validIds } from './session-request.ts';
import { choicesOf, answerReviewFailure, type RouteLog } from './workspace-request.ts';

interface WorkspaceAbsorbService {
  registry: Pick<WorkspaceRegistry, 'get'>;
  workspaceAbsorbs: Pick<WorkspaceAbsorbManager, 'plan' | 'apply'>;
  publicMeta: (workspace: WorkspaceMeta) => Promise<object>;
}

/** Takes one workspace over into another. Mounted under `/api/workspaces`. */
export function workspaceAbsorbRoutes({ service, log }: { service: WorkspaceAbsorbService; log: RouteLog }) {
  const { registry, workspaceAbsorbs, publicMeta } = service;
  return new Hono()
    .get('/:id/absorb/:sourceId', async (c) => {
      const { id, sourceId } = validIds(c.req.param());
      const failed = answerReviewFailure(log, 'workspace.absorb_plan_failed', 'absorb_plan_failed');
      return c.json({ plan: await workspaceAbsorbs.plan(id, sourceId, c.req.raw.signal).catch(failed) });
    })
    .post('/:id/absorb/:sourceId', async (c) => {
      const { id: targetWorkspaceId, sourceId: sourceWorkspaceId } = validIds(c.req.param());
      const { planDigest, resolutions: chosen } = await safeJson(c);
      if (typeof planDigest !== 'string') throw refusal(400, 'bad_request', 'planDigest is required');
      const resolutions = choicesOf<AbsorbResolution>(chosen, ['target', 'source', 'both']);
      const result = await workspaceAbsorbs
        .apply({ targetWorkspaceId, sourceWorkspaceId, planDigest, resolutions })
        .catch(answerReviewFailure(log, 'workspace.absorb_apply_failed', 'absorb_apply_failed'));
      const target = registry.get(targetWorkspaceId);
      return c.json({ result, workspace: target && (await publicMeta(target)) });
    });
}
