/** What the runtime's other parts use of the workspace service. Each adds the members that it needs. */
export interface WorkspaceService {
  /** True from the moment the service begins to stop. */
  isShuttingDown(): boolean;
}

/** How parts that start earlier reach the workspace service: they look at each use, and an empty holder means that there is none yet. */
export interface WorkspaceServiceRef {
  current: WorkspaceService | undefined;
}

export const createWorkspaceServiceRef = (): WorkspaceServiceRef => ({ current: undefined });
