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

/** These hold a workspace only until what they start runs. */
const starts: readonly WorkspaceOperation[] = [
  'interactive-session-start',
  'web-session-start',
  'surface-start',
  'headless-run',
  'headless-probe',
];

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

  /** For the start of something on the owner's word: waits for other starts. Gives null during any other operation. */
  async acquireForStart(workspaceId: string, operation: WorkspaceOperation): Promise<WorkspaceOperationLease | null> {
    const current = this.current(workspaceId);
    return current === null || starts.includes(current) ? this.acquireWhenAvailable(workspaceId, operation) : null;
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
