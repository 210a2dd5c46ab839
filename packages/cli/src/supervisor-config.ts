// The projects of this machine, each a complete home of its own, as its owner has written them down.
import { join } from 'node:path';
import { defaultDisplayName, PROJECT_KEY } from '@corvask/guardian-runtime/project-identity.ts';
import type { LaunchValues } from './launch-context.ts';
import { LauncherError } from './launcher-error.ts';
import { readLauncherFile } from './launcher-file.ts';
import { valueChecks } from './value-checks.ts';

/**
 * Written into what both forms parse to, so a file of version 1 leaves the parser as version 2.
 */
export const CONFIG_SCHEMA_VERSION = 2;

/** A trader's home is the usual one and says nothing. What it was really set up for is read from its stamp. */
type ProjectValues = LaunchValues & { product?: 'nano' };

/** Holds what newer releases add, too. */
export interface SupervisorConfig extends Record<string, unknown> {
  schemaVersion: typeof CONFIG_SCHEMA_VERSION;
  defaultProject?: string | undefined;
  defaults?: LaunchValues | undefined;
  projects?: Record<string, ProjectValues> | undefined;
}

export const supervisorConfigPath = (supervisorRoot: string): string => join(supervisorRoot, 'config.json');

/**
 * Exit status 2 goes with both codes used here; the code tells a bad value from a file that is too
 * new.
 */
export const configFault = (message: string, { code = 'ESUPERVISORCONFIG', cause }: { code?: string; cause?: unknown } = {}) =>
  new LauncherError(code, message, { exitCode: 2, cause });

const { requireObject, requireText, requirePort, requireFlag } = valueChecks(configFault);

/**
 * When the reader gives null or undefined, the result is a configuration with nothing but its
 * version, so callers must expect `projects` to be undefined.
 */
export const readSupervisorConfig = async (supervisorRoot: string): Promise<SupervisorConfig> =>
  (await readLauncherFile({
    path: supervisorConfigPath(supervisorRoot),
    name: 'Supervisor configuration',
    parse: parseSupervisorConfig,
    fault: (message, cause) => configFault(message, { cause }),
  })) ?? { schemaVersion: CONFIG_SCHEMA_VERSION };

/** Accepts its own result as well. */
export function parseSupervisorConfig(value: unknown): SupervisorConfig {
  // `schemaVersion` is taken out first, so it can neither count as an unknown field of the older
  // form nor come back through `others`.
  const { schemaVersion, ...fields } = requireObject(value, 'Supervisor configuration');
  if (schemaVersion === 1) return parseLegacySupervisorConfig(fields);
  if (schemaVersion !== CONFIG_SCHEMA_VERSION) {
    // Tells nonsense from a newer form: `'2'`, 2.5, 0 and a missing version end here, while 3 goes
    // on to the advice to update.
    if (!Number.isInteger(schemaVersion) || Number(schemaVersion) < CONFIG_SCHEMA_VERSION) {
      throw configFault(`Supervisor configuration schemaVersion must be ${CONFIG_SCHEMA_VERSION}.`);
    }
    const newer = `schemaVersion ${String(schemaVersion)} is newer than this Brivora (supports ${CONFIG_SCHEMA_VERSION})`;
    throw configFault(`Supervisor configuration ${newer}. Update Brivora to read this NerithProject configuration.`, {
      code: 'ESUPERVISORSCHEMA',
    });
  }
  // The three known sections are taken out before the rest is spread over the result, so an
  // unchecked field cannot replace a checked one.
  const { defaultProject, defaults, projects, ...others } = fields;
  return {
    ...parseProjects({ defaultProject, defaults, projects }, { defaultLabel: 'defaultProject', label: 'projects', isStrict: false }),
    ...others,
  };
}

/** The older form knew no fields but its own. */
function parseLegacySupervisorConfig({ defaultInstance, defaults, instances, ...others }: Record<string, unknown>): SupervisorConfig {
  // One leftover name is enough to refuse the file, and this comes before any section is looked
  // at.
  const [unknown] = Object.keys(others);
  if (unknown !== undefined) throw configFault(`Supervisor configuration contains unknown field "${unknown}".`);
  // Renames the sections and leaves their checks to `parseProjects`; the labels passed along keep
  // the old names, so that a fault names what the owner wrote.
  const currentForm = { defaultProject: defaultInstance, defaults, projects: instances };
  const config = parseProjects(currentForm, { defaultLabel: 'defaultInstance', label: 'instances', isStrict: true });
  // Fills the gaps only: `build-box_2` becomes "Build Box 2", and a name that was given stays.
  for (const [key, project] of Object.entries(config.projects ?? {})) project.displayName ??= defaultDisplayName(key);
  return config;
}

