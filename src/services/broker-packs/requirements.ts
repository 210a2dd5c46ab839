import { compareVersions } from '@corvask/base/version-order.ts';
import type { BrokerPackAsset } from './pack-catalog.ts';

export interface Machine {
  platform: string;
  /** The version of the C library that this process runs on, when that is glibc. */
  glibc: string | undefined;
}

/** Throws when a pack cannot run on this machine. */
export function assertBrokerPackRequirements({ engine, requirements }: BrokerPackAsset, machine: () => Machine = thisMachine): void {
  const needed = requirements?.libc?.minVersion;
  if (needed === undefined) return;
  const { platform, glibc } = machine();
  if (platform === 'linux' && glibc !== undefined && compareVersions(glibc, needed) >= 0) return;
  const found = platform === 'linux' ? (glibc ?? 'an unknown libc') : `${platform} (no glibc runtime)`;
  throw new Error(`${engine} requires glibc ${needed}+; this system reports ${found}`);
}

function thisMachine(): Machine {
  // Without this the report looks up the host names of all connections, which blocks the process.
  Object.assign(process.report, { excludeNetwork: true });
  const { header } = process.report.getReport() as { header: { glibcVersionRuntime?: string } };
  return { platform: process.platform, glibc: header.glibcVersionRuntime };
}
