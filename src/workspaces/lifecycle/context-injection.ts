import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { jsonText } from '@corvask/base/json-file.ts';
import { DEFAULT_NERITH_HARNESS_CONFIG, NERITH_HARNESS_CONFIG_PATH, NERITH_HARNESS_SKILLS } from '../harness/harness-policy.ts';
import { copySkills, injectNerithHarnessSkills } from '../harness/shipped-skills.ts';
import { writeWorkspaceFile } from '../workspace-files.ts';
import type { TemplateMeta } from './template-registry.ts';

interface Injection {
  template: TemplateMeta;
  workspace: string;
  /** Holds what ships with the system. */
  appHome: string;
}

/** What the template itself gives: its instructions, for every agent under the name that it looks for, and its own choice of skills. */
export async function injectTemplateContext({ template, workspace, appHome }: Injection): Promise<void> {
  if (template.injectInstructions) {
    const instructions = await readFile(join(template.filesDir, 'instruction.md'), 'utf8');
    for (const name of ['CLAUDE.md', 'AGENTS.md']) await writeWorkspaceFile(workspace, name, instructions);
  }
  const harness: readonly string[] = NERITH_HARNESS_SKILLS;
  await copySkills(
    appHome,
    workspace,
    [...new Set(template.bundledSkills)].filter((name) => !harness.includes(name)),
  );
}

/** All that agents find in a new workspace besides the work of the template's script. */
export async function injectWorkspaceContext(
  given: Injection & { initializeStickers: (workspace: string) => Promise<void> },
): Promise<void> {
  const { template, workspace, appHome, initializeStickers } = given;
  await injectTemplateContext(given);
  await injectNerithHarnessSkills(appHome, workspace, template.injectTools);
  if (template.name === 'chat') await initializeStickers(workspace);
  await writeWorkspaceFile(workspace, NERITH_HARNESS_CONFIG_PATH, jsonText(DEFAULT_NERITH_HARNESS_CONFIG));
}
