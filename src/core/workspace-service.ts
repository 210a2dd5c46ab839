import type { EventEmitter } from 'node:events';
import type { WorkspaceServiceConfig } from '../workspaces/config.ts';
import type { TerminalViewAttributes } from '../workspaces/terminal/view-attributes.ts';

/** What the runtime's other parts use of the workspace service. Each adds the members that it needs. */
export interface WorkspaceService {
  /** True from the moment the service begins to stop. */
  isShuttingDown(): boolean;
  config: Pick<WorkspaceServiceConfig, 'allowAnyOrigin' | 'allowedOrigins'>;
  pool: TerminalPool;
  harnessSurfaces: HarnessSurfaces;
}

/** The live terminals, by the id of their Session record. */
export interface TerminalPool {
  get(sessionId: string): { wsId: string } | undefined;
  /** Gives the client to the terminal, which from then on owns it. One that is "missing" leaves it to the caller. */
  attachById(
    sessionId: string,
    client: TerminalClientSocket,
    cols: number,
    rows: number,
    since?: number,
    claim?: ControllerClaim,
  ): { ok: true } | { ok: false; reason: 'missing' | 'locked' };
  /** Tells all terminals how the owner's page draws them; gives whether that changed anything. */
  setTerminalViewAttributes(attributes: TerminalViewAttributes): boolean;
}

/** Who wants to have a terminal for itself. */
export interface ControllerClaim {
  controllerId: string;
  controllerKind: string;
  takeover: boolean;
}

/** One client's connection to a terminal, whatever carries it. Emits "message" (its data, whether that is binary), "close" and "error". */
export interface TerminalClientSocket extends EventEmitter {
  readonly OPEN: number;
  readonly readyState: number;
  /** Bytes that wait to be sent. */
  readonly bufferedAmount: number;
  send(data: Uint8Array | string, options: { binary: boolean }, done?: (error?: Error) => void): void;
  close(code?: number, reason?: string): void;
}

/** The web applications that workspaces run. */
export interface HarnessSurfaces {
  /** Where to find the ready surface that a Host header names. */
  resolveHost(host: string | undefined): SurfaceTarget | null;
  snapshot(workspaceId: string, capability: string): HarnessSurfaceSnapshot;
  start(workspaceId: string, capability: string): Promise<HarnessSurfaceSnapshot>;
  restart(workspaceId: string, capability: string): Promise<HarnessSurfaceSnapshot>;
  stop(workspaceId: string, capability: string): Promise<HarnessSurfaceSnapshot>;
}

export interface SurfaceTarget {
  host: string;
  port: number;
}

export interface HarnessSurfaceSnapshot {
  /** Only while the surface is ready. */
  routeHost?: string;
}
