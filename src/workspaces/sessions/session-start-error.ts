import { CodedError, errorCode } from '@corvask/base/error-code.ts';
import type { HeadlessTaskRegistry } from '../headless/task-registry.ts';
import type { SessionRuntimeBindingErrorCode } from '../launch/session-runtime-binding.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionExecutionManager } from './execution-manager.ts';
import type { ResumeObstacle } from './resume-registry.ts';

export type SessionStartErrorCode =
  | `resume_${ResumeObstacle | 'busy' | 'wrong_workspace' | 'wrong_agent' | 'binding_conflict' | 'registry_failed' | 'failed'}`
  | 'workspace_busy'
  | 'workspace_runtime_settings_invalid'
  | 'no_agent_runtime'
  | 'unknown_agent'
  | 'unsupported_surface'
  | 'runtime_selection_unsupported'
  | SessionRuntimeBindingErrorCode
  | 'session_runtime_failed'
  | 'bootstrap_failed'
  | 'spawn_failed';

/** Why the owner's start of a Session came to nothing. The message is blank where the code says it all. */
export class SessionStartError extends CodedError<SessionStartErrorCode> {
  override name = 'SessionStartError';
  constructor(code: SessionStartErrorCode, message = '') {
    super(code, message);
  }
}

const obstacles: Readonly<Record<ResumeObstacle, string>> = {
  not_found: '',
  retired: 'this Session retired with its Workspace',
  deleted: 'This Session is no longer available',
  not_ready: 'runtime session id has not been captured yet',
};
export const resumeObstacleError = (obstacle: ResumeObstacle): SessionStartError =>
  new SessionStartError(`resume_${obstacle}`, obstacles[obstacle]);

export const sessionBusyError = (message = 'this conversation already has a running turn'): SessionStartError =>
  new SessionStartError('resume_busy', message);

/** What tells who uses a Session. */
export interface SessionUse {
  headlessTasks: Pick<HeadlessTaskRegistry, 'latestForResumeId'>;
  executions: Pick<SessionExecutionManager, 'current'>;
}

/** For a Session that a run, a terminal or another request is using. */
export const sessionInUseError = ({ headlessTasks, executions }: SessionUse, { resumeId }: Pick<SessionRecord, 'resumeId'>) =>
  sessionBusyError(
    executions.current(resumeId)?.surface === 'headless' || headlessTasks.latestForResumeId(resumeId)?.status === 'running'
      ? 'A background turn is at work in this Session.'
      : 'This Session is being opened. Pause it, or try again in a moment.',
  );

/** For a start that has ended because the Session was stopped, which is no failure. */
export const pausedError = (error: unknown): SessionStartError | undefined =>
  errorCode(error) === 'startup_interrupted' ? sessionBusyError('The Session was paused meanwhile.') : undefined;
