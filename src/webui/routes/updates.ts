import { Hono } from 'hono';
import { readUpdatePreferences, updatePreferencesPath } from '../../core/update-preferences.ts';
import type { ProjectWorkspaces } from '../../workspaces/lifecycle/project-workspaces.ts';

/** Keeps workspaces on the newest release of what they were made from. */
export interface WorkspaceAutoUpdates {
  /** How each workspace stands. */
  list(): readonly object[];
  /** Waits for a check that is under way. */
  check(): Promise<unknown>;
  /** Checks now and from then on. */
  start(): void;
}

interface UpdateRouteOptions {
  home: string;
  projectWorkspaces: Pick<ProjectWorkspaces, 'prepareProjectWorkspaces'>;
  workspaceAutoUpdates: WorkspaceAutoUpdates;
}

/** The updates of workspaces. Nothing is prepared or updated before an interface has asked for it. */
export function createUpdateRoutes({ home, projectWorkspaces, workspaceAutoUpdates }: UpdateRouteOptions) {
  let isActive = false;
  const activate = async () => {
    await projectWorkspaces
      .prepareProjectWorkspaces((kind, error) => {
        if (error === undefined) console.log(`[workspace setup] Preparing ${kind}…`);
        else console.warn(`[workspace setup] ${kind}: ${error}. Retry from Quick Start or restart the Runtime.`);
      })
      .catch((error: unknown) => console.warn('[workspace setup] Could not prepare default Workspaces:', error));
    workspaceAutoUpdates.start();
  };
  const state = async () => ({
    preferences: await readUpdatePreferences(updatePreferencesPath(home)),
    workspaces: workspaceAutoUpdates.list(),
  });
  return new Hono()
    .post('/activate', (c) => {
      if (!isActive) void activate();
      isActive = true;
      return c.json({ accepted: true }, 202);
    })
    .get('/', async (c) => c.json(await state()))
    .post('/check', async (c) => {
      await workspaceAutoUpdates.check();
      return c.json(await state());
    });
}
