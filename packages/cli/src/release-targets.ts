// The machines that releases are made for.

export const CLI_RELEASE_TARGETS = [
  ['darwin', 'arm64'],
  ['darwin', 'x64'],
  ['linux', 'arm64'],
  ['linux', 'x64'],
  ['win32', 'arm64'],
  ['win32', 'x64'],
] as const;

export const isCliTarget = (platform: unknown, arch: unknown): boolean =>
  CLI_RELEASE_TARGETS.some(([knownPlatform, knownArch]) => knownPlatform === platform && knownArch === arch);

export function cliArchiveName(version: string, platform: string, arch: string): string {
  if (!isCliTarget(platform, arch)) throw new Error(`Unsupported CLI target: ${platform}-${arch}`);
  if (!/^(?:dev|\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?)$/.test(version)) throw new Error(`Invalid CLI version: ${version}`);
  return `brivora-cli-${version}-${platform}-${arch}.tar.gz`;
}
