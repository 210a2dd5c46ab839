// How the routes of Sessions answer what can't be done with one: one code for each reason, whichever route is asked.
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import type { ErrorHandler } from 'hono';
import { errorHandler, HttpError, refusal } from '../../core/http-error.ts';
import type { SessionRuntimeBindingError } from '../../workspaces/launch/session-runtime-binding.ts';
import type { WorkspaceMeta } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { SessionAdmissionError } from '../../workspaces/sessions/launch-block.ts';
import { resumeObstacle, type ResumeIdentityRecord, type ResumeRegistry } from '../../workspaces/sessions/resume-registry.ts';
import { resumeObstacleError, SessionStartError, type SessionStartErrorCode } from '../../workspaces/sessions/session-start-error.ts';
import type { SessionService } from './session-service.ts';
import { activeWorkspace } from './workspace-request.ts';

/** How a start that came to nothing is answered, by its code. All others are for what was asked. */
const startStatuses: Partial<Record<SessionStartErrorCode, number>> = {
  resume_not_found: 404,
  resume_retired: 409,
  resume_deleted: 409,
  resume_not_ready: 409,
  resume_busy: 409,
  workspace_busy: 409,
  session_runtime_failed: 500,
  bootstrap_failed: 500,
  resume_registry_failed: 500,
  spawn_failed: 500,
  resume_failed: 500,
};

/** The answer to a start that came to nothing; any other error as it is. */
export const startRefusal = (error: unknown): unknown =>
  error instanceof SessionStartError ? refusal(startStatuses[error.code] ?? 400, error.code, error.message || undefined) : error;

/** Refuses to go on with a Session that was retired or deleted: no page would show what runs there. */
export function assertAvailable(identity: ResumeIdentityRecord | undefined): void {
  const obstacle = resumeObstacle(identity);
  if (obstacle === 'retired' || obstacle === 'deleted') throw resumeObstacleError(obstacle);
}

/** The workspace of a Session that is to go on, or of a new one. `missing` is the answer when there is no such workspace. */
export function workspaceToWorkIn(
  { registry, resumeRegistry }: { registry: Pick<SessionService['registry'], 'get'>; resumeRegistry: Pick<ResumeRegistry, 'get'> },
  wsId: string,
  resumeId: string | undefined,
  missing?: string,
): WorkspaceMeta {
  const identity = resumeRegistry.get(resumeId ?? '');
  // The workspace of a retired Session is gone, too. Why the Session can't go on is the better answer.
  if (identity?.wsId === wsId) assertAvailable(identity);
  return activeWorkspace(registry, wsId, missing);
}

/** The answer to the start of a Session that may not be started now. */
export const blockedRefusal = ({ code, message, blocks, retryAt }: SessionAdmissionError): HttpError =>
  new HttpError(409, code, { message, blocks, retryAt });

/** The answer where the AI credential of an agent can't be used: the owner chooses another one in the settings. */
export const credentialRefusal = ({ message }: SessionRuntimeBindingError, agent: string): HttpError =>
  new HttpError(400, 'no_ai_credential', { agent, settingsTarget: 'ai-provider', message });

/** The answers to errors of the workspace service about a Session, by their codes. */
const serviceRefusals = new Map<string | undefined, [status: number, error: string]>([
  ['not_found', [404, 'resume_not_found']],
  ['wrong_workspace', [409, 'resume_wrong_workspace']],
  ['busy', [409, 'resume_busy']],
  ['retired', [409, 'resume_retired']],
  ['deleted', [409, 'resume_deleted']],
  ['invalid_transition', [409, 'invalid_presence_transition']],
  ['too_long', [400, 'invalid_display_name']],
]);

export const answerSessionError: ErrorHandler = (error, c) => {
  const answer = serviceRefusals.get(errorCode(error));
  return errorHandler('web')(answer === undefined ? (startRefusal(error) as Error) : refusal(...answer, errorMessage(error)), c);
};
