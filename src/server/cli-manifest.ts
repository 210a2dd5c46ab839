import type { Tool } from '../core/tool-center.ts';
import { cacheBySchema, toolInputSchema } from '../core/tool-execution.ts';
import { withCommandNames, type CliExport } from './cli-commands.ts';

export interface CliManifest {
  export: string;
  description: string;
  /** Of all groups, also those that have nothing to offer now. */
  groupDescriptions: Record<string, string>;
  /** The commands by group and verb. */
  groups: Record<string, Record<string, { tool: string; description: string; schema: Record<string, unknown> }>>;
  /** Tools without a command. */
  unmapped: string[];
  /** Shown to the agent that runs a command. */
  warnings?: string[];
}

const commandSchema = cacheBySchema(
  (tool) => JSON.parse(withCommandNames(JSON.stringify(toolInputSchema(tool)))) as Record<string, unknown>,
);

/** What a program can do: the commands whose tool is there, in the groups that `allows` lets through. */
export function cliManifest(
  key: string,
  { description, groups }: CliExport,
  findTool: (name: string) => Tool | undefined,
  allows: (group: string) => boolean = () => true,
): CliManifest {
  const allowedGroups: CliManifest['groups'] = {};
  for (const [group, { commands }] of Object.entries(groups)) {
    if (!allows(group)) continue;
    const verbs = Object.entries(commands).flatMap(([verb, name]) => {
      const tool = findTool(name);
      if (tool === undefined) return [];
      return [[verb, { tool: name, description: withCommandNames(tool.description ?? ''), schema: commandSchema(tool) }] as const];
    });
    if (verbs.length > 0) allowedGroups[group] = Object.fromEntries(verbs);
  }
  const groupDescriptions = Object.fromEntries(Object.entries(groups).map(([group, { description: text }]) => [group, text]));
  return { export: key, description, groupDescriptions, groups: allowedGroups, unmapped: [] };
}
