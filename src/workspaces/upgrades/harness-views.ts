// The state of the skills that every workspace gets, for the owner and for agents.
import { jsonText } from '@corvask/base/json-file.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import {
  isSkillPath,
  LEGACY_NERITH_HARNESS_SKILLS,
  NERITH_HARNESS_CONFIG_PATH,
  NERITH_HARNESS_SKILLS,
  parseNerithHarnessConfig,
  readNerithHarnessConfig,
  type CliCommands,
  type NerithHarnessConfig,
  type NerithHarnessSkill,
} from '../harness/harness-policy.ts';
import {
  hasHarnessSkill,
  nerithHarnessSkillCatalog,
  nerithHarnessSourceVersion,
  skillFiles,
  type SkillSource,
} from '../harness/shipped-skills.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { writeWorkspaceFile } from '../workspace-files.ts';
import { previewOf } from './compare-files.ts';
import type { HarnessUpgradeOptions, HarnessUpgrades } from './harness-upgrades.ts';
import { fingerprintsOf, listManagedFiles, MISSING_FILE, readLocalFile, sameFile, type ManagedSnapshot } from './managed-files.ts';
import { digestPlan } from './reviewed-plan.ts';
import { snapshotOf } from './template-upgrades.ts';
import { TemplateUpgradeError, type TemplateUpgradePlan } from './upgrade-plan.ts';

/** One skill as it is in a workspace, beside the one that ships now. */
export interface HarnessSkillProjection {
  name: NerithHarnessSkill;
  injectedVersion: string | null;
  injectedAt: string | null;
  enabled: boolean;
  installed: boolean;
  /** Whether the skill is in the directory that all agents but one read. */
  canonicalPresent: boolean;
  /** Whether the copy for the other agent differs. */
  mirrorDiverged: boolean;
  /** Whether the workspace has changed the skill since it got it. */
  customized: boolean;
  /** Whether the shipped skill has changed since the workspace got it. */
  sourceChanged: boolean;
  files: {
    path: string;
    /** The previews are given for a single skill only. */
    currentPreview?: string | null;
    sourcePreview?: string | null;
    truncated?: boolean;
    differs: boolean;
    unverified: boolean;
  }[];
}

export interface HarnessStatus {
  appliedVersion: string | null;
  availableVersion: string;
  runtimeAuthority: 'nerith-project';
  skillDefaults: Record<string, boolean>;
  managedSkillNames: readonly string[];
  config: NerithHarnessConfig;
  commands: Record<string, string[]>;
}

export interface HarnessCatalogView {
  version: string;
  skills: SkillSource[];
  workspaces: {
    id: string;
    name: string;
    template: string | undefined;
    plan?: TemplateUpgradePlan;
    projections?: HarnessSkillProjection[];
    error?: string;
  }[];
  commands: CliCommands;
}

const VERSION_KEPT_MS = 30_000;

