import { Hono } from 'hono';
import { isRecord } from '@corvask/base/is-record.ts';
import { HttpError, refusal, safeJson } from '../../core/http-error.ts';
import type { WorkspaceLifecycleResult } from '../../workspaces/lifecycle/offboarding-assessment.ts';
import type { WorkspaceLifecycleManager } from '../../workspaces/lifecycle/workspace-lifecycle.ts';
import { validIds } from './session-request.ts';
import { answerFailure, type RouteLog } from './workspace-request.ts';

interface WorkspaceLifecycleService {
  lifecycle: Pick<WorkspaceLifecycleManager, 'assess' | 'offboard' | 'restore' | 'purge' | 'listDeparted'>;
}

/** Answers a refusal with an error. */
function requireSuccess(result: WorkspaceLifecycleResult) {
  if (result.ok) return result;
  const { code, message, assessment } = result;
  throw new HttpError(code === 'not_found' ? 404 : 409, code, { message, assessment });
}

const textsOf = (value: unknown): Record<string, string> | undefined =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
    : undefined;
const text = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

/** Sends workspaces away, brings them back and deletes them. Mounted under `/api/workspaces`. */
export function workspaceLifecycleRoutes({ service: { lifecycle }, log }: { service: WorkspaceLifecycleService; log: RouteLog }) {
  const offboard = async (request: Parameters<typeof lifecycle.offboard>[0]) => requireSuccess(await lifecycle.offboard(request));

  return new Hono()
    .get('/departed', (c) => c.json({ workspaces: lifecycle.listDeparted() }))
    .post('/departed/:id/restore', async (c) => {
      const restored = lifecycle.restore(validIds(c.req.param()).id);
      return c.json(requireSuccess(await restored.catch(answerFailure(log, 'workspace.restore_failed', 'restore_failed', 'error'))));
    })
    .delete('/departed/:id', async (c) => {
      const purged = lifecycle.purge(validIds(c.req.param()).id);
      return c.json(requireSuccess(await purged.catch(answerFailure(log, 'workspace.purge_failed', 'purge_failed', 'error'))));
    })
    .get('/:id/offboarding', async (c) => {
      const assessment = await lifecycle.assess(validIds(c.req.param()).id, { isBrief: c.req.query('brief') === '1' });
      if (assessment === undefined) throw refusal(404, 'not_found');
      return c.json({ assessment });
    })
    .post('/:id/offboard', async (c) => {
      const { id } = validIds(c.req.param());
      const { reason, notes, successors } = await safeJson(c);
      const offboarded = offboard({ id, reason: text(reason), notes: text(notes), successors: textsOf(successors) });
      return c.json(await offboarded.catch(answerFailure(log, 'workspace.offboard_failed', 'offboard_failed', 'error')));
    })
    .delete('/:id', async (c) => c.json(await offboard({ id: validIds(c.req.param()).id })));
}
