export interface HeadlessActivity {
  /** Null for a run that has no record of its own. */
  taskId: string | null;
  agent: string;
  startedAt: number;
}

/** What runs without a terminal, also before it has a process and when no record tells of it. */
export class WorkspaceHeadlessActivityTracker {
  readonly #workspaces = new Map<string, Set<HeadlessActivity>>();

  begin(given: { workspaceId: string; taskId?: string | undefined; agent: string; startedAt?: number }): { release(): void } {
    const { workspaceId, taskId = null, agent, startedAt = Date.now() } = given;
    const activity: HeadlessActivity = { taskId, agent, startedAt };
    const all = this.#workspaces.get(workspaceId) ?? new Set();
    this.#workspaces.set(workspaceId, all.add(activity));
    return {
      release: () => {
        all.delete(activity);
        if (all.size === 0 && this.#workspaces.get(workspaceId) === all) this.#workspaces.delete(workspaceId);
      },
    };
  }

  /** The one that began first comes first. */
  list(workspaceId: string): HeadlessActivity[] {
    return [...(this.#workspaces.get(workspaceId) ?? [])];
  }

  has(workspaceId: string): boolean {
    return this.#workspaces.has(workspaceId);
  }
}
