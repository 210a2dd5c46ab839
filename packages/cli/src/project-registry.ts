// Which projects this machine has, with the home and port of each. No two may share a home, or what is in it.
import { realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { errorCode } from '@corvask/base/error-code.ts';
import { resolveLaunchContext, type LaunchContextOptions } from './launch-context.ts';
import { configFault, readSupervisorConfig, type SupervisorConfig } from './supervisor-config.ts';

export interface NerithProjectRegistryEntry {
  id: string;
  key: string;
  displayName: string;
  home: string;
  port: number;
  /** Nobody has chosen the port. */
  portAutomatic: boolean;
  isDefault: boolean;
}
export interface NerithProjectRegistry {
  defaultProject: string;
  projects: NerithProjectRegistryEntry[];
}
export type RegistryOptions = Pick<LaunchContextOptions, 'cwd' | 'homeDir' | 'platform'>;

export async function readSupervisorNerithProjectRegistry(
  { supervisorRoot }: { supervisorRoot: string },
  options: RegistryOptions = {},
): Promise<NerithProjectRegistry> {
  const registry = buildNerithProjectRegistry(await readSupervisorConfig(supervisorRoot), options);
  await assertHomesSeparate(registry, options);
  return registry;
}

/** The same whatever the environment says: it belongs to one start, not to the machine. */
export function buildNerithProjectRegistry(config: SupervisorConfig, options: RegistryOptions = {}): NerithProjectRegistry {
  const { defaultProject = 'default', defaults, projects = {} } = config;
  const others = Object.keys(projects).filter((key) => key !== 'default');
  return {
    defaultProject,
    projects: ['default', ...others.toSorted()].map((key) => {
      const { nerithProject, home, port, provenance } = resolveLaunchContext({
        ...options,
        env: {},
        flags: { project: key },
        machineConfig: { defaultProject, defaults },
        projectConfig: projects[key] ?? {},
      });
      return {
        id: nerithProject.id,
        key,
        displayName: nerithProject.displayName,
        home,
        port,
        portAutomatic: provenance.port.source === 'default',
        isDefault: key === defaultProject,
      };
    }),
  };
}

export const assertRegistryHomesSeparate = (config: SupervisorConfig, options: RegistryOptions = {}): Promise<void> =>
  assertHomesSeparate(buildNerithProjectRegistry(config, options), options);

async function assertHomesSeparate({ projects }: NerithProjectRegistry, { platform = process.platform }: RegistryOptions): Promise<void> {
  const places = await Promise.all(
    projects.map(async (project) => ({ project, path: comparable(await physicalPath(project.home), platform) })),
  );
  for (const [index, { project: first, path }] of places.entries()) {
    for (const { project: second, path: other } of places.slice(index + 1)) {
      if (!isWithin(path, other) && !isWithin(other, path)) continue;
      const taken = `overlaps NerithProject "${first.displayName}" at ${first.home}`;
      throw configFault(`Complete home ${second.home} for NerithProject "${second.displayName}" ${taken}. Choose a separate directory.`);
    }
  }
}

const comparable = (path: string, platform: string): string => (platform === 'win32' ? path.toLowerCase() : path);
const isWithin = (path: string, root: string): boolean => path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);

/** Where a path really leads, also when its last parts are still to be made. */
export async function physicalPath(path: string): Promise<string> {
  const absolute = resolve(path);
  for (let existing = absolute, missing = ''; ; missing = join(basename(existing), missing), existing = dirname(existing)) {
    try {
      return join(await realpath(existing), missing);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT' || existing === dirname(existing)) return absolute;
    }
  }
}
