// What has to be done on another machine before its system can be used from here. A plan changes nothing: the owner reads it first.
import { compareVersions } from '@corvask/base/version-order.ts';
import { installSourceUpdateChannel } from './install-record.ts';
import { formatInstallSelector, installSourceChannelVersionError } from './install-source.ts';
import {
  formatRunningRuntimeMismatch,
  isManagedNativeRemoteRuntime,
  remoteCliMatchesRelease,
  remoteRuntimeMustMatchPlan,
  runningOwnerIdentity,
  runningRoot,
  runningRuntimeMatchesPlan,
  type RunningOwnerIdentity,
} from './release-matching.ts';
import { installerAddressError } from './remote-commands.ts';
import type { InstallFacts } from './remote-install.ts';
import type { RemoteOptions } from './remote-options.ts';
import {
  interpreterVersionSupported,
  isRemoteRuntimeAttachable,
  MINIMUM_INTERPRETER_VERSION,
  normalizeRemoteArchitecture,
  remoteRuntimePort,
  type BuildTool,
  type RemoteProbe,
} from './remote-probe.ts';

/** Reviewed and compared as a whole: whatever the decision rests on stands in it. */
export interface RemotePlan extends InstallFacts {
  target: string;
  platform: string;
  interpreterVersion: string;
  cliPath: string;
  cliVersion: string;
  cliCompatible: boolean;
  cliContentIdentity: string | null;
  cliMatchesLocal: boolean;
  runtimeClass: string;
  runtimeOwner: string;
  /** What is or will be run, for the reader. */
  appDir: string;
  /** Where the system is started from; empty where its launcher knows. */
  serverAppDir: string;
  remoteHome: string;
  sourceMode: 'user-selected' | 'existing-runtime' | 'installed-native';
  /** The release of the launcher there runs, or will. */
  nativeRuntimeExpected: boolean;
  runtimeContentIdentity: string | null;
  sourceCheckoutState: RemoteProbe['sourceCheckoutState'];
  sourceArtifactsReady: boolean | null;
  runtimeBuildToolsMissing: readonly BuildTool[];
  remotePort: number;
  localPort: string;
  installCli: boolean;
  /** The launcher there is old, but what runs was started by other means and could not be started again. */
  deferredCliUpdate: boolean;
  cloneSource: boolean;
  startServer: boolean;
  restartServer: boolean;
  /** The process to stop for it; no other may be stopped. */
  restartOwner: RunningOwnerIdentity | null;
  activationRoute: keyof typeof routeTexts;
  /** What will be done, in order. */
  mutations: string[];
  /** Why nothing of it may be done; empty when it may. */
  blocker: string;
}

const routeTexts = {
  reuse: 'reuse the healthy Runtime',
  start: 'start the selected Runtime',
  'stop-start': 'stop then start the installed native release',
  unavailable: 'reuse only; update cannot be activated safely',
};
const toolNames: Record<BuildTool, string> = { git: 'Git', python3: 'Python 3', make: 'make', cxx: 'a C++ compiler' };
const formatMissingRuntimeBuildTools = (tools: readonly BuildTool[]): string => tools.map((tool) => toolNames[tool]).join(', ');

/** What a plan may do on the other machine; pages say it in their own words. */
export const machineSteps = {
  install: 'install remote Brivora CLI',
  update: 'update remote Brivora CLI',
  goBack: 'take remote Brivora CLI back to the older release of this one',
  start: 'start remote Brivora Server',
  restart: 'restart remote Brivora Server: agents at work there stop, and orders that wait for approval are dropped',
  clone: 'clone Brivora source (',
};

/** What is left of a plan once the launcher is installed. */
export const remainingMutationsAfterInstall = ({ mutations }: Pick<RemotePlan, 'mutations'>): string[] =>
  mutations
    .filter((step) => ![machineSteps.install, machineSteps.update, machineSteps.goBack].includes(step))
    .map((step) => (step === machineSteps.restart ? machineSteps.start : step));
/** The same, once the sources are there. */
export const remainingMutationsAfterClone = ({ mutations }: Pick<RemotePlan, 'mutations'>): string[] =>
  mutations.filter((step) => !step.startsWith(machineSteps.clone));

function hostBlocker({ appDir }: RemoteOptions, { platform, interpreterVersion, sourceCheckoutState }: RemoteProbe): string {
  if (platform.os === 'unsupported') {
    return `Unsupported remote platform: ${platform.label}. Stage 2 supports Linux and macOS hosts.`;
  }
  if (normalizeRemoteArchitecture(platform.architecture) === 'unsupported') {
    return `Unsupported remote architecture: ${platform.label}. Native releases support x64 and arm64.`;
  }
  if (appDir === '') return '';
  const needed = `The explicit source Runtime requires Node.js ${MINIMUM_INTERPRETER_VERSION} or newer on the remote host`;
  if (interpreterVersion === null) return `${needed}.`;
  if (!interpreterVersionSupported(interpreterVersion)) return `${needed}; it has ${interpreterVersion}.`;
  if (sourceCheckoutState !== 'invalid') return '';
  return `${appDir} exists but is not a Brivora source checkout. Choose another --app-dir or move the existing path.`;
}