/**
 * How faults name the sections, and whether an unknown field is refused (`isStrict`) or kept.
 */
interface Naming {
  defaultLabel: string;
  label: string;
  isStrict: boolean;
}

function parseProjects(
  sections: { defaultProject: unknown; defaults: unknown; projects: unknown },
  { defaultLabel, label, isStrict }: Naming,
): SupervisorConfig {
  const defaultProject = sections.defaultProject === undefined ? undefined : requireKey(sections.defaultProject, defaultLabel);
  const defaults =
    sections.defaults === undefined ? undefined : parseLaunchValues(sections.defaults, 'defaults', { isProject: false, isStrict });
  const projects =
    sections.projects === undefined
      ? undefined
      : Object.fromEntries(
          Object.entries(requireObject(sections.projects, label)).map(([key, value]): [string, ProjectValues] => {
            requireKey(key, `${label}.${key}`);
            const values = parseLaunchValues(value, `${label}.${key}`, { isProject: true, isStrict });
            // The key is the name. A project may repeat it but not contradict it, and the result
            // carries it in either case.
            if (values.name === undefined || values.name === key) return [key, { ...values, name: key }];
            throw configFault(`${label}.${key}.name must match its registry key.`);
          }),
        );
  // `default` may be chosen without being written down; another key needs its entry.
  // `Object.hasOwn` matters because `constructor` is a well-formed key that a plain lookup would
  // find on the prototype.
  if (defaultProject !== undefined && defaultProject !== 'default' && !Object.hasOwn(projects ?? {}, defaultProject)) {
    throw configFault(`${defaultLabel} "${defaultProject}" is not present in ${label}.`);
  }
  return { schemaVersion: CONFIG_SCHEMA_VERSION, defaultProject, defaults, projects };
}

function requireKey(value: unknown, label: string): string {
  const key = requireText(value, label);
  // The text is tested untrimmed, so `' default'` is refused instead of being quietly corrected.
  if (PROJECT_KEY.test(key)) return key;
  throw configFault(`${label} must begin with a lowercase letter and contain only lowercase letters, numbers, "_" or "-".`);
}

/** In the order in which they are looked at. Undefined is left out. */
const launchValueRules: Record<keyof ProjectValues, (value: unknown, label: string) => unknown> = {
  name: requireKey,
  // Trimmed before it is measured, so spaces around a name of 80 characters do no harm.
  displayName(value, label) {
    const text = requireText(value, label).trim();
    if (text.length <= 80) return text;
    throw configFault(`${label} must contain at most 80 characters.`);
  },
  // Undefined for `trader` makes `parseLaunchValues` drop the field, which is why `ProjectValues`
  // knows `nano` alone.
  product(value, label) {
    if (value === 'nano') return value;
    if (value === 'trader') return undefined;
    throw configFault(`${label} must be "trader" or "nano".`);
  },
  home: requireText,
  // Null is a value of its own here and is kept; for the other fields it is a fault.
  appDir: (value, label) => (value === null ? null : requireText(value, label)),
  port: requirePort,
  updateChecks: requireFlag,
};

function parseLaunchValues(
  value: unknown,
  label: string,
  { isProject, isStrict }: { isProject: boolean; isStrict: boolean },
): ProjectValues {
  const fields = requireObject(value, label);
  // Under `defaults`, `name` and `product` count as unknown: the older form refuses them, the
  // present one keeps them unchecked.
  const isKnown = (field: string) => Object.hasOwn(launchValueRules, field) && (isProject || (field !== 'name' && field !== 'product'));
  const others = Object.entries(fields).filter(([field]) => !isKnown(field));
  if (isStrict && others[0]) throw configFault(`${label} contains unknown field "${others[0][0]}".`);
  // Walks the rules and not the input, so the first fault does not depend on the order in the
  // file. A `displayName` under `defaults` is known, hence no fault even when strict, but it is
  // dropped.
  const values = Object.entries(launchValueRules)
    .filter(([field]) => fields[field] !== undefined && isKnown(field) && (isProject || field !== 'displayName')) // a machine has no name here
    .map(([field, rule]) => [field, rule(fields[field], `${label}.${field}`)] as const)
    .filter(([, kept]) => kept !== undefined);
  // `values` and `others` share no field, as `isKnown` parts them, so the order of the spread
  // decides nothing but the order of keys.
  return Object.fromEntries([...values, ...others]) as ProjectValues;
}
