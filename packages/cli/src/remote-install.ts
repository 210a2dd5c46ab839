// Which release another machine has to get: this launcher's own.
import { DOWNLOAD_HOST } from '@corvask/base/download-host.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { fetchDevManifestDocument, selectDevManifestTarget, type DevManifest } from './dev-manifest.ts';
import { installSourceUpdateChannel, parseInstallSource, type InstallSource } from './install-record.ts';
import { readInstallSource } from './install-source.ts';
import { CLI_VERSION, installedContentIdentity } from './installed-release.ts';
import { LauncherError } from './launcher-error.ts';
import type { ExpectedRemoteTarget, RemoteInstall } from './remote-commands.ts';
import { normalizeContentIdentity, normalizeRemoteArchitecture, type RemotePlatform } from './remote-probe.ts';

type Env = Record<string, string | undefined>;

/** Where the sources of this project are cloned from. Reserved like the download host, until there is one. */
export const DEFAULT_REPOSITORY_URL = 'https://git.corvask.example/Brivora.git';
export const DEFAULT_DEV_MANIFEST_URL = `${DOWNLOAD_HOST}/dev/manifest.json`;
const manifestTimeoutMs = 10_000;

interface LocalInstallIdentity {
  installSource: InstallSource;
  /** Null for a checkout. */
  contentIdentity: string | null;
}
export interface InstallFacts extends LocalInstallIdentity, RemoteInstall {
  devCommit: string | null;
  /** Why no development build can be chosen; empty when one is, or none is needed. */
  devBlocker: string;
  repositoryUrl: string;
}

/** An owner who serves releases himself names them in the environment. */
export async function resolveLocalInstallIdentity(env: Env): Promise<LocalInstallIdentity> {
  const contentIdentity = normalizeContentIdentity(installedContentIdentity({ env }));
  const {
    BRIVORA_REMOTE_TEST_INSTALL_URL: installerUrl,
    BRIVORA_REMOTE_TEST_INSTALL_SELECTOR_KIND: kind,
    BRIVORA_REMOTE_TEST_INSTALL_SELECTOR_VALUE: value,
  } = env;
  if (!installerUrl && !kind && !value) return { installSource: await readInstallSource({ env }), contentIdentity };
  if (!installerUrl || !kind || !value) {
    throw new LauncherError('EINSTALLSOURCE', 'The remote installer test override requires URL, selector kind, and selector value');
  }
  const record = { schemaVersion: 1, repository: 'Corvask/Brivora', cliVersion: CLI_VERSION, selector: { kind, value }, installerUrl };
  const installSource = parseInstallSource(record);
  if (installSource === null) throw new LauncherError('EINSTALLSOURCE', 'The remote installer test override is invalid');
  return { installSource, contentIdentity };
}

type DevExpectation = Pick<InstallFacts, 'expectedRemoteTarget' | 'expectedInstallerSha256' | 'devCommit' | 'devBlocker'>;
const noExpectation: DevExpectation = { expectedRemoteTarget: null, expectedInstallerSha256: null, devCommit: null, devBlocker: '' };
const blockedExpectation = (devBlocker: string): DevExpectation => ({ ...noExpectation, devBlocker });

/** Only the newest development build manages other machines, and then they get exactly that one. */
export async function resolveDevInstallExpectation(
  { installSource, contentIdentity }: LocalInstallIdentity,
  platform: RemotePlatform,
  env: Env,
): Promise<DevExpectation> {
  if (installSourceUpdateChannel(installSource) !== 'development') return noExpectation;
  if (installSource.schemaVersion !== 3 || contentIdentity === null) {
    const advice = 'Run "brivora update --channel dev" first.';
    return blockedExpectation(`The invoking Brivora CLI does not have target identity for the latest dev artifact. ${advice}`);
  }
  let manifest: DevManifest;
  try {
    manifest = await fetchDevManifestDocument(env['BRIVORA_REMOTE_TEST_DEV_MANIFEST_URL'] || DEFAULT_DEV_MANIFEST_URL, manifestTimeoutMs);
  } catch (error) {
    return blockedExpectation(`Could not verify the latest dev CLI artifact: ${errorMessage(error)}`);
  }
  const { artifact, cliVersion } = installSource;
  try {
    const local = selectDevManifestTarget(manifest, artifact);
    const host = { platform: platform.os, arch: normalizeRemoteArchitecture(platform.architecture) };
    const { archive: _, ...remote } = selectDevManifestTarget(manifest, host);
    if (cliVersion !== manifest.version || artifact.sha256 !== local.sha256 || contentIdentity !== local.contentIdentity) {
      const advice = 'Run "brivora update --channel dev" before managing another host.';
      return blockedExpectation(`This Brivora CLI is not the latest dev build (${manifest.commit.slice(0, 12)}). ${advice}`);
    }
    return {
      expectedRemoteTarget: remote as ExpectedRemoteTarget, // the others have no such machine
      expectedInstallerSha256: manifest.installer.sha256,
      devCommit: manifest.commit,
      devBlocker: '',
    };
  } catch (error) {
    return blockedExpectation(`Could not select the latest dev CLI artifact: ${errorMessage(error)}`);
  }
}
