// What the launcher starts or inspects a project with, and where each value comes from.
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { DEFAULT_WEB_PORT, isPort } from '@corvask/base/web-port.ts';
import { PROJECT_KEY, resolveNerithProjectIdentity, type NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { isStandaloneExecutable, resolveStandaloneContentIdentity, resolveStandaloneResourceRoot } from './installed-release.ts';
import { LauncherError } from './launcher-error.ts';

type Env = Record<string, string | undefined>;

export interface LaunchValues {
  name?: string | undefined;
  displayName?: string | undefined;
  home?: string | undefined;
  port?: number | undefined;
  /** Null looks for a checkout again, whatever a weaker setting says. */
  appDir?: string | null | undefined;
  updateChecks?: boolean | undefined;
}

interface LaunchFlags {
  project?: string | undefined;
  instance?: string | undefined;
  home?: string | undefined;
  port?: string | number | undefined;
  appDir?: string | undefined;
  updateChecks?: boolean | undefined;
}

export interface LaunchContextOptions {
  env: Env;
  cwd?: string;
  homeDir?: string;
  platform?: string;
  flags?: LaunchFlags;
  machineConfig?: { defaultProject?: string | undefined; defaultInstance?: string | undefined; defaults?: LaunchValues | undefined };
  projectConfig?: LaunchValues;
}

export interface LaunchProvenance {
  readonly source: 'default' | 'machine-config' | 'project-config' | 'environment' | 'cli-flag' | 'installed-runtime' | 'derived';
  readonly detail: string;
}

/** What a release that is one executable calls itself. */
export const NATIVE_RELEASE = 'native';

export interface LaunchContext {
  readonly project: string;
  readonly nerithProject: NerithProjectIdentity;
  readonly home: string;
  readonly port: number;
  readonly appDir: string | null;
  readonly runtimeProvider: { readonly kind: typeof NATIVE_RELEASE | 'bundle' | 'source'; readonly contentIdentity: string | null };
  readonly updateChecks: boolean;
  readonly supervisorRoot: string;
  readonly managedPi: { readonly codingAgentDir: string; readonly sessionDir: string };
  readonly provenance: Readonly<
    Record<'project' | 'home' | 'port' | 'appDir' | 'updateChecks' | 'supervisorRoot' | 'managedPi', LaunchProvenance>
  >;
}

interface Chosen<T> {
  value: T;
  provenance: LaunchProvenance;
}
type Candidate = readonly [value: unknown, source: LaunchProvenance['source'], detail: string];

/** The last candidate with a value wins, but every value has to be valid. */
function chooseLastCandidate<T>(candidates: readonly Candidate[], convert: (value: never, detail: string) => T): Chosen<T> {
  const candidatesWithValue = candidates
    .filter(([value]) => value !== undefined)
    .map(([value, source, detail]) => ({ value: convert(value as never, detail), provenance: { source, detail } }));
  return candidatesWithValue.at(-1) as Chosen<T>; // every list begins with a default
}

/** Resolves a path as the owner types it: from his home directory with "~", else from the working directory. */
export const resolveUserPath =
  (cwd: string, homeDir: string) =>
  (text: string): string =>
    /^~(?:$|[/\\])/.test(text) ? resolve(homeDir, text.slice(2)) : resolve(cwd, text);

function toPort(value: string | number, label: string): number {
  const port = typeof value === 'number' ? value : value.trim() === '' ? Number.NaN : Number(value);
  if (isPort(port)) return port;
  throw new LauncherError('EPORT', `${label} must be an integer between 1 and 65535.`);
}

function isUpdateCheckOff(text: string): boolean {
  if (text === '1' || text === 'true') return true;
  if (text === '0' || text === 'false') return false;
  throw new LauncherError('EBOOLEAN', 'BRIVORA_NO_UPDATE_CHECK must be one of 1, 0, true, or false.');
}

/** The directory of what concerns the whole machine, not one home. */
export function resolveSupervisorRootCandidate(env: Env, homeDir: string, platform: string, cwd: string): Chosen<string> {
  const path = resolveUserPath(cwd, homeDir);
  const { BRIVORA_SUPERVISOR_HOME: given, LOCALAPPDATA: localData, XDG_CONFIG_HOME: configuration } = env;
  if (given) return { value: path(given), provenance: { source: 'environment', detail: 'BRIVORA_SUPERVISOR_HOME' } };
  const value =
    platform === 'win32'
      ? join(localData ? path(localData) : join(homeDir, 'AppData/Local'), 'Brivora/Supervisor')
      : platform === 'darwin'
        ? join(homeDir, 'Library/Application Support/Brivora/Supervisor')
        : join(configuration ? path(configuration) : join(homeDir, '.config'), 'brivora');
  return { value, provenance: { source: 'default', detail: 'platform user config directory' } };
}

export const resolveSupervisorRootPath = ({
  env,
  homeDir = homedir(),
  platform = process.platform,
  cwd = process.cwd(),
}: LaunchContextOptions): string => resolveSupervisorRootCandidate(env, homeDir, platform, cwd).value;

export function resolveLaunchContext(options: LaunchContextOptions): LaunchContext {
  const { env, cwd = process.cwd(), homeDir = homedir(), platform = process.platform } = options;
  const { flags = {}, machineConfig = {}, projectConfig = {} } = options;
  const { defaults = {} } = machineConfig;
  const path = resolveUserPath(cwd, homeDir);

  const project = chooseLastCandidate(
    [
      ['default', 'default', 'implicit default NerithProject'],
      [machineConfig.defaultProject ?? machineConfig.defaultInstance, 'machine-config', 'machine.defaultProject'],
      [env['BRIVORA_INSTANCE'], 'environment', 'BRIVORA_INSTANCE'],
      [env['BRIVORA_PROJECT'], 'environment', 'BRIVORA_PROJECT'],
      [flags.instance, 'cli-flag', '--instance'],
      [flags.project, 'cli-flag', '--project'],
    ],
    (key: string) => key,
  );
  const key = project.value;
  if (!PROJECT_KEY.test(key)) {
    const rule = 'Use a lowercase key beginning with a letter and containing only letters, numbers, "_" or "-".';
    throw new LauncherError('EPROJECTNAME', `Invalid NerithProject "${key}". ${rule}`);
  }
  if (projectConfig.name !== undefined && projectConfig.name !== key) {
    throw new LauncherError('EPROJECTCONFIG', `NerithProject config "${projectConfig.name}" does not match selected project "${key}".`);
  }
  const supervisorRoot = resolveSupervisorRootCandidate(env, homeDir, platform, cwd);

  /** Machine, project, environment, flag: in this order for every value. */
  const standardCandidates = (name: 'home' | 'port' | 'appDir', variable: string, flag: string): Candidate[] => [
    [defaults[name], 'machine-config', `machine.defaults.${name}`],
    [projectConfig[name], 'project-config', `project.${key}.${name}`],
    [env[variable], 'environment', variable],
    [flags[name], 'cli-flag', flag],
  ];
  const homes = standardCandidates('home', 'BRIVORA_HOME', '--home').filter(([value]) => value !== ''); // else it would be the working directory
  const home = chooseLastCandidate([['~/.brivora', 'default', '~/.brivora'], ...homes], path);
  if (key !== 'default' && (home.provenance.source === 'default' || home.provenance.source === 'machine-config')) {
    const places = 'in project config, BRIVORA_HOME, or --home';
    throw new LauncherError('EPROJECTHOME', `NerithProject "${key}" needs an explicit complete home ${places}.`);
  }
  const port = chooseLastCandidate(
    [[DEFAULT_WEB_PORT, 'default', String(DEFAULT_WEB_PORT)], ...standardCandidates('port', 'BRIVORA_WEB_PORT', '--port')],
    toPort,
  );
  const managedRuntime = env['BRIVORA_MANAGED_RUNTIME_PATH'];
  const chosenAppDir = chooseLastCandidate(
    [
      [null, 'default', 'current working directory discovery'],
      [managedRuntime, 'installed-runtime', 'installed Brivora Runtime'],
      ...standardCandidates('appDir', 'BRIVORA_APP_HOME', '--app-dir'),
    ],
    (directory: string | null) => (directory === null ? null : path(directory)),
  );
  const noUpdateCheck = env['BRIVORA_NO_UPDATE_CHECK'];
  const updateChecks = chooseLastCandidate(
    [
      [true, 'default', 'enabled'],
      [defaults.updateChecks, 'machine-config', 'machine.defaults.updateChecks'],
      [projectConfig.updateChecks, 'project-config', `project.${key}.updateChecks`],
      [noUpdateCheck === undefined ? undefined : !isUpdateCheckOff(noUpdateCheck), 'environment', 'BRIVORA_NO_UPDATE_CHECK'],
      [flags.updateChecks, 'cli-flag', flags.updateChecks === false ? '--no-update-check' : '--update-check'],
    ],
    (isOn: boolean) => isOn,
  );

  const { appDir, runtimeProvider } = providerOf(chosenAppDir, env);
  const codingAgentDir = join(home.value, 'runtime/pi');
  return freezeDeeply({
    project: key,
    nerithProject: resolveNerithProjectIdentity({
      home: home.value,
      appRoot: appDir,
      key,
      env,
      ...(projectConfig.displayName !== undefined && { displayName: projectConfig.displayName }),
    }),
    home: home.value,
    port: port.value,
    appDir,
    runtimeProvider,
    updateChecks: updateChecks.value,
    supervisorRoot: supervisorRoot.value,
    managedPi: { codingAgentDir, sessionDir: join(codingAgentDir, 'sessions') },
    provenance: {
      project: project.provenance,
      home: home.provenance,
      port: port.provenance,
      appDir: chosenAppDir.provenance,
      updateChecks: updateChecks.provenance,
      supervisorRoot: supervisorRoot.provenance,
      managedPi: { source: 'derived', detail: 'selected complete home/runtime/pi' },
    },
  });
}

function providerOf({ value, provenance }: Chosen<string | null>, env: Env): Pick<LaunchContext, 'appDir' | 'runtimeProvider'> {
  if (isStandaloneExecutable()) {
    const appDir = resolveStandaloneResourceRoot(env, process.execPath);
    return { appDir, runtimeProvider: { kind: NATIVE_RELEASE, contentIdentity: resolveStandaloneContentIdentity(appDir, env) } };
  }
  if (provenance.source !== 'installed-runtime') return { appDir: value, runtimeProvider: { kind: 'source', contentIdentity: null } };
  const contentIdentity = env['BRIVORA_MANAGED_RUNTIME_CONTENT_IDENTITY']?.trim() ?? '';
  if (!/^[0-9a-f]{16}$/.test(contentIdentity)) {
    const rule = 'must be the 16-character lowercase identity paired with BRIVORA_MANAGED_RUNTIME_PATH.';
    throw new LauncherError('ERUNTIMEIDENTITY', `BRIVORA_MANAGED_RUNTIME_CONTENT_IDENTITY ${rule}`);
  }
  return { appDir: value, runtimeProvider: { kind: 'bundle', contentIdentity } };
}

function freezeDeeply<T extends object>(record: T): T {
  for (const part of Object.values(record)) if (typeof part === 'object' && part !== null) freezeDeeply(part);
  return Object.freeze(record);
}