function releaseBlocker({ devBlocker, installSource, expectedRemoteTarget }: InstallFacts): string {
  if (devBlocker !== '') return devBlocker;
  if (installSourceUpdateChannel(installSource) === 'development' && expectedRemoteTarget === null) {
    return 'The latest dev target for this remote host is missing or invalid. Refresh the dev manifest and try again.';
  }
  return installSourceChannelVersionError(installSource) ?? '';
}

export function createRemotePlan(options: RemoteOptions, probe: RemoteProbe, facts: InstallFacts): RemotePlan {
  const { appDir, takeover } = options;
  const { status, managedRuntime, cliPath } = probe;
  const runtimeClass = status?.class ?? 'unknown';
  const reusableExternalRuntime = appDir === '' && isRemoteRuntimeAttachable(status) && !isManagedNativeRemoteRuntime(status);
  const needsNative = appDir === '' && !reusableExternalRuntime;
  const cliMatchesLocal = remoteCliMatchesRelease(probe, { ...facts, nativeRuntimeRequired: needsNative });
  const cliUpdateRequired = !cliMatchesLocal || (needsNative && managedRuntime === null);
  const deferredCliUpdate = cliUpdateRequired && reusableExternalRuntime;
  const installCli = cliUpdateRequired && !reusableExternalRuntime;
  const serverAppDir = appDir || (needsNative && managedRuntime?.path) || '';

  let { remotePort } = options;
  let startServer = false;
  let restartOwner: RunningOwnerIdentity | null = null;
  let cloneSource = false;
  const mutations: string[] = [];

  /** What runs there has to be what was asked for. */
  const checkRunning = (): string => {
    if (remoteRuntimeMustMatchPlan(options, probe) && !runningRuntimeMatchesPlan(options, probe)) {
      return formatRunningRuntimeMismatch(options, probe);
    }
    if (status?.class !== 'running') return '';
    const port = remoteRuntimePort(status);
    if (port === null) return 'The remote CLI Server reported an invalid non-loopback web endpoint.';
    if (options.remotePortExplicit && port !== remotePort) {
      return `The remote CLI Server is listening on ${port}; omit --remote-port to reuse it or pass ${port}.`;
    }
    remotePort = port;
    return '';
  };
  const planStart = (): string => {
    if (runtimeClass === 'running') return '';
    const surface = status?.owner?.surface;
    const isOwned = runtimeClass === 'owned_elsewhere';
    const isBroken = runtimeClass === 'incompatible' || runtimeClass === 'unhealthy' || runtimeClass === 'stopping';
    if (isOwned && !takeover) {
      const owner = `Remote ${surface ?? 'Runtime'} already owns ${status?.home ?? 'its home'}`;
      return `${owner}. Re-run with --takeover only if replacement is intentional.`;
    }
    if (isBroken && !takeover) {
      return `Remote Runtime is ${runtimeClass}; inspect it or pass --takeover only if replacement is intentional.`;
    }
    startServer = true;
    if (isOwned) mutations.push(`take over ${surface ?? 'existing'} Runtime and start CLI Server`);
    else mutations.push(isBroken ? 'replace incompatible or unhealthy Runtime with CLI Server' : machineSteps.start);
    return '';
  };
  const planRestart = (): string => {
    if (appDir !== '' || !installCli || !isManagedNativeRemoteRuntime(status)) return '';
    const outcome = 'so Brivora cannot restart it safely after the CLI update. Stop it explicitly before retrying.';
    if (!status?.capabilities.includes('runtime.stop')) {
      return `The running remote CLI Server does not advertise structured stop support, ${outcome}`;
    }
    restartOwner = runningOwnerIdentity(status);
    if (restartOwner === null) return `The running remote CLI Server does not expose a complete owner identity, ${outcome}`;
    mutations.push(machineSteps.restart);
    return '';
  };
  const planSource = (): string => {
    if (!startServer || appDir === '') return '';
    if (probe.sourceCheckoutState === 'absent') {
      cloneSource = true;
      mutations.unshift(`${machineSteps.clone}${formatInstallSelector(facts.installSource)})`);
    }
    if (probe.sourceArtifactsReady === true || probe.runtimeBuildToolsMissing.length === 0) return '';
    const advice =
      probe.platform.os === 'darwin'
        ? 'Run "xcode-select --install" in a local macOS session before reconnecting.'
        : 'Install those source-development prerequisites on the remote host before reconnecting.';
    return `The explicit remote source Runtime is missing ${formatMissingRuntimeBuildTools(probe.runtimeBuildToolsMissing)}. ${advice}`;
  };
  const checkInstaller = (): string => {
    if (!installCli) return '';
    if (!probe.hasCurl) return 'The remote host does not have curl, which the normal Brivora installer requires.';
    return installerAddressError(facts.installSource) ?? '';
  };

  // The first reason ends it; what was planned until then is shown with it.
  const blocker =
    hostBlocker(options, probe) ||
    releaseBlocker(facts) ||
    checkRunning() ||
    planStart() ||
    planRestart() ||
    planSource() ||
    checkInstaller();
  const isNewer = compareVersions(probe.cliVersion ?? '', facts.installSource.cliVersion) > 0;
  if (installCli) mutations.unshift(machineSteps[cliPath === null ? 'install' : isNewer ? 'goBack' : 'update']);
  const restartServer = restartOwner !== null;

  return {
    ...facts,
    target: options.destination,
    platform: probe.platform.label,
    interpreterVersion: probe.interpreterVersion ?? 'missing',
    cliPath: cliPath ?? 'missing',
    cliVersion: probe.cliVersion ?? 'unknown',
    cliCompatible: probe.cliCompatible,
    cliContentIdentity: probe.cliContentIdentity,
    cliMatchesLocal,
    runtimeClass,
    runtimeOwner: status?.owner?.surface ?? 'none',
    appDir: serverAppDir || (reusableExternalRuntime && runningRoot(status)) || 'matching native release',
    serverAppDir,
    remoteHome: options.remoteHome || '~/.brivora (remote default)',
    sourceMode: appDir !== '' ? 'user-selected' : reusableExternalRuntime ? 'existing-runtime' : 'installed-native',
    nativeRuntimeExpected: needsNative,
    runtimeContentIdentity: appDir === '' ? (managedRuntime?.contentIdentity ?? null) : null,
    sourceCheckoutState: probe.sourceCheckoutState,
    sourceArtifactsReady: probe.sourceArtifactsReady,
    runtimeBuildToolsMissing: probe.runtimeBuildToolsMissing,
    remotePort,
    localPort: options.localPort
      ? `${options.localPort}`
      : options.preferredLocalPort
        ? `${options.preferredLocalPort} (remembered)`
        : 'auto',
    installCli,
    deferredCliUpdate,
    cloneSource,
    startServer,
    restartServer,
    restartOwner,
    activationRoute: restartServer ? 'stop-start' : startServer ? 'start' : deferredCliUpdate ? 'unavailable' : 'reuse',
    mutations,
    blocker,
  };
}

