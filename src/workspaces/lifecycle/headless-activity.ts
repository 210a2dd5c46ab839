import type { ChildProcess } from 'node:child_process';

export interface HeadlessActivity {
  /** Null for a run that has no record of its own. */
  taskId: string | null;
  agent: string;
  startedAt: number;
}

export interface HeadlessActivityHandle {
  /** From then on the activity ends with its process, at the latest. */
  attach(child: Pick<ChildProcess, 'exitCode' | 'signalCode'>): void;
  release(): void;
}

interface Entry extends HeadlessActivity {
  child?: Pick<ChildProcess, 'exitCode' | 'signalCode'>;
}

/** What runs without a terminal, also before it has a process and when no record tells of it. */
export class WorkspaceHeadlessActivityTracker {
  readonly #workspaces = new Map<string, Set<Entry>>();

  begin(given: { workspaceId: string; taskId?: string | undefined; agent: string; startedAt?: number }): HeadlessActivityHandle {
    const { workspaceId, taskId = null, agent, startedAt = Date.now() } = given;
    const entry: Entry = { taskId, agent, startedAt };
    const entries = this.#workspaces.get(workspaceId) ?? new Set();
    this.#workspaces.set(workspaceId, entries.add(entry));
    return { attach: (child) => void (entry.child = child), release: () => this.#remove(workspaceId, entry) };
  }

  /** The one that began first comes first. */
  list(workspaceId: string): HeadlessActivity[] {
    for (const entry of this.#workspaces.get(workspaceId) ?? []) {
      if (entry.child !== undefined && (entry.child.exitCode !== null || entry.child.signalCode !== null)) this.#remove(workspaceId, entry);
    }
    return [...(this.#workspaces.get(workspaceId) ?? [])].map(({ taskId, agent, startedAt }) => ({ taskId, agent, startedAt }));
  }

  has(workspaceId: string): boolean {
    return this.list(workspaceId).length > 0;
  }

  #remove(workspaceId: string, entry: Entry): void {
    const entries = this.#workspaces.get(workspaceId);
    entries?.delete(entry);
    if (entries?.size === 0) this.#workspaces.delete(workspaceId);
  }
}
