// How installed releases lie on the disk: each in a directory of its own, and a pointer to the one in use.
import { readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { NATIVE_RELEASE } from './launch-context.ts';

interface CommonLayout {
  installRoot: string;
  versionsDir: string;
  releaseDir: string;
  binDir: string;
  lockDir: string;
  updateCachePath: string;
}
export interface NativeLayout extends CommonLayout {
  kind: typeof NATIVE_RELEASE;
  cliDir: string;
  releasesDir: string;
  currentPath: string;
  /** On Windows the pointer is a text file, else a symbolic link. */
  pointerKind?: 'file';
  provenanceDir: string;
  activationPath: string;
}
/** Of older installers. It tells neither which release is in use nor whether it has proved itself. */
export interface LegacyLayout extends CommonLayout {
  kind: 'legacy';
}
export type InstalledLayout = NativeLayout | LegacyLayout;

export const RELEASE_NAME = /^[A-Za-z0-9._+-]+$/;

/** Null for a launcher that no installer has put there. */
export function resolveInstalledLayout(
  codeDirectory: string,
  { env, platform = process.platform }: { env: Record<string, string | undefined>; platform?: string },
): InstalledLayout | null {
  const [givenRoot = '', givenRelease = ''] = [env['BRIVORA_INSTALL_ROOT']?.trim(), env['BRIVORA_RELEASE_DIR']?.trim()];
  if (givenRoot !== '' && givenRelease !== '') {
    const releaseDir = resolve(givenRelease);
    const cliDir = join(resolve(givenRoot), 'cli');
    const releasesDir = join(cliDir, 'releases');
    if (dirname(releaseDir) !== releasesDir) return null;
    return {
      kind: NATIVE_RELEASE,
      ...commonLayout({ installRoot: resolve(givenRoot), versionsDir: releasesDir, releaseDir }),
      cliDir,
      releasesDir,
      ...(platform === 'win32'
        ? { currentPath: join(cliDir, 'current.txt'), pointerKind: 'file' }
        : { currentPath: join(cliDir, 'current') }),
      provenanceDir: join(cliDir, 'provenance'),
      activationPath: join(cliDir, 'activation.json'),
    };
  }
  const releaseDir = dirname(resolve(codeDirectory));
  const versionsDir = dirname(releaseDir);
  if (basename(versionsDir) !== 'cli-versions') return null;
  return { kind: 'legacy', ...commonLayout({ installRoot: dirname(versionsDir), versionsDir, releaseDir }) };
}

const commonLayout = (places: Pick<CommonLayout, 'installRoot' | 'versionsDir' | 'releaseDir'>): CommonLayout => ({
  ...places,
  binDir: join(places.installRoot, 'bin'),
  lockDir: join(places.installRoot, '.cli-install.lock'),
  updateCachePath: join(places.installRoot, '.cli-update-check.json'),
});

/** The real path of the release in use. */
export async function resolveCurrentRelease({ currentPath, pointerKind, releasesDir }: NativeLayout): Promise<string> {
  if (pointerKind !== 'file') return realpath(currentPath);
  const name = (await readFile(currentPath, 'utf8')).trim();
  if (!RELEASE_NAME.test(name) || name === '.' || name === '..') throw new Error('Brivora active release name is invalid');
  return realpath(join(releasesDir, name));
}
