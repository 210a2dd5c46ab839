// How workspaces are made, kept up to date and sent away.
import { systemClock } from '@corvask/base/clock.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { Roots } from '#src/core/paths.ts';
import { forgetPiWorkspace } from '../adapters/pi-binding.ts';
import { createGit } from '../git.ts';
import { createWorkspaceResolver } from '../lifecycle/default-workspaces.ts';
import { legacyTemplate, TemplateRegistry } from '../lifecycle/template-registry.ts';
import { createProjectWorkspaces } from '../lifecycle/project-workspaces.ts';
import { createWorkspaceCreator, type WorkspaceCreatorOptions } from '../lifecycle/workspace-creator.ts';
import { createWorkspaceLifecycle, type WorkspaceLifecycleOptions } from '../lifecycle/workspace-lifecycle.ts';
import { createHarnessUpgrades } from '../upgrades/harness-upgrades.ts';
import { createHarnessViews } from '../upgrades/harness-views.ts';
import { createSourceUpgrades } from '../upgrades/source-upgrades.ts';
import { createStickerPacks } from '../upgrades/sticker-packs.ts';
import { createStickerProjections } from '../upgrades/sticker-projection.ts';
import { createTemplateUpgrades } from '../upgrades/template-upgrades.ts';
import { createWorkspaceAbsorb } from '../upgrades/workspace-absorb.ts';
import { createWorkspaceUpdates } from '../upgrades/workspace-updates.ts';
import type { WorkspaceServiceConfig } from '../config.ts';
import type { CliCommands } from '../harness/harness-policy.ts';
import type { UpgradeOptions } from '../upgrades/upgrade-engine.ts';
import type { openWorkspaceStores } from './workspace-stores.ts';

/**
 * The picked members take their types from the lifecycle and the upgrade engine, so what a caller
 * hands in is checked against what those two accept.
 */
export interface WorkspaceUpkeepOptions
  extends Pick<WorkspaceLifecycleOptions, 'terminals' | 'surfaces' | 'executions'>, Pick<UpgradeOptions, 'guard' | 'activity'> {
  roots: Roots;
  /** The runtime's own environment. */
  env: NodeJS.ProcessEnv;
  config: WorkspaceServiceConfig;
  commands: CliCommands;
  /**
   * The opened stores together with what the creator wants besides. The whole object is spread
   * into the creator and the lifecycle below, so a key added here reaches both.
   */
  stores: Awaited<ReturnType<typeof openWorkspaceStores>> & Pick<WorkspaceCreatorOptions, 'home' | 'adapters' | 'log'>;
  logOf: (scope: string) => StructuredLogger;
}

/** How long the start waits for moves of workspaces that were cut off; then they go on behind it. */
const RECOVERY_MS = 1000;

