// What another machine is and runs, asked over SSH. Nothing is changed there.
import { isRecord, membersOf } from '@corvask/base/is-record.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import { jsonValue } from '@corvask/base/json-value.ts';
import { webPortOf } from '@corvask/guardian-runtime/web-address.ts';
import { compareVersions } from '@corvask/base/version-order.ts';
import { parseInstallSource, type InstallSource } from './install-record.ts';
import { buildRemoteControlProbeCommand, buildRemoteHostProbeCommand } from './remote-commands.ts';
import type { RemoteOptions } from './remote-options.ts';
import { onePlainLine, type RemoteShell } from './remote-shell.ts';
import {
  projectIdOf,
  RUNTIME_CLASSES,
  safePath,
  sanitizeCapabilities,
  sanitizeControlOwner,
  sanitizeEndpoints,
  sanitizeProvider,
  type RuntimeClass,
  type RuntimeStatus,
} from './runtime-status.ts';

export interface RemotePlatform {
  os: 'linux' | 'darwin' | 'unsupported';
  architecture: string;
  /** As the machine itself says it. */
  label: string;
}
export interface RemoteManagedRuntime {
  /** Where the release lies; its resources are below `share/brivora`. */
  path: string | null;
  contentIdentity: string;
}
/** What of a `RuntimeStatus` decides about another machine. */
export interface RemoteStatus extends Pick<RuntimeStatus, 'class' | 'owner' | 'endpoints' | 'provider' | 'capabilities'> {
  home: string | null;
  /** The id of the home, by which its system knows what is meant for it. */
  projectId?: string | undefined;
}
/** The launcher there, and the system that it manages. */
export interface RemoteCli {
  cliPath: string | null;
  cliVersion: string | null;
  cliContentIdentity: string | null;
  installSource: InstallSource | null;
  /** Whether it has the same control protocol as this launcher. */
  cliCompatible: boolean;
  status: RemoteStatus | null;
}
const BUILD_TOOLS = ['git', 'python3', 'make', 'cxx'] as const;
export type BuildTool = (typeof BUILD_TOOLS)[number];
export interface RemoteProbe extends RemoteCli {
  platform: RemotePlatform;
  shellHome: string;
  /** The release that came with the launcher there, when it fits it and the machine. */
  managedRuntime: RemoteManagedRuntime | null;
  hasCurl: boolean;
  // The rest is asked only for a source checkout.
  interpreterVersion: string | null;
  sourceCheckoutState: 'absent' | 'present' | 'invalid' | null;
  sourceArtifactsReady: boolean | null;
  runtimeBuildToolsMissing: readonly BuildTool[];
}

// Reading what a machine answers

export function normalizeRemotePlatform(kernel: string, machine: string): RemotePlatform {
  const os = kernel === 'Linux' ? 'linux' : kernel === 'Darwin' ? 'darwin' : 'unsupported';
  return { os, architecture: machine, label: `${kernel || 'unknown'} ${machine || 'unknown'}` };
}

export function normalizeRemoteArchitecture(machine: string): 'x64' | 'arm64' | 'unsupported' {
  if (machine === 'x86_64' || machine === 'amd64') return 'x64';
  return machine === 'arm64' || machine === 'aarch64' ? 'arm64' : 'unsupported';
}

function absolutePath(path: string, name: string): string {
  if (path.startsWith('/') && safePath(path) !== undefined) return path;
  throw new Error(`Remote ${name} resolved to an unsupported path`);
}

export const normalizeContentIdentity = (value: unknown): string | null =>
  typeof value === 'string' && /^[0-9a-f]{16}$/.test(value) ? value : null;

export function parseRemoteVersionInfo(answer: string) {
  const record = jsonValue(answer);
  const { version, installSource, contentIdentity, managedRuntime } = membersOf(record);
  const source = parseInstallSource(installSource);
  if (typeof version !== 'string' || source?.cliVersion !== version) {
    throw new Error('Remote brivora version returned an invalid payload');
  }
  return { version, installSource: source, contentIdentity: normalizeContentIdentity(contentIdentity), managedRuntime };
}

export function normalizeRemoteManagedRuntime(value: unknown, cliVersion: string, host: RemotePlatform): RemoteManagedRuntime | null {
  if (!isRecord(value)) return null;
  const { path, productVersion, platform, arch } = value;
  const where = typeof path === 'string' && path !== '' ? absolutePath(path, 'managed Runtime command') : null;
  const contentIdentity = normalizeContentIdentity(value['contentIdentity']);
  const isForHost = platform === host.os && arch === normalizeRemoteArchitecture(host.architecture);
  return isForHost && productVersion === cliVersion && contentIdentity !== null ? { path: where, contentIdentity } : null;
}

const isRuntimeClass = (value: string): value is RuntimeClass => RUNTIME_CLASSES.some((name) => name === value);

