import { systemClock, type Clock } from '@corvask/base/clock.ts';

/** An operation that has a workspace to itself for a while. */
export type WorkspaceOperation =
  | 'template-upgrade-preview'
  | 'template-upgrade'
  | 'nerith-harness-config'
  | 'workspace-absorb-preview'
  | 'workspace-absorb'
  | 'offboarding'
  | 'restoring'
  | 'purging'
  | 'harness-source-upgrade-preview'
  | 'harness-source-upgrade'
  | 'sticker-projection'
  | 'headless-probe'
  | 'headless-run'
  | 'web-session-start'
  | 'surface-start'
  | 'interactive-session-start';

/** After these a workspace may be gone. */
const departures: readonly (WorkspaceOperation | null)[] = ['offboarding', 'restoring', 'purging', 'workspace-absorb'];

/** For so long the owner's start waits for a workspace. */
const START_WAIT_MS = 60_000;

interface Lease extends Disposable {
  operation: WorkspaceOperation;
  /** Before the end of its scope. Only the first call counts. */
  release: () => void;
}

export interface WorkspaceOperationLease extends Lease {
  workspaceId: string;
}

export interface WorkspacesOperationLease extends Lease {
  /** Each once, in order. */
  workspaceIds: string[];
}

/**
 * Lets one operation at a time change a workspace's directory or start something in it. A change is refused
 * during another operation; a preview waits for its end. Knows nothing of other processes, and nothing is left after a restart.
 */
export class WorkspaceOperationGuard {
  readonly #operations = new Map<string, WorkspaceOperation>();
  /** In the order in which they came. One that needs a second workspace, still held, lets the others pass. */
  readonly #waiters = new Set<{ ids: readonly string[]; grant(): void }>();
  readonly #clock: Clock;

  constructor(clock: Clock = systemClock) {
    this.#clock = clock;
  }

  /** The operation that holds the workspace. */
  current(workspaceId: string): WorkspaceOperation | null {
    return this.#operations.get(workspaceId) ?? null;
  }

  acquire(workspaceId: string, operation: WorkspaceOperation): WorkspaceOperationLease | null {
    return this.#areFree([workspaceId]) ? { workspaceId, ...this.#lease([workspaceId], operation) } : null;
  }

  async acquireWhenAvailable(workspaceId: string, operation: WorkspaceOperation): Promise<WorkspaceOperationLease> {
    return { workspaceId, ...(await this.#leaseWhenFree([workspaceId], operation)) };
  }

  /**
   * For the start of something on the owner's word: waits for other starts, and while the workspace is being changed. Gives null when that
   * takes too long, or the workspace is about to go.
   */
  async acquireForStart(workspaceId: string, operation: WorkspaceOperation): Promise<WorkspaceOperationLease | null> {
    if (departures.includes(this.current(workspaceId))) return null;
    const { promise, resolve } = Promise.withResolvers<Lease | null>();
    const waiter = { ids: [workspaceId], grant: () => resolve(this.#lease([workspaceId], operation)) };
    if (this.#areFree(waiter.ids)) waiter.grant();
    else this.#waiters.add(waiter);
    const cancelLimit = this.#clock.after(START_WAIT_MS, () => this.#waiters.delete(waiter) && resolve(null));
    const lease = await promise;
    cancelLimit();
    return lease && { workspaceId, ...lease };
  }

  /** All of the workspaces or none. */
  acquireMany(ids: readonly string[], operation: WorkspaceOperation): WorkspacesOperationLease | null {
    const workspaceIds = inOrder(ids);
    return this.#areFree(workspaceIds) ? { workspaceIds, ...this.#lease(workspaceIds, operation) } : null;
  }

  async acquireManyWhenAvailable(ids: readonly string[], operation: WorkspaceOperation): Promise<WorkspacesOperationLease> {
    const workspaceIds = inOrder(ids);
    return { workspaceIds, ...(await this.#leaseWhenFree(workspaceIds, operation)) };
  }

  /** To be called by who holds the workspace, as soon as it leaves: an absorb also holds the one that stays. */
  noteOffboarding(workspaceId: string): void {
    this.#operations.set(workspaceId, 'offboarding');
  }

  #areFree(ids: readonly string[]): boolean {
    return ids.every((id) => !this.#operations.has(id));
  }

  #leaseWhenFree(ids: readonly string[], operation: WorkspaceOperation): Promise<Lease> | Lease {
    if (this.#areFree(ids)) return this.#lease(ids, operation);
    return new Promise((resolve) => this.#waiters.add({ ids, grant: () => resolve(this.#lease(ids, operation)) }));
  }

  #lease(ids: readonly string[], operation: WorkspaceOperation): Lease {
    for (const id of ids) this.#operations.set(id, operation);
    let released = false;
    const release = () => {
      if (released) return;
      released = true;
      for (const id of ids) this.#operations.delete(id);
      for (const waiter of this.#waiters) {
        if (!this.#areFree(waiter.ids)) continue;
        this.#waiters.delete(waiter);
        waiter.grant();
      }
    };
    return { operation, release, [Symbol.dispose]: release };
  }
}

const inOrder = (ids: readonly string[]): string[] => [...new Set(ids)].toSorted();
