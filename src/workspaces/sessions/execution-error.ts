import { CodedError, errorMessage } from '@corvask/base/error-code.ts';

const sentences = {
  shutting_down: 'Session execution manager is shutting down',
  journal_unavailable: 'Session execution journal is unavailable',
  handoff_in_progress: 'Session handoff is in progress',
  session_busy: 'Session execution is busy',
  startup_interrupted: 'Session startup interrupted',
  process_not_started: 'Process did not start',
  exit_unconfirmed: 'Process exit is unconfirmed; Session remains occupied',
  stop_not_recorded: 'Process stopped but its execution journal could not be updated',
  stop_reason_required: 'Stop reason is required',
  execution_not_found: 'Execution not found',
  execution_changed: 'Execution changed; refresh before interrupting',
};

export type ExecutionErrorCode = keyof typeof sentences;

/** Why an execution was not started, stopped or interrupted. */
export class ExecutionError extends CodedError<ExecutionErrorCode> {
  override name = 'ExecutionError';
  constructor(code: ExecutionErrorCode, options?: ErrorOptions) {
    super(code, options?.cause === undefined ? sentences[code] : `${sentences[code]}: ${errorMessage(options.cause)}`, options);
  }
}
