export interface HeadlessActivity {
  /** Null for a run that has no record of its own. */
  taskId: string | null;
  agent: string;
  startedAt: number;
}

/** The unattended runs of each workspace, also those without a process yet or without a record. */
export class WorkspaceHeadlessActivityTracker {
  readonly #workspaces = new Map<string, Set<HeadlessActivity>>();

  begin(run: { workspaceId: string; taskId?: string | undefined; agent: string; startedAt?: number }): Disposable {
    const { workspaceId, taskId = null, agent, startedAt = Date.now() } = run;
    const activity: HeadlessActivity = { taskId, agent, startedAt };
    const activities = this.#workspaces.get(workspaceId) ?? new Set();
    this.#workspaces.set(workspaceId, activities.add(activity));
    return {
      [Symbol.dispose]: () => {
        activities.delete(activity);
        if (activities.size === 0 && this.#workspaces.get(workspaceId) === activities) this.#workspaces.delete(workspaceId);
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