/** Settles once the operations that a stop cut off are finished: no workspace is used before. */
export async function openWorkspaceUpkeep(options: WorkspaceUpkeepOptions) {
  const { roots, env, config, commands, stores, executions, terminals, surfaces, guard, activity, logOf } = options;
  const { home, appHome, launcherRoot } = roots;
  const { registry, catalog } = stores;
  // One registry object serves the creator and the upgrades, so a template registered on it is
  // known to both.
  const templates = await TemplateRegistry.load({ directory: config.templatesDir, log: logOf('templates') });
  // Null means that no such script is configured. The registration comes before the creator and
  // the upgrades are built, so they start with a registry that already holds it.
  if (config.legacyBootstrapScript !== null) {
    stores.log.warn('config.legacy_bootstrap_script', { script: config.legacyBootstrapScript });
    templates.register(legacyTemplate(config.legacyBootstrapScript));
  }

  const git = createGit({ env });
  const stickerPacks = createStickerPacks({ home, appHome });
  const stickerProjections = createStickerProjections(stickerPacks);
  // Keys written after the spread win: `log` here replaces the one in `stores`, so the creator's
  // messages carry its own scope.
  const creator = createWorkspaceCreator({
    ...stores,
    launcherRoot,
    appHome,
    env,
    bootstrapEnv: config,
    templateRegistry: templates,
    git,
    initializeStickers: (workspace) => stickerProjections.initialize(workspace),
    log: logOf('creator'),
  });
  // Awaited before the resolvers are built, so nothing made here can ask the creator for a
  // workspace while leftovers are being cleared. If it rejects, the opening rejects too.
  await creator.removeUnfinished();
  // The three resolvers share one creator and the same registries; they differ in the kind they
  // are given.
  const defaults = { registry, sessionRegistry: stores.sessionRegistry, creator };
  const chatWorkspace = createWorkspaceResolver('chat', defaults);
  const verdaneWorkspace = createWorkspaceResolver('verdane', defaults);
  const autoPredictionWorkspace = createWorkspaceResolver('auto-prediction', defaults);
  const projectWorkspaces = createProjectWorkspaces({
    home,
    catalog,
    resolvers: { chat: chatWorkspace, verdane: verdaneWorkspace, 'auto-prediction': autoPredictionWorkspace },
  });
  const lifecycle = createWorkspaceLifecycle({
    ...stores,
    launcherRoot,
    guard,
    git,
    // Asked anew at each call, so the answer follows the current activity: an empty `headless`
    // list gives false, two runs give true.
    isWorkspaceHeadlessActive: (id) => activity(id).headless.length > 0,
    executions,
    terminals,
    scrollback: stores.scrollbackStore,
    surfaces,
    // The workspace's active directory and the directory passed by the lifecycle are separate
    // arguments; do not take one for the other.
    cleanupWorkspaceState: ({ activeDir }, directory) => forgetPiWorkspace({ activeDir, directory, env }),
    log: logOf('workspace-lifecycle'),
  });
  // The same guard, activity and registry go to all upgrade parts, so they judge a workspace by
  // the same facts. Each adds its own log scope.
  const upgrading = { registry, git, guard, activity, templates, appHome, commands };
  const templateUpgrades = createTemplateUpgrades({ ...upgrading, log: logOf('template-upgrade') });
  // Kept under a name because the harness views below need the same options, log scope included.
  const harnessOptions = { ...upgrading, log: logOf('nerith-harness-upgrade') };
  const harnessUpgrades = createHarnessUpgrades(harnessOptions);
  const sourceUpgrades = createSourceUpgrades({ ...upgrading, log: logOf('harness-source-upgrade') });
  const workspaceAutoUpdates = createWorkspaceUpdates({ home, registry, sourceUpgrades });
  const workspaceAbsorbs = createWorkspaceAbsorb({ ...upgrading, catalog, lifecycle, log: logOf('workspace-absorb') });
  // Moving a large workspace may take long. Nothing else can use that workspace meanwhile, while all others can be worked in.
  const moved = lifecycle.recover();
  // One part after another, in this order; a rejection ends the loop and the opening with it. The
  // moves started above are not awaited here and run alongside.
  for (const part of [templateUpgrades, harnessUpgrades, sourceUpgrades]) await part.recover();
  // The absorbs get the promise of the moves, not its result, so they can go on with it after the
  // time is up. Moves that end in 300 ms are waited for in full, while with moves of 5 seconds the
  // start goes on after 1 second.
  await endsWithin(workspaceAbsorbs.recover(moved), RECOVERY_MS, systemClock);

  // The `resolveOrCreate` functions are taken out of their resolvers and so are called without
  // them as `this`. In `nerithHarnessUpgrades` the views are spread last: a view named like a
  // member of the upgrades would replace it.
  return {
    git,
    templates,
    creator,
    projectWorkspaces,
    resolveOrCreateChatWorkspace: chatWorkspace.resolveOrCreate,
    resolveOrCreateVerdaneWorkspace: verdaneWorkspace.resolveOrCreate,
    resolveOrCreateAutoPredictionWorkspace: autoPredictionWorkspace.resolveOrCreate,
    lifecycle,
    templateUpgrades,
    nerithHarnessUpgrades: { ...harnessUpgrades, ...createHarnessViews(harnessUpgrades, harnessOptions) },
    sourceUpgrades,
    workspaceAutoUpdates,
    workspaceAbsorbs,
    stickerPacks,
    stickerProjections,
  };
}
