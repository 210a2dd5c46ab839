// Which skills and commands the agents of a workspace get from the system. An agent can edit the file: it is a preference, no barrier.
import { parseForeignJson } from '@corvask/base/foreign-json.ts';
import { ownValue } from '@corvask/base/is-record.ts';
import * as z from 'zod';
import { readWorkspaceFile } from '../workspace-files.ts';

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

/** Includes a skill that new workspaces don't get, but older ones still have. */
export const LEGACY_NERITH_HARNESS_SKILLS: readonly string[] = [...NERITH_HARNESS_SKILLS, 'nerith-workspace'];

/** Where agents look for skills in a workspace. */
export const SKILL_TREES = ['.agents/skills', '.claude/skills', '.pi/skills'];

/** Whether a path in a workspace belongs to a skill. */
export const isSkillPath = (skill: string, path: string): boolean =>
  SKILL_TREES.some((tree) => `${path.replaceAll('\\', '/')}/`.startsWith(`${tree}/${skill}/`));
export const isNerithHarnessSkillPath = (path: string): boolean => LEGACY_NERITH_HARNESS_SKILLS.some((skill) => isSkillPath(skill, path));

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

/** The programs that agents have, each with its groups of commands and their verbs. */
export type CliCommands = Readonly<Record<string, Readonly<Record<string, readonly string[]>>>>;

/** Whether the agents may use a group of a program's commands. */
export const cliGroupEnabled = ({ cli }: NerithHarnessConfig, program: string, group: string): boolean =>
  cli[program]?.enabled !== false && cli[program]?.groups?.[group] !== false;

/** Throws for a policy that does not fit, or names commands that there are not. */
export function parseNerithHarnessConfig(value: unknown, commands: CliCommands): NerithHarnessConfig {
  const config = nerithHarnessConfigSchema.parse(value);
  for (const [program, { groups = {} }] of Object.entries(config.cli)) {
    const existingGroups = ownValue(commands, program);
    if (existingGroups === undefined || Object.keys(groups).some((group) => !Object.hasOwn(existingGroups, group))) {
      throw new Error(`Unknown CLI or command group in ${program}`);
    }
  }
  return config;
}

/** The policy of a workspace; one that cannot be used throws, since it may forbid something. */
export async function readNerithHarnessConfig(workspace: string, commands: CliCommands): Promise<NerithHarnessConfig> {
  try {
    const text = await readWorkspaceFile(workspace, NERITH_HARNESS_CONFIG_PATH);
    return text === undefined ? DEFAULT_NERITH_HARNESS_CONFIG : parseNerithHarnessConfig(parseForeignJson(text), commands);
  } catch (error) {
    throw new Error(`Invalid ${NERITH_HARNESS_CONFIG_PATH}; fix the configuration before using Workspace CLI commands`, { cause: error });
  }
}
