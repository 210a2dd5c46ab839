import type { StructuredLogger } from '../core/logger.ts';
import { closeReasons } from '../workspaces/terminal/attach-protocol.ts';
import type { ControllerClaim, TerminalClientSocket } from '../workspaces/terminal/client-socket.ts';
import type { SessionPool } from '../workspaces/terminal/session-pool.ts';

/** The live terminals, by the id of their Session's record. */
export interface AttachableTerminals extends Pick<SessionPool, 'attachById'> {
  get(sessionId: string): { wsId: string } | undefined;
}

export interface AttachRequest {
  sessionId: string;
  cols: number;
  rows: number;
  since: number | undefined;
  claim: ControllerClaim | undefined;
}

/** A number of columns or rows. */
export const terminalSize = (value: number, fallback: number): number =>
  Number.isNaN(value) ? fallback : Math.min(1000, Math.max(1, Math.floor(value)));

/** From which byte a terminal repeats its output; undefined asks for the screen instead. */
export const replayStart = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;

/** Gives a client to its terminal, which owns it from then on. */
export function attachTerminal(
  pool: AttachableTerminals,
  client: TerminalClientSocket,
  request: AttachRequest,
  log: StructuredLogger,
): void {
  const { sessionId, cols, rows, since, claim } = request;
  try {
    const attached = pool.attachById(sessionId, client, cols, rows, since, claim);
    if (!attached.ok && attached.reason === 'missing') client.close(...closeReasons.sessionNotFound);
  } catch (err) {
    log.error('pool.attach_failed', { sessionId, err });
    client.close(...closeReasons.attachFailed);
  }
}
