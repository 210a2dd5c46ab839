// Newer versions of a workspace's own template.
import { readFile } from 'node:fs/promises';
import { isNerithHarnessSkillPath, NERITH_HARNESS_CONFIG_PATH } from '../harness/harness-policy.ts';
import type { ShippedFile } from '../harness/shipped-skills.ts';
import { templateContextFiles } from '../lifecycle/context-injection.ts';
import type { TemplateMeta, TemplateRegistry } from '../lifecycle/template-registry.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { isManagedTemplatePath, managedFile, type ManagedSnapshot } from './managed-files.ts';
import { createUpgradeEngine, type UpgradeOptions } from './upgrade-engine.ts';
import { TemplateUpgradeError } from './upgrade-plan.ts';
import { TEMPLATE_PATHS } from './upgrade-files.ts';

export const snapshotOf = (files: readonly ShippedFile[]): ManagedSnapshot =>
  new Map(
    files
      .filter(({ path }) => isManagedTemplatePath(path))
      .map(({ path, bytes, executable }) => [path, managedFile(bytes, executable ? 0o755 : undefined)]),
  );

/** The managed files as the template gives them now. */
export async function materializeTemplateSnapshot(template: TemplateMeta, appHome: string): Promise<ManagedSnapshot> {
  const readme = template.readmePath === undefined ? [] : [{ path: 'README.md', bytes: await readFile(template.readmePath) }];
  return snapshotOf([...readme, ...(await templateContextFiles(template, appHome))]);
}

export interface TemplateUpgradeOptions extends UpgradeOptions {
  templates: Pick<TemplateRegistry, 'get'>;
  appHome: string;
}

const unsupported = (message: string) => new TemplateUpgradeError('unsupported', message);

export function createTemplateUpgrades({ templates, appHome, ...options }: TemplateUpgradeOptions) {
  function resolveUpgradeableTemplate({ template: name }: WorkspaceMeta): TemplateMeta {
    if (name === undefined) throw unsupported('This legacy Workspace has no template lineage');
    const template = templates.get(name);
    if (template === undefined) throw unsupported(`Template ${name} is unavailable`);
    if (template.upgradeStrategy === undefined) throw unsupported(`${template.displayName ?? name} does not support in-place upgrade`);
    return template;
  }

  return createUpgradeEngine(
    {
      paths: TEMPLATE_PATHS,
      owns: (path) => !isNerithHarnessSkillPath(path) && path !== NERITH_HARNESS_CONFIG_PATH,
      templateName: ({ template }) => template,
      versionWithoutState: ({ spawnedFromVersion }) => spawnedFromVersion,
      unknownVersionText: 'unknown',
      async resolveTemplate(workspace, projection) {
        if (projection !== undefined) throw new TemplateUpgradeError('unsupported', 'Unknown Project Skill operation');
        const { name, version } = resolveUpgradeableTemplate(workspace);
        return { template: name, version };
      },
      materializeTemplate: async (workspace) => ({
        files: await materializeTemplateSnapshot(resolveUpgradeableTemplate(workspace), appHome),
      }),
      needsSessionsAtRest: true,
      upgradesWithinVersion: false,
    },
    options,
  );
}
