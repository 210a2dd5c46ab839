/** What keeps a workspace to itself for a while. */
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

interface Lease {
  operation: WorkspaceOperation;
  /** Only the first call counts. */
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
 * Lets one operation at a time change a workspace's directory or start something in it. Whoever changes something is refused
 * while another one does; whoever only looks waits. Knows nothing of other processes, and nothing is left after a restart.
 */
export class WorkspaceOperationGuard {
  readonly #held = new Map<string, WorkspaceOperation>();
  /** In the order in which they came. One that needs a second workspace, still held, lets the others pass. */
  readonly #waiting = new Set<{ ids: readonly string[]; take(): void }>();

  /** What the workspace is busy with. */
  current(workspaceId: string): WorkspaceOperation | null {
    return this.#held.get(workspaceId) ?? null;
  }

  acquire(workspaceId: string, operation: WorkspaceOperation): WorkspaceOperationLease | null {
    return this.#free([workspaceId]) ? { workspaceId, ...this.#hold([workspaceId], operation) } : null;
  }

  async acquireWhenAvailable(workspaceId: string, operation: WorkspaceOperation): Promise<WorkspaceOperationLease> {
    return { workspaceId, ...(await this.#holdWhenFree([workspaceId], operation)) };
  }

  /** For the start of something on the owner's word: waits for other starts. Gives null while anything else is done to the workspace. */
  async acquireForStart(workspaceId: string, operation: WorkspaceOperation): Promise<WorkspaceOperationLease | null> {
    const current = this.current(workspaceId);
    return current === null || starts.includes(current) ? this.acquireWhenAvailable(workspaceId, operation) : null;
  }

  /** All of the workspaces or none. */
  acquireMany(ids: readonly string[], operation: WorkspaceOperation): WorkspacesOperationLease | null {
    const workspaceIds = inOrder(ids);
    return this.#free(workspaceIds) ? { workspaceIds, ...this.#hold(workspaceIds, operation) } : null;
  }

  async acquireManyWhenAvailable(ids: readonly string[], operation: WorkspaceOperation): Promise<WorkspacesOperationLease> {
    const workspaceIds = inOrder(ids);
    return { workspaceIds, ...(await this.#holdWhenFree(workspaceIds, operation)) };
  }

  #free(ids: readonly string[]): boolean {
    return ids.every((id) => !this.#held.has(id));
  }

  #holdWhenFree(ids: readonly string[], operation: WorkspaceOperation): Promise<Lease> | Lease {
    if (this.#free(ids)) return this.#hold(ids, operation);
    return new Promise((resolve) => this.#waiting.add({ ids, take: () => resolve(this.#hold(ids, operation)) }));
  }

  #hold(ids: readonly string[], operation: WorkspaceOperation): Lease {
    for (const id of ids) this.#held.set(id, operation);
    let released = false;
    return {
      operation,
      release: () => {
        if (released) return;
        released = true;
        for (const id of ids) this.#held.delete(id);
        for (const waiter of this.#waiting) {
          if (!this.#free(waiter.ids)) continue;
          this.#waiting.delete(waiter);
          waiter.take();
        }
      },
    };
  }
}

const inOrder = (ids: readonly string[]): string[] => [...new Set(ids)].toSorted();