export function formatRemotePlan(plan: RemotePlan): string {
  const { installSource, mutations, runtimeBuildToolsMissing: missing } = plan;
  const cliState = plan.deferredCliUpdate
    ? 'update deferred: the running Runtime has no safe activation capability'
    : plan.cliMatchesLocal
      ? 'compatible and matches local CLI'
      : 'install/update required';
  const runtimeState =
    plan.runtimeContentIdentity !== null
      ? `, content ${plan.runtimeContentIdentity}`
      : plan.cloneSource
        ? ', will clone'
        : plan.sourceCheckoutState === 'present'
          ? ', ready'
          : '';
  const buildTools =
    plan.sourceMode !== 'user-selected'
      ? `Not needed (${plan.sourceMode === 'existing-runtime' ? 'existing' : 'installed'} Runtime)`
      : plan.sourceArtifactsReady
        ? 'Not needed (built artifacts present)'
        : missing.length > 0
          ? `Missing: ${formatMissingRuntimeBuildTools(missing)}`
          : 'Ready';
  const rows = {
    Target: plan.target,
    Platform: plan.platform,
    CLI: `${plan.cliPath} (${plan.cliVersion}, ${cliState})`,
    Runtime: `${plan.runtimeClass} (${plan.runtimeOwner})`,
    Activation: routeTexts[plan.activationRoute],
    [plan.nativeRuntimeExpected ? 'Release' : 'Source']: `${plan.appDir} (${plan.sourceMode}${runtimeState})`,
    'Build tools': buildTools,
    Home: plan.remoteHome,
    Tunnel: `127.0.0.1:${plan.localPort} -> remote 127.0.0.1:${plan.remotePort}`,
    Actions: [...(mutations.length > 0 ? mutations : ['reuse compatible remote Runtime']), 'open local SSH tunnel'].join('; '),
    ...(plan.installCli && {
      Installer: `${installSource.installerUrl} (CLI ${installSource.cliVersion}, ${formatInstallSelector(installSource)}, selected by local CLI)`,
    }),
  };
  return [
    '',
    'Brivora Remote',
    '',
    'Remote plan',
    ...Object.entries(rows).map(([label, content]) => `  ${label.padEnd(15)}${content}`),
    '',
    plan.blocker === '' ? 'Nothing has changed yet.' : `Blocked: ${plan.blocker}`,
    '',
  ].join('\n');
}
