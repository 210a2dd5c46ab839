// Keeps the workspaces of the built-in harness templates on the newest release that their template vouches for.
import { errorMessage } from '@corvask/base/error-code.ts';
import { createPump } from '#src/core/pump.ts';
import { readUpdatePreferences, updatePreferencesPath } from '#src/core/update-preferences.ts';
import { readHarnessSource } from '../harness/harness-source.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../lifecycle/workspace-registry.ts';
import type { HarnessSourceUpgradeManager } from './source-upgrades.ts';

const CHECK_INTERVAL_MS = 60 * 60_000;
const switches = { 'verdane-v2': 'autoUpdateVerdane', 'auto-prediction': 'autoUpdateAutoPrediction' } as const;

export interface WorkspaceAutoUpdateState {
  workspaceId: string;
  template: string;
  phase: 'disabled' | 'checking' | 'current' | 'blocked' | 'updated' | 'failed';
  checkedAt: string | null;
  fromVersion?: string;
  toVersion?: string;
  verified?: boolean;
  /** Why it is blocked, or has failed. */
  reason?: string;
}

export interface WorkspaceUpdateOptions {
  home: string;
  registry: Pick<WorkspaceRegistry, 'list'>;
  sourceUpgrades: Pick<HarnessSourceUpgradeManager, 'latest' | 'plan' | 'apply'>;
}

export function createWorkspaceUpdates({ home, registry, sourceUpgrades }: WorkspaceUpdateOptions) {
  const states = new Map<string, WorkspaceAutoUpdateState>();
  let scanning: Promise<void> | undefined;
  let stopped = false;

  async function updateWorkspace({ id, dir, template = '' }: WorkspaceMeta): Promise<Partial<WorkspaceAutoUpdateState>> {
    const receipt = await readHarnessSource(dir);
    if (receipt === null) throw new Error('Workspace has no Harness source receipt');
    const fromVersion = receipt.version;
    const verified = await sourceUpgrades.latest(template, fromVersion, false);
    const release = verified ?? (await sourceUpgrades.latest(template, fromVersion, true));
    if (release === undefined) return { phase: 'current', fromVersion };
    const versions = { fromVersion, toVersion: release.version, verified: release.verified };
    // An unverified release brings instructions and programs for agents that may trade, so the owner has to approve it.
    if (!release.verified) return { phase: 'blocked', ...versions, reason: 'unverified_release' };
    const { blocked, blockers, planDigest, wasTakenBack } = await sourceUpgrades.plan(id, false, release.version);
    if (wasTakenBack) return { phase: 'blocked', ...versions, reason: 'taken_back' };
    if (blocked) return { phase: 'blocked', ...versions, reason: blockers.join(', ') };
    if (stopped) return {};
    await sourceUpgrades.apply(id, false, { planDigest, targetVersion: release.version });
    return { phase: 'updated', ...versions };
  }

  async function scan(): Promise<void> {
    const preferences = await readUpdatePreferences(updatePreferencesPath(home));
    for (const workspace of registry.list()) {
      const { id: workspaceId, template = '' } = workspace;
      if (!(template === 'verdane-v2' || template === 'auto-prediction')) continue;
      if (stopped) return;
      const checkedAt = states.get(workspaceId)?.checkedAt ?? null;
      const state = { workspaceId, template };
      states.set(workspaceId, { ...state, phase: 'checking', checkedAt });
      const outcome = preferences[switches[template]]
        ? await updateWorkspace(workspace).catch((error: unknown) => ({ phase: 'failed' as const, reason: errorMessage(error) }))
        : { phase: 'disabled' as const };
      states.set(workspaceId, { ...state, phase: 'checking', checkedAt: new Date().toISOString(), ...outcome });
    }
  }

  const check = (): Promise<void> => (scanning ??= scan().finally(() => (scanning = undefined)));
  const checks = createPump({ name: 'workspace-updates', every: CHECK_INTERVAL_MS, onTick: check });

  return {
    /** The state of each workspace that was checked since the start. */
    list: (): WorkspaceAutoUpdateState[] => [...states.values()],
    /** Waits for a check that is under way. */
    check,
    /** Checks now and from then on. */
    start(): void {
      checks.start();
      void checks.runNow();
    },
    /** Nothing more is applied. */
    async stop(): Promise<void> {
      stopped = true;
      await checks.stop();
      await scanning?.catch(() => undefined);
    },
  };
}
