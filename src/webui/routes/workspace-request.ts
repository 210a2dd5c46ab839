// What the routes of workspaces have in common.
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { PathTraversal } from '@corvask/base/inside-directory.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { HttpError, refusal } from '../../core/http-error.ts';
import type { LogLevel, StructuredLogger } from '../../core/logger.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import { validIds } from './session-request.ts';

/** The workspace that a path names. */
export function activeWorkspace(registry: Pick<WorkspaceRegistry, 'get'>, id: string, missing = 'not_found'): WorkspaceMeta {
  const workspace = registry.get(validIds({ id }).id);
  if (workspace === undefined) throw refusal(404, missing);
  return workspace;
}

/** The same for whatever agents may work in, also the Workspace Manager's. */
export const runtimeWorkspace = (
  { resolveRuntimeWorkspace: get }: { resolveRuntimeWorkspace: (id: string) => WorkspaceMeta | undefined },
  id: string,
  missing?: string,
): WorkspaceMeta => activeWorkspace({ get }, id, missing);

export type RouteLog = Pick<StructuredLogger, 'info' | 'warn' | 'error'>;

/** Answers an unexpected failure of a route with the route's own code, and logs the reason. */
export const answerFailure =
  (log: RouteLog, event: string, code: string, level: Exclude<LogLevel, 'debug'> = 'warn') =>
  (err: unknown): never => {
    if (err instanceof HttpError) throw err;
    if (err instanceof PathTraversal) throw refusal(400, 'invalid_path', err.message);
    log[level](event, { err });
    throw refusal(500, code, errorMessage(err));
  };

/** How the refusals of a reviewed change are answered, by their code. */
export const reviewRefusals: Readonly<Record<string, number>> = {
  not_found: 404,
  busy: 409,
  staged_changes: 409,
  working_tree_changes: 409,
  stale_plan: 409,
  offboard_failed: 409,
  unsupported: 400,
  already_current: 400,
  unresolved_conflict: 400,
  invalid_resolution: 400,
  same_workspace: 400,
  file_too_large: 400,
  unreadable_name: 400,
  no_update: 400,
  unknown_release: 400,
  merge_conflicts: 400,
  incompatible: 400,
};

/** The same for a reviewed change. A refusal also carries the current plan, where there is one. */
export const answerReviewFailure =
  (log: RouteLog, event: string, code: string, statuses = reviewRefusals) =>
  (error: unknown): never => {
    const refused = errorCode(error) ?? '';
    if (!Object.hasOwn(statuses, refused)) return answerFailure(log, event, code, 'error')(error);
    const { plan } = error as { plan?: object };
    throw new HttpError(statuses[refused] ?? 400, refused, { message: errorMessage(error), plan });
  };

/** The entries of a choice that are one of these words. */
export const choicesOf = <Word extends string>(value: unknown, words: readonly Word[]): Record<string, Word> | undefined =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).filter((entry): entry is [string, Word] => words.some((word) => word === entry[1])))
    : undefined;
