import { DEFAULT_NERITH_HARNESS_CONFIG } from '../harness/harness-policy.ts';
import { harnessSkillFiles, nerithHarnessSourceVersion } from '../harness/shipped-skills.ts';
import type { TemplateMeta } from '../lifecycle/template-registry.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { snapshotOf, materializeTemplateSnapshot } from './template-upgrades.ts';
import { HARNESS_NAME, HARNESS_PATHS, TEMPLATE_PATHS, persistAppliedState } from './upgrade-files.ts';

/**
 * Records what a new workspace was given, as the template and the shipped skills have it. What else the template's script has
 * made is the workspace's own, and no upgrade removes it.
 */
export async function initializeWorkspaceTemplateState({ dir }: WorkspaceMeta, template: TemplateMeta, appHome: string): Promise<void> {
  await persistAppliedState(dir, HARNESS_PATHS, {
    template: HARNESS_NAME,
    appliedVersion: await nerithHarnessSourceVersion(appHome),
    source: 'creation',
    baseline: snapshotOf(await harnessSkillFiles(appHome, template.injectTools, DEFAULT_NERITH_HARNESS_CONFIG)),
  });
  if (template.upgradeStrategy !== 'managed-context') return;
  await persistAppliedState(dir, TEMPLATE_PATHS, {
    template: template.name,
    appliedVersion: template.version,
    source: 'creation',
    baseline: await materializeTemplateSnapshot(template, appHome),
  });
}
