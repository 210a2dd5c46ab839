import type { ExecutionDriver } from '../sessions/execution-driver.ts';
import type { PersistentSession } from './persistent-session.ts';
import type { SessionPool, TerminalSpawnContext } from './session-pool.ts';

/** A program that ends within this time has not started. */
const STARTUP_MS = 800;

/** Runs one execution of a Session in a terminal. */
export function terminalDriver(
  pool: Pick<SessionPool, 'spawn'>,
  wsId: string,
  context: TerminalSpawnContext,
): ExecutionDriver<PersistentSession> {
  let session: PersistentSession | undefined;
  return {
    async start(launch) {
      session = pool.spawn(wsId, context);
      const { pid, completed } = session;
      launch.launched(pid);
      const exit = await session.waitForFirstExit(STARTUP_MS);
      if (exit !== undefined) throw new Error(`agent exited during startup (code=${exit.code})`);
      return { value: session, pid, completed };
    },
    async stop(reason) {
      await session?.disposeAndWait(reason);
    },
  };
}