export function createHarnessViews(upgrades: HarnessUpgrades, options: HarnessUpgradeOptions & { clock?: Clock }) {
  const { registry, guard, activity, templates, appHome, commands, clock = systemClock } = options;
  let latest: { version: Promise<string>; until: number } | undefined;

  function availableVersion(): Promise<string> {
    if (latest === undefined || clock.elapsed() >= latest.until) {
      const version = nerithHarnessSourceVersion(appHome);
      latest = { version, until: clock.elapsed() + VERSION_KEPT_MS };
      version.catch(() => (latest = undefined));
    }
    return latest.version;
  }

  const injectsTools = ({ template }: WorkspaceMeta): boolean => templates.get(template ?? '')?.injectTools ?? false;

  async function skillProjections(
    workspace: WorkspaceMeta,
    skills: readonly NerithHarnessSkill[],
    withPreviews: boolean,
  ): Promise<HarnessSkillProjection[]> {
    const { dir } = workspace;
    const state = await upgrades.readState(workspace);
    const { files: baseline } = await upgrades.readBaseline(workspace);
    const skillPaths = (await listManagedFiles(dir)).filter((path) => skills.some((name) => isSkillPath(name, path)));
    const local = new Map(await Promise.all(skillPaths.map(async (path) => [path, await readLocalFile(dir, path)] as const)));
    const config = await readNerithHarnessConfig(dir, commands);
    return Promise.all(
      skills.map(async (name) => {
        const shipped = snapshotOf(await skillFiles(appHome, [name]));
        const paths = new Set([...[...local.keys()].filter((path) => isSkillPath(name, path)), ...shipped.keys()]);
        const inspected = await Promise.all(
          [...paths]
            .toSorted()
            .map(async (path) => ({ path, current: await readLocalFile(dir, path), source: shipped.get(path) ?? MISSING_FILE })),
        );
        const canonical = filesBelow(local, `.agents/skills/${name}/`);
        const recorded = state?.skillVersions?.[name];
        return {
          name,
          injectedVersion: recorded?.version ?? null,
          injectedAt: recorded?.appliedAt ?? null,
          enabled: hasHarnessSkill(name, injectsTools(workspace), config),
          installed: inspected.some(({ current }) => current.kind !== 'missing'),
          canonicalPresent: canonical.size > 0,
          mirrorDiverged: fingerprints(canonical) !== fingerprints(filesBelow(local, `.claude/skills/${name}/`)),
          customized: inspected.some(({ path, current }) => !sameFile(current, baseline.get(path) ?? MISSING_FILE)),
          sourceChanged:
            fingerprints(filesBelow(baseline, `.agents/skills/${name}/`)) !== fingerprints(filesBelow(shipped, `.agents/skills/${name}/`)),
          files: inspected.map(({ path, current, source }) => {
            const [currentPreview, sourcePreview] = [previewOf(current), previewOf(source)];
            const previews = {
              currentPreview: currentPreview.text,
              sourcePreview: sourcePreview.text,
              truncated: currentPreview.truncated || sourcePreview.truncated,
            };
            return { path, ...(withPreviews && previews), differs: !sameFile(current, source), unverified: current.kind === 'other' };
          }),
        };
      }),
    );
  }

  return {
    async skillProjection(workspaceId: string, skill: string): Promise<HarnessSkillProjection> {
      const workspace = upgrades.requireWorkspace(workspaceId);
      const names = NERITH_HARNESS_SKILLS.filter((name) => name === skill);
      const [projection] = await skillProjections(workspace, names, true);
      if (projection === undefined) throw new TemplateUpgradeError('not_found', 'Project Skill not found');
      return projection;
    },

    async harnessStatus(workspaceId: string): Promise<HarnessStatus> {
      const workspace = upgrades.requireWorkspace(workspaceId);
      const config = await readNerithHarnessConfig(workspace.dir, commands);
      const byDefault = (skill: NerithHarnessSkill) => hasHarnessSkill(skill, injectsTools(workspace), { ...config, skills: undefined });
      return {
        appliedVersion: (await upgrades.currentVersion(workspace)) ?? null,
        availableVersion: await nerithHarnessSourceVersion(appHome),
        runtimeAuthority: 'nerith-project',
        skillDefaults: Object.fromEntries(NERITH_HARNESS_SKILLS.map((skill) => [skill, byDefault(skill)])),
        managedSkillNames: LEGACY_NERITH_HARNESS_SKILLS,
        config,
        commands: Object.fromEntries(Object.entries(commands).map(([program, groups]) => [program, Object.keys(groups)])),
      };
    },

    /** Sets which skills and commands the agents of a workspace have. Needs it at rest. */
    async configureHarness(workspaceId: string, value: unknown): Promise<void> {
      const config = parseNerithHarnessConfig(value, commands);
      using lease = guard.acquire(workspaceId, 'nerith-harness-config');
      if (lease === null) throw new TemplateUpgradeError('busy', 'Workspace has another checkout operation');
      const { dir } = upgrades.requireWorkspace(workspaceId);
      if (activity(workspaceId).busy) {
        throw new TemplateUpgradeError('busy', 'Pause Workspace Sessions before changing CLI configuration');
      }
      await writeWorkspaceFile(dir, NERITH_HARNESS_CONFIG_PATH, jsonText(config));
    },

    /** A notice for agents that work with older skills; undefined when theirs are current. */
    async upgradeNotice(workspaceId: string): Promise<string | undefined> {
      const workspace = registry.get(workspaceId);
      if (workspace === undefined) return undefined;
      const [available, installed] = [await availableVersion(), await upgrades.currentVersion(workspace)];
      if (available === installed) return undefined;
      return `Nerith Harness Skills ${installed ?? 'unversioned'} -> ${available}. Run nerith harness upgrade --apply to update the injected files. Non-overlapping edits merge automatically; if conflicts remain, inspect nerith harness upgrade --mode detailed and resolve them before retrying. Workspace Skill preferences are preserved.`;
    },

    /** All workspaces side by side; one that cannot be looked into is listed with the reason. */
    async projectHarnessCatalog(): Promise<HarnessCatalogView> {
      const version = await nerithHarnessSourceVersion(appHome);
      const skills = await nerithHarnessSkillCatalog(appHome);
      const workspaces: HarnessCatalogView['workspaces'] = [];
      for (const workspace of registry.list()) {
        const { id, tag: name, template } = workspace;
        try {
          const plan = { ...(await upgrades.plan(id)), files: [] };
          workspaces.push({ id, name, template, plan, projections: await skillProjections(workspace, NERITH_HARNESS_SKILLS, false) });
        } catch (error) {
          workspaces.push({ id, name, template, error: errorMessage(error) });
        }
      }
      return { version, skills, workspaces, commands };
    },
  };
}

/** The files below a directory, by their path in it. */
const filesBelow = (snapshot: ManagedSnapshot, directory: string): ManagedSnapshot =>
  new Map([...snapshot].filter(([path]) => path.startsWith(directory)).map(([path, file]) => [path.slice(directory.length), file]));

const fingerprints = (files: ManagedSnapshot): string => digestPlan(fingerprintsOf(files));