/** An unknown class means a system of a newer release: none may be started beside it. */
export function parseRemoteStatus(answer: string): Pick<RemoteCli, 'cliCompatible'> & { status: RemoteStatus } {
  const value = jsonValue(answer);
  if (!isRecord(value) || typeof value['class'] !== 'string') {
    throw new Error('Remote brivora server status returned an invalid payload');
  }
  const owner = sanitizeControlOwner(value['owner']);
  return {
    cliCompatible: value['protocol'] === 1,
    status: {
      class: isRuntimeClass(value['class']) ? value['class'] : 'incompatible',
      home: safePath(value['home']) ?? null,
      projectId: projectIdOf(membersOf(value['nerithProject'])['id']),
      owner,
      endpoints: sanitizeEndpoints(value['endpoints']),
      provider: sanitizeProvider(value['provider'], owner),
      capabilities: sanitizeCapabilities(value['capabilities']),
    },
  };
}

/** From 22.19.0 on, a source checkout runs. */
export const MINIMUM_INTERPRETER_VERSION = '22.19.0';

export const interpreterVersionSupported = (text: string): boolean =>
  /^v?\d/.test(text) && compareVersions(text, MINIMUM_INTERPRETER_VERSION) >= 0;

/** Where a running system listens on its own machine. */
export function remoteRuntimePort(status: Pick<RemoteStatus, 'class' | 'endpoints'> | null): number | null {
  return status?.class === 'running' && status.endpoints.web !== undefined ? webPortOf(status.endpoints.web) : null;
}

export const isRemoteRuntimeAttachable = (status: RemoteStatus | null): boolean => remoteRuntimePort(status) !== null;

// Asking

type Answers = ReadonlyMap<string, string>;

/** No more than fits into a line: a long answer could look like further lines of the plan. */
const shortText = (answers: Answers, name: string): string => onePlainLine(answers.get(name) ?? '').slice(0, 80);

async function readAnswers(shell: RemoteShell, command: string): Promise<Answers> {
  const answers = new Map<string, string>();
  for (const line of (await shell.query(command)).split(/\r?\n/)) {
    const end = line.indexOf('=');
    if (end !== -1) answers.set(line.slice(0, end), line.slice(end + 1));
  }
  return answers;
}

type ProbeOptions = Pick<RemoteOptions, 'appDir' | 'remoteHome'>;

export async function probeRemoteHost(options: ProbeOptions, shell: RemoteShell): Promise<RemoteProbe> {
  const answers = await readAnswers(shell, buildRemoteHostProbeCommand(options));
  const text = (name: string) => shortText(answers, name);
  const platform = normalizeRemotePlatform(text('kernel'), text('machine'));
  const source = text('source');
  const sourceCheckoutState = source === 'absent' || source === 'present' || source === 'invalid' ? source : null;
  const sourceArtifactsReady = source === 'present' ? answers.has('ready') : null;
  const isToBuild = source === 'absent' || sourceArtifactsReady === false;
  const cli = readCli(answers);
  return {
    platform,
    shellHome: absolutePath(answers.get('home') ?? '', 'HOME').replace(/(?<=.)\/$/, ''),
    hasCurl: answers.has('curl'),
    interpreterVersion: text('node') || null,
    sourceCheckoutState,
    sourceArtifactsReady,
    runtimeBuildToolsMissing: isToBuild ? BUILD_TOOLS.filter((tool) => answers.has(`missing-${tool}`)) : [],
    ...cli,
    managedRuntime: cli.installSource === null ? null : (ifPossible(() => readManagedRuntime(answers, platform)) ?? null),
  };
}

/** The same of the launcher alone, for `--status` and `--stop`. Throws when the launcher is there but does not give a status. */
export async function probeRemoteControl(options: Pick<ProbeOptions, 'remoteHome'>, shell: RemoteShell): Promise<RemoteCli> {
  const answers = await readAnswers(shell, buildRemoteControlProbeCommand(options));
  const cli = readCli(answers);
  return cli.cliPath === null ? cli : { ...cli, ...parseRemoteStatus(answers.get('status') ?? '') };
}

function readManagedRuntime(answers: Answers, platform: RemotePlatform): RemoteManagedRuntime | null {
  const { version, managedRuntime } = parseRemoteVersionInfo(answers.get('identity') ?? '');
  return normalizeRemoteManagedRuntime(managedRuntime, version, platform);
}

/** An old or broken launcher is there, but what it says counts for nothing: that is no failure. */
function readCli(answers: Answers): RemoteCli {
  const path = answers.get('cli') ?? '';
  const cliVersion = shortText(answers, 'version') || null;
  const identity = ifPossible(() => parseRemoteVersionInfo(answers.get('identity') ?? ''));
  const isSame = identity !== undefined && identity.version === cliVersion;
  const answer = ifPossible(() => parseRemoteStatus(answers.get('status') ?? ''));
  return {
    cliPath: path === '' ? null : absolutePath(path, 'brivora command'),
    cliVersion,
    cliContentIdentity: isSame ? identity.contentIdentity : null,
    installSource: isSame ? identity.installSource : null,
    ...(answer ?? { cliCompatible: false, status: null }),
  };
}
