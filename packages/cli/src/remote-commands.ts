// Everything that the launcher runs on another machine, as text for its POSIX shell. Each value in it is one quoted word.
import { dirname } from 'node:path/posix';
import { DEFAULT_WEB_PORT } from '@corvask/base/web-port.ts';
import { LauncherError } from './launcher-error.ts';
import { installSourceUpdateChannel, type InstallSource } from './install-record.ts';
import { installSourceChannelVersionError } from './install-source.ts';
import type { RemoteOptions } from './remote-options.ts';
import { shellQuote as q } from './ssh-arguments.ts';

/** The launcher's archive for one machine, as a manifest names it. */
export interface ExpectedRemoteTarget {
  platform: 'darwin' | 'linux';
  arch: 'arm64' | 'x64';
  sha256: string;
  contentIdentity: string;
}

// Questions. One connection asks them all; each answer is a line of a name, "=" and a value.

/** With the slash a link would be followed. */
const withoutSlash = (directory: string): string => directory.replace(/(?<=.)\/$/, '');

const homeOption = ({ remoteHome }: Pick<RemoteOptions, 'remoteHome'>): string => (remoteHome === '' ? '' : ` --home ${q(remoteHome)}`);

const hostQuestions = String.raw`say kernel "$(uname -s)"
say machine "$(uname -m)"
say home "$HOME"
command -v curl >/dev/null 2>&1 && say curl yes`;

/** A checkout brings its own Node once its packages are there, and nothing of it is built beforehand. */
const sourceQuestions = (appDir: string): string => String.raw`dir=${q(withoutSlash(appDir))}
has() { command -v "$1" >/dev/null 2>&1; }
say node "$(PATH="$dir/node_modules/.bin:$PATH"; node --version 2>/dev/null)"
if [ ! -e "$dir" ] && [ ! -L "$dir" ]; then say source absent
elif [ -f "$dir/package.json" ] && grep -Eq '"name"[[:space:]]*:[[:space:]]*"brivora"' "$dir/package.json"; then say source present
else say source invalid; fi
[ -f "$dir/node_modules/.installed-lock" ] && say ready yes
for tool in git python3 make; do has "$tool" || say "missing-$tool" yes; done
has c++ || has g++ || has clang++ || say missing-cxx yes`;

/**
 * The launcher that an installer has put in its usual place, else the one on the path, which may be that of a checkout. The last line of its answers counts: it may
 * say something else before. What fails has no line.
 */
const launcherQuestions = (options: Pick<RemoteOptions, 'remoteHome'>): string => String.raw`last() { printf '%s\n' "$1" | tail -n 1; }
cli=$HOME/.brivora/bin/brivora
[ -x "$cli" ] || cli=$(command -v brivora 2>/dev/null) || exit 0
say cli "$cli"
said=$("$cli" --version) || exit 0
say version "$(last "$said")"
said=$("$cli" version --json) && say identity "$(last "$said")"
said=$("$cli" server status --json${homeOption(options)}) && say status "$(last "$said")"
exit 0`;

const say = String.raw`say() { printf '%s=%s\n' "$1" "$2"; }`;

export const buildRemoteControlProbeCommand = (options: Pick<RemoteOptions, 'remoteHome'>): string =>
  [say, launcherQuestions(options)].join('\n');

export const buildRemoteHostProbeCommand = (options: Pick<RemoteOptions, 'remoteHome' | 'appDir'>): string =>
  [say, hostQuestions, ...(options.appDir === '' ? [] : [sourceQuestions(options.appDir)]), launcherQuestions(options)].join('\n');

// Actions

const waitOption = ({ waitMs }: Pick<RemoteOptions, 'waitMs'>): string => `--wait ${Math.ceil(waitMs / 1000)}`;

export function buildRemoteServerStartCommand(
  options: Pick<RemoteOptions, 'remotePort' | 'remotePortExplicit' | 'waitMs' | 'appDir' | 'remoteHome' | 'takeover'>,
  cliPath: string,
): string {
  const appDir = options.appDir === '' ? '' : ` --app-dir ${q(options.appDir)}`;
  const takeover = options.takeover ? ' --takeover' : '';
  // Another program may have the usual one there: the system then takes the next that is free, and says which.
  const port = options.remotePortExplicit || options.remotePort !== DEFAULT_WEB_PORT ? ` --port ${options.remotePort}` : '';
  const start = `${q(cliPath)} server start${port} ${waitOption(options)}`;
  return `BRIVORA_START_AS_BEFORE=1 BRIVORA_PREPARE_OUTPUT=compact DO_NOT_TRACK=1 ${start}${appDir}${homeOption(options)}${takeover}`;
}

export const buildRemoteServerStopCommand = (options: Pick<RemoteOptions, 'waitMs' | 'remoteHome'>, cliPath: string): string =>
  `${q(cliPath)} server stop ${waitOption(options)}${homeOption(options)}`;

