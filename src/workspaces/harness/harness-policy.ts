// Which skills and commands the agents of a workspace get from the system. An agent can edit the file: it is a preference, no barrier.
import * as z from 'zod';

/** The skills that teach agents the system's own commands, in the order in which they are shown. */
export const NERITH_HARNESS_SKILLS = [
  'nerith',
  'market-data',
  'nerith-analysis',
  'nerith-uta',
  'helmspar',
  'self-scheduling',
  'file-delivery',
] as const;
export type NerithHarnessSkill = (typeof NERITH_HARNESS_SKILLS)[number];

/** With one that is no longer given out, but still lies in older workspaces. */
export const LEGACY_NERITH_HARNESS_SKILLS: readonly string[] = [...NERITH_HARNESS_SKILLS, 'nerith-workspace'];

/** Whether a path in a workspace belongs to one of these skills. */
export function isNerithHarnessSkillPath(path: string): boolean {
  const [agent = '', skills, name = ''] = path.replaceAll('\\', '/').split('/');
  return ['.agents', '.claude', '.pi'].includes(agent) && skills === 'skills' && LEGACY_NERITH_HARNESS_SKILLS.includes(name);
}

export const NERITH_HARNESS_CONFIG_PATH = '.nerith/nerith-harness-config.json';

export const nerithHarnessConfigSchema = z.strictObject({
  schemaVersion: z.literal(1),
  /** Without an entry the workspace's template decides. */
  skills: z.partialRecord(z.enum(NERITH_HARNESS_SKILLS), z.boolean()).optional(),
  /** By program. */
  cli: z
    .record(z.string(), z.strictObject({ enabled: z.boolean().optional(), groups: z.record(z.string(), z.boolean()).optional() }))
    .prefault({}),
});
export type NerithHarnessConfig = z.infer<typeof nerithHarnessConfigSchema>;

export const DEFAULT_NERITH_HARNESS_CONFIG: NerithHarnessConfig = { schemaVersion: 1, cli: {} };
