export interface HeadlessActivity {
  /** Null for a run that has no record of its own. */
  taskId: string | null;
  agent: string;
  startedAt: number;
}

/** The unattended runs of each workspace, also those without a process yet or without a record. */
export class WorkspaceHeadlessActivityTracker {
  readonly #activities = new Map<string, Set<HeadlessActivity>>();

  begin(run: { workspaceId: string; taskId?: string | undefined; agent: string; startedAt?: number }): Disposable {
    const { workspaceId, taskId = null, agent, startedAt = Date.now() } = run;
    const activity: HeadlessActivity = { taskId, agent, startedAt };
    const activities = this.#activities.get(workspaceId) ?? new Set();
    this.#activities.set(workspaceId, activities.add(activity));
    return {
      [Symbol.dispose]: () => {
        activities.delete(activity);
        if (activities.size === 0 && this.#activities.get(workspaceId) === activities) this.#activities.delete(workspaceId);
      },
    };
  }

  /** The one that began first comes first. */
  list(workspaceId: string): HeadlessActivity[] {
    return [...(this.#activities.get(workspaceId) ?? [])];
  }

  has(workspaceId: string): boolean {
    return this.#activities.has(workspaceId);
  }
}
