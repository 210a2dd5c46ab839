import { ProgramEndedError, type ExecutionDriver, type ExecutionLaunch } from '../sessions/execution-driver.ts';
import { PROMPT_SHOWN } from '../sessions/execution.ts';
import type { PersistentSession } from './persistent-session.ts';
import type { SessionPool, TerminalSpawnContext } from './session-pool.ts';

/** A program that ends within this time has not started. */
const STARTUP_MS = 800;
const LAST_WORDS_CHARS = 2000;

/** Programs draw blanks and line ends in ways of their own. */
const lettersOnly = (text: string): string => text.replaceAll(/[^\p{L}\p{N}]+/gu, '');

/** Runs one execution of a Session in a terminal. */
export function terminalDriver(
  pool: Pick<SessionPool, 'spawn'>,
  wsId: string,
  context: TerminalSpawnContext,
): ExecutionDriver<PersistentSession> {
  let session: PersistentSession | undefined;
  let report: ExecutionLaunch['report'] | undefined;
  const showsPrompt = ({ initialPrompt }: TerminalSpawnContext): boolean =>
    Boolean(initialPrompt) && lettersOnly(session?.plainOutput() ?? '').includes(lettersOnly(initialPrompt ?? '').slice(0, 30));
  return {
    async start(launch) {
      ({ report } = launch);
      session = pool.spawn(wsId, context);
      const { pid, completed } = session;
      launch.launched(pid);
      const exit = await session.waitForFirstExit(STARTUP_MS);
      if (exit !== undefined) {
        const words = session.plainOutput().slice(-LAST_WORDS_CHARS);
        throw new ProgramEndedError(`agent exited during startup (code=${exit.code})${words && `: ${words}`}`);
      }
      return {
        value: session,
        pid,
        completed: completed.then((outcome) => (showsPrompt(context) ? { ...outcome, hasWorked: true } : outcome)),
      };
    },
    async stop(reason) {
      if (showsPrompt(context)) await report?.(PROMPT_SHOWN).catch(() => undefined); // the end of the execution is written all the same
      await session?.disposeAndWait(reason);
    },
  };
}
