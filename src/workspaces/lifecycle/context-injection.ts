// What a new workspace gets besides the work of its template's script.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { jsonText } from '@corvask/base/json-file.ts';
import { DEFAULT_NERITH_HARNESS_CONFIG, NERITH_HARNESS_CONFIG_PATH, NERITH_HARNESS_SKILLS } from '../harness/harness-policy.ts';
import { harnessSkillFiles, skillFiles, type ShippedFile } from '../harness/shipped-skills.ts';
import { writeWorkspaceFile } from '../workspace-files.ts';
import type { TemplateMeta } from './template-registry.ts';

/** What the template itself gives: its instructions, for every agent under the name that it looks for, and its own choice of skills. */
export async function templateContextFiles(template: TemplateMeta, appHome: string): Promise<ShippedFile[]> {
  const harness: readonly string[] = NERITH_HARNESS_SKILLS;
  const skills = [...new Set(template.bundledSkills)].filter((name) => !harness.includes(name));
  const files = await skillFiles(appHome, skills);
  if (!template.injectInstructions) return files;
  const bytes = await readFile(join(template.filesDir, 'instruction.md'));
  return [{ path: 'CLAUDE.md', bytes }, { path: 'AGENTS.md', bytes }, ...files];
}

/** Files that are there already are replaced, others left alone. */
export async function injectWorkspaceContext(options: {
  template: TemplateMeta;
  workspace: string;
  /** Holds what ships with the system. */
  appHome: string;
  initializeStickers: (workspace: string) => Promise<void>;
}): Promise<void> {
  const { template, workspace, appHome, initializeStickers } = options;
  const files = [
    ...(await templateContextFiles(template, appHome)),
    ...(await harnessSkillFiles(appHome, template.injectTools, DEFAULT_NERITH_HARNESS_CONFIG)),
    { path: NERITH_HARNESS_CONFIG_PATH, bytes: Buffer.from(jsonText(DEFAULT_NERITH_HARNESS_CONFIG)) },
  ];
  for (const { path, bytes, executable } of files) await writeWorkspaceFile(workspace, path, bytes, executable ? { mode: 0o755 } : {});
  if (template.name === 'chat') await initializeStickers(workspace);
}
