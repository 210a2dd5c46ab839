// The skills that ship with the system.
import { createHash } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { readJson } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { defaultPath } from '#src/core/paths.ts';
import { NERITH_HARNESS_SKILLS, type NerithHarnessConfig, type NerithHarnessSkill } from './harness-policy.ts';

export interface SkillSource {
  name: NerithHarnessSkill;
  /** By their path inside the skill. */
  files: { path: string; content: string }[];
}

/** A file that the system puts into a workspace. */
export interface ShippedFile {
  path: string;
  bytes: Buffer;
  executable?: boolean;
}

/** The regular files of a skill by their path in it, in an order that is the same on every machine. */
async function readSkill(appHome: string, name: string): Promise<ShippedFile[]> {
  const root = defaultPath(appHome, 'skills', name);
  const walk = async (directory: string): Promise<ShippedFile[]> => {
    const entries = await readdir(join(root, directory), { withFileTypes: true });
    const files: ShippedFile[] = [];
    for (const entry of entries.toSorted((a, b) => (a.name < b.name ? -1 : 1))) {
      const path = directory === '' ? entry.name : `${directory}/${entry.name}`;
      if (entry.isDirectory()) files.push(...(await walk(path)));
      if (!entry.isFile()) continue;
      const { mode } = await stat(join(root, path));
      files.push({ path, bytes: await readFile(join(root, path)), executable: (mode & 0o100) !== 0 });
    }
    return files;
  };
  return walk('');
}

export const nerithHarnessSkillCatalog = (appHome: string): Promise<SkillSource[]> =>
  Promise.all(
    NERITH_HARNESS_SKILLS.map(async (name) => ({
      name,
      files: (await readSkill(appHome, name)).map(({ path, bytes }) => ({ path, content: bytes.toString() })),
    })),
  );

/** Changes with every byte and name in the shipped harness skills, also without a new release number. */
export async function nerithHarnessSourceVersion(appHome: string): Promise<string> {
  const { version } = await readJson(defaultPath(appHome, 'nerith-harness.json'), z.object({ version: z.string() }), { version: '' });
  if (version === '') throw new Error(`nerith-harness.json in ${appHome} names no version`);
  const digest = createHash('sha256');
  for (const name of NERITH_HARNESS_SKILLS) {
    for (const { path, bytes } of await readSkill(appHome, name)) digest.update(`${name}/${path}\0`).update(bytes);
  }
  return `${version}+${digest.digest('hex').slice(0, 16)}`;
}

/** Shipped skills where the agents of a workspace look for them. */
export async function skillFiles(appHome: string, names: readonly string[]): Promise<ShippedFile[]> {
  const skills = await Promise.all(names.map(async (name) => ({ name, files: await readSkill(appHome, name) })));
  return ['.agents', '.claude'].flatMap((agent) =>
    skills.flatMap(({ name, files }) => files.map((file) => ({ ...file, path: `${agent}/skills/${name}/${file.path}` }))),
  );
}

/** Whether a workspace has a harness skill, by its policy or else by its template. The one that needs no tools goes to every workspace. */
export const hasHarnessSkill = (skill: NerithHarnessSkill, injectTools: boolean, { skills }: NerithHarnessConfig): boolean =>
  skills?.[skill] ?? (injectTools || skill === 'self-scheduling');

export function harnessSkillFiles(appHome: string, injectTools: boolean, config: NerithHarnessConfig): Promise<ShippedFile[]> {
  const skills = NERITH_HARNESS_SKILLS.filter((skill) => hasHarnessSkill(skill, injectTools, config));
  return skillFiles(appHome, skills);
}