/** Leaves a whole checkout or none, also when a lost connection has started it a second time. */
export function buildRemoteCloneCommand(appDir: string, source: InstallSource, repositoryUrl: string): string {
  const { kind, value } = source.selector;
  const directory = withoutSlash(appDir);
  const clone =
    kind === 'branch'
      ? `git clone --branch ${q(value)} --single-branch -- ${q(repositoryUrl)} "$new"`
      : `git clone -- ${q(repositoryUrl)} "$new"\ngit -C "$new" checkout --detach ${q(value)}`;
  return String.raw`set -eu
dir=${q(directory)}
free() {
  [ -e "$dir" ] || [ -L "$dir" ] || return 0
  printf 'Source path already exists: %s\n' "$dir" >&2
  exit 1
}
free
mkdir -p ${q(dirname(directory))}
new=$dir.brivora-clone.$$
trap 'rm -rf "$new"' EXIT
trap 'exit 1' HUP INT TERM
${clone}
free
mv "$new" "$dir"
trap - EXIT
printf 'Brivora source is ready at %s\n' "$dir"`;
}

function selectorArguments(source: InstallSource): string {
  const channel = installSourceUpdateChannel(source);
  if (channel === 'stable' || channel === 'beta') return `--channel ${channel} --version ${q(source.cliVersion)}`;
  return channel === 'development' ? '--channel dev' : `--${source.selector.kind} ${q(source.selector.value)}`;
}

const isOnMachineItself = (address: string): boolean => ['localhost', '127.0.0.1', '[::1]'].includes(new URL(address).hostname);

/** Over plain http a script could be replaced on its way. Null for an address whose script may be run. */
export function installerAddressError({ installerUrl }: InstallSource): string | null {
  if (installerUrl.startsWith('https:') || isOnMachineItself(installerUrl)) return null;
  return `The installer must come over https, not from ${installerUrl}`;
}

export interface RemoteInstall {
  installSource: InstallSource;
  /** Where the installer finds its archives; empty for its own choice. */
  installBaseUrl: string;
  expectedRemoteTarget: ExpectedRemoteTarget | null;
  expectedInstallerSha256: string | null;
}

/** Throws when such a release may not be installed elsewhere. */
export function buildRemoteInstallCommand(install: RemoteInstall): string {
  const { installSource: source, installBaseUrl, expectedRemoteTarget: target, expectedInstallerSha256: digest } = install;
  const problem = installSourceChannelVersionError(source) ?? installerAddressError(source);
  if (problem !== null) throw new LauncherError('EINSTALLSOURCE', problem);
  if (target === null && installSourceUpdateChannel(source) === 'development') {
    throw new LauncherError('EINSTALLSOURCE', 'A dev remote install requires an exact target checksum and content identity');
  }
  const environment = {
    BRIVORA_INSTALL_URL: source.installerUrl,
    BRIVORA_EXPECTED_CLI_VERSION: source.cliVersion,
    ...(target && {
      BRIVORA_EXPECTED_CLI_ARTIFACT_SHA256: target.sha256,
      BRIVORA_EXPECTED_CLI_CONTENT_IDENTITY: target.contentIdentity,
    }),
    ...(installBaseUrl !== '' && { BRIVORA_DOWNLOAD_BASE_URL: installBaseUrl }),
  };
  const options = ['--yes', '--no-modify-path', selectorArguments(source)].join(' ');
  return installerCommand({ installerUrl: source.installerUrl, digest, environment, options });
}

/** Fetches an installer and runs it once it is there as a whole. */
export function installerCommand(installer: {
  installerUrl: string;
  digest: string | null;
  environment: Record<string, string>;
  /** Quoted. */
  options: string;
}): string {
  const { installerUrl, digest, environment, options } = installer;
  const protocol = installerUrl.startsWith('https:') ? 'https' : 'http';
  const check = String.raw`
if command -v sha256sum >/dev/null 2>&1; then sum=$(sha256sum <"$file"); else sum=$(shasum -a 256 <"$file"); fi
case $sum in ${q(digest ?? '')}*) ;; *) printf 'The installer has another checksum than its release names\n' >&2; exit 1 ;; esac`;
  const variables = Object.entries(environment).map(([name, value]) => `${name}=${q(value)}`);
  return `set -eu
file=$(mktemp "\${TMPDIR:-/tmp}/brivora-install.XXXXXX")
trap 'rm -f "$file"' EXIT
trap 'exit 1' HUP INT TERM
curl -fsSL --connect-timeout 30 --speed-limit 1 --speed-time 60 --proto '=${protocol}' --proto-redir '=https' ${q(installerUrl)} -o "$file"${digest === null ? '' : check}
${variables.join(' ')} bash "$file" ${options}`;
}
