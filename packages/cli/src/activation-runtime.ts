// Joins what is installed with what runs: does a home's system still have to be started again for a new release?
import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { ifMissing } from '@corvask/base/error-code.ts';
import type { ActivationReceipt } from './activation.ts';
import { resolveCurrentRelease, resolveInstalledLayout, type InstalledLayout } from './install-layout.ts';
import { CLI_VERSION, contentIdentityOf, installedContentIdentity } from './installed-release.ts';
import { LauncherError } from './launcher-error.ts';
import type { PendingActivation, RuntimeStatus } from './runtime-status.ts';

export interface ActivationContext {
  layout: InstalledLayout | null;
  receipt: ActivationReceipt | null;
  /** The name of the release in use. */
  currentRelease: string | null;
  currentContentIdentity: string | null;
  /** Of the launcher that runs, which an update may have left behind. */
  contentIdentity: string | null;
  productVersion: string;
}

export async function resolveActivationContext({
  env,
  layout = resolveInstalledLayout({ env }),
  executable = process.execPath,
}: {
  env: Record<string, string | undefined>;
  layout?: InstalledLayout | null;
  executable?: string;
}): Promise<ActivationContext> {
  const launcher = { contentIdentity: installedContentIdentity({ env, executable }), productVersion: CLI_VERSION };
  if (layout === null) {
    return { layout: null, receipt: null, currentRelease: null, currentContentIdentity: null, ...launcher };
  }
  const { readActivationReceipt } = await import('./activation.ts'); // a checkout has no use for it
  const receipt = await readActivationReceipt(layout);
  const currentRelease = await currentReleaseName(layout);
  const currentContentIdentity = currentRelease === null ? null : contentIdentityOf(currentRelease);
  return { layout, receipt, currentRelease, currentContentIdentity, ...launcher };
}

export async function currentReleaseName(layout: InstalledLayout): Promise<string | null> {
  const paths = await Promise.all([resolveCurrentRelease(layout), realpath(layout.releasesDir)]).catch(ifMissing(null));
  if (paths === null) return null;
  const [release, releases] = paths;
  if (dirname(release) === releases) return basename(release);
  throw new LauncherError('EACTIVATION', 'The active Brivora release pointer leaves the installer-owned releases directory.');
}

/** The launcher of the last release that has run, while the one in use has yet to prove itself. */
export function provenLauncher({ layout, receipt, contentIdentity, currentContentIdentity }: ActivationContext): string | undefined {
  const isUnproven = receipt?.state === 'pending' && contentIdentity !== null && contentIdentity === currentContentIdentity;
  if (layout === null || !isUnproven || receipt.provenRelease === undefined) return undefined;
  const launcher = join(layout.releasesDir, receipt.provenRelease, 'bin/brivora');
  return existsSync(launcher) ? launcher : undefined;
}

/**
 * The status with what it has to say of a new release. With `confirm`, a release that runs well has proved itself; without, nothing
 * is written.
 */
export async function reconcileActivation(
  status: RuntimeStatus,
  context: ActivationContext,
  { confirm, activationWarning }: { confirm: boolean; activationWarning?: (error: unknown) => void },
): Promise<RuntimeStatus> {
  const { layout, receipt, currentRelease, currentContentIdentity, contentIdentity } = context;
  const surface = status.owner?.surface;
  const isOurs = status.class === 'running' && contentIdentity !== null && (surface === 'cli' || surface === 'cli-server');
  const runsInstalled = isOurs && contentIdentity === status.provider.contentIdentity;
  const withPending = (pendingActivation: PendingActivation | null): RuntimeStatus => ({ ...status, pendingActivation });

  if (layout !== null && receipt?.state === 'pending' && receipt.activeRelease === currentRelease) {
    const hasProved = runsInstalled && contentIdentity === currentContentIdentity;
    if (hasProved && (!confirm || (await tryConfirm(layout, receipt, activationWarning)))) return withPending(null);
    const isAbsent = status.class === 'absent';
    return withPending({
      productVersion: receipt.productVersion,
      restartRequired: !isAbsent,
      reason: isAbsent
        ? 'The newly installed Brivora release has not completed its first successful start'
        : 'A newly installed Brivora release is waiting for this Runtime to restart',
    });
  }
  if (!isOurs || runsInstalled) return { ...status };
  const reason = 'The installed Brivora package differs from the running Runtime';
  return withPending({ productVersion: context.productVersion, restartRequired: true, reason });
}

async function tryConfirm(layout: InstalledLayout, receipt: ActivationReceipt, warn?: (error: unknown) => void): Promise<boolean> {
  try {
    const { confirmActivation } = await import('./activation.ts');
    const after = await confirmActivation(layout, receipt);
    return after?.state === 'confirmed' && after.activeRelease === receipt.activeRelease;
  } catch (error) {
    warn?.(error);
    return false;
  }
}
