import { errorMessage } from '@corvask/base/error-code.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { ProgramFit, ProgramMisfit } from '../launch/program-fit.ts';
import { tellsFailure } from '../headless/readiness-row.ts';
import { ProgramEndedError, startFailure, type ExecutionDriver, type ExecutionOutcome } from '../sessions/execution-driver.ts';
import { withAdvice, type SessionExecutionRequest } from '../sessions/execution.ts';

/** A program that refuses its options does so at once, on a busy machine after some seconds. */
const REFUSAL_MS = 15_000;

export const misfitKind = (misfit: ProgramMisfit | undefined): ExecutionOutcome['misfit'] =>
  misfit && (misfit.problem === 'output' ? 'unread' : 'refused');

/** Adds to the failure of a terminal or chat what the version of its program has to do with it. */
export function withVersionAdvice<Value>(
  { misfitOf }: Pick<ProgramFit, 'misfitOf'>,
  adapter: CliAdapter,
  surface: SessionExecutionRequest['surface'],
  driver: ExecutionDriver<Value>,
): ExecutionDriver<Value> {
  async function explain(outcome: ExecutionOutcome, startedAt: number): Promise<ExecutionOutcome> {
    if (!outcome.failed || outcome.hasWorked || performance.now() - startedAt > REFUSAL_MS) return outcome;
    const misfit = await misfitOf(adapter, { words: outcome.reason });
    return { ...outcome, reason: withAdvice(outcome.reason, misfit?.advice), misfit: misfitKind(misfit) };
  }
  return {
    async start(launch) {
      const startedAt = performance.now();
      let hasProcess = false;
      const launched = (pid: number | undefined) => {
        hasProcess = pid !== undefined;
        launch.launched(pid);
      };
      try {
        const started = await driver.start({ ...launch, launched });
        return { ...started, completed: started.completed.then((outcome) => explain(outcome, startedAt)) };
      } catch (error) {
        const message = errorMessage(error);
        // A chat that never opened was not understood, unless the program says what it lacks.
        const isUnread = hasProcess && surface === 'webpi' && !tellsFailure(message);
        const misfit = launch.signal.aborted ? undefined : await misfitOf(adapter, { words: message, isUnread });
        if (misfit === undefined) throw error;
        const outcome = { reason: withAdvice(startFailure(message), misfit.advice), misfit: misfitKind(misfit) };
        throw new ProgramEndedError([message, misfit.advice].filter(Boolean).join(' '), outcome, { cause: error });
      }
    },
    stop: (reason) => driver.stop(reason),
  };
}
