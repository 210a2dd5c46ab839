// A launcher root with workspaces, for the tests that offboard and restore them.
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { recordedLogger } from '#test/recorded-logger.ts';
import { workspacePlaces } from '#src/core/workspace-places.ts';
import { commitAll } from '../git-commit.ts';
import { createGit } from '../git.ts';
import { HeadlessTaskRegistry } from '../headless/task-registry.ts';
import { SessionRegistry } from '../session-registry.ts';
import { ResumeRegistry } from '../sessions/resume-registry.ts';
import { dossierPlaces, WorkspaceSessionRuntimeStore } from '../sessions/session-dossiers.ts';
import { createWorkspaceAbsorb } from '../upgrades/workspace-absorb.ts';
import { WorkspaceOperationGuard } from './operation-guard.ts';
import { openWorkspaceLists } from './workspace-lists.ts';
import { createWorkspaceLifecycle, type WorkspaceLifecycleOptions } from './workspace-lifecycle.ts';
import type { WorkspaceMeta } from './workspace-registry.ts';

/** As a start of the system finds it. */
export async function openLifecycle(root: string, change: Partial<WorkspaceLifecycleOptions> = {}) {
  const launcherRoot = join(root, 'launcher');
  const { logger: log, taken } = recordedLogger();
  // The lists opened next count an id's Sessions in this registry through `hasSessions`, so it has
  // to be loaded before them.
  const sessionRegistry = await SessionRegistry.load(join(launcherRoot, 'state'), log);
  const { registry, catalog } = await openWorkspaceLists({ launcherRoot, hasSessions: (id) => sessionRegistry.count(id) > 0, log });
  const headlessTasks = await HeadlessTaskRegistry.load(join(launcherRoot, 'state/headless-tasks.json'), log);
  const dossiers = new WorkspaceSessionRuntimeStore(dossierPlaces({ launcherRoot, registry, catalog }));
  // Needs the dossiers, and they in turn need both lists to find their places, which fixes the
  // order of these steps.
  const resumeRegistry = await ResumeRegistry.load({ path: join(launcherRoot, 'state/resume-identities.json'), dossiers, log });
  // HOME is the root of the test, above `launcher`, so the user configuration that git looks for
  // there is not that of whoever runs the tests.
  const git = createGit({ env: { PATH: process.env['PATH'], HOME: root } });
  const guard = new WorkspaceOperationGuard();
  /** The workspaces in which an agent works without a record of its run. */
  const unattended = new Set<string>();
  // `change` is spread last, so a test can replace one of these parts. The lifecycle and the
  // absorb are both built from the result and so share one guard, unless a test passes its own.
  const options: WorkspaceLifecycleOptions = {
    launcherRoot,
    registry,
    catalog,
    guard,
    git,
    sessionRegistry,
    headlessTasks,
    isWorkspaceHeadlessActive: (id) => unattended.has(id),
    resumeRegistry,
    executions: { stopWorkspace: async () => undefined },
    terminals: { get: () => undefined },
    scrollback: { dump: async (wsId, recordId) => `${wsId}/${recordId}.bin`, removeAllFor: async () => undefined },
    surfaces: { stopWorkspace: async () => undefined },
    cleanupWorkspaceState: async () => undefined,
    log,
    ...change,
  };
  const lifecycle = createWorkspaceLifecycle(options);
  const busy = new Set<string>();
  // Sessions and headless runs stay empty, so membership in `busy` is the one sign of activity
  // that the absorb gets from here.
  const activity = (id: string) => ({ busy: busy.has(id), sessions: [], headless: [] });
  const absorb = createWorkspaceAbsorb({ ...options, lifecycle, activity });

  /** A repository with one commit. */
  async function add(id: string, files: Record<string, string> = { 'notes.md': id }): Promise<WorkspaceMeta> {
    const dir = workspacePlaces(launcherRoot, id).active;
    for (const [path, content] of Object.entries(files)) {
      // Makes the parents of a nested path and, with the first file, the workspace's directory
      // itself. An empty `files` would leave git without a directory to start in.
      await mkdir(dirname(join(dir, path)), { recursive: true });
      await writeFile(join(dir, path), content);
    }
    await git.run(['init', '-q'], dir);
    await commitAll(git, dir, { message: 'begin' });
    // The values depend on the id alone and not on the clock: `a` gets the tag `tag-a` and the
    // creation time `2030-a`.
    const workspace = { id, tag: `tag-${id}`, dir, createdAt: `2030-${id}`, template: 'chat' };
    // Comes last, so that the catalog learns of a workspace only once its directory and commit
    // exist.
    await catalog.recordCreated(workspace);
    return workspace;
  }

  // `busy` and `unattended` are the live sets, asked anew at each call: an id that a test adds
  // after opening counts from then on.
  return {
    ...options,
    ...workspacePlacesOf(launcherRoot),
    lifecycle,
    absorb,
    busy,
    resumeRegistry,
    sessionRegistry,
    headlessTasks,
    unattended,
    log,
    taken,
    add,
  };
}

const workspacePlacesOf = (launcherRoot: string) => ({
  active: (id: string) => workspacePlaces(launcherRoot, id).active,
  departed: (id: string) => workspacePlaces(launcherRoot, id).departed,
});
