// How installed releases lie on the disk: each in a directory of its own, and a pointer to the one in use.
import { readFile, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

export interface InstalledLayout {
  installRoot: string;
  releasesDir: string;
  currentPath: string;
  /** On Windows the pointer is a text file, else a symbolic link. */
  pointerKind?: 'file';
  activationPath: string;
  binDir: string;
  lockDir: string;
}

export const RELEASE_NAME = /^[A-Za-z0-9._+-]+$/;

/** Null for a launcher that no installer has put there, and for one of the oldest installers, which kept no record of what is in use. */
export function resolveInstalledLayout({
  env,
  platform = process.platform,
}: {
  env: Record<string, string | undefined>;
  platform?: string;
}): InstalledLayout | null {
  const [givenRoot = '', givenRelease = ''] = [env['BRIVORA_INSTALL_ROOT']?.trim(), env['BRIVORA_RELEASE_DIR']?.trim()];
  const installRoot = resolve(givenRoot);
  const cliDir = join(installRoot, 'cli');
  const releasesDir = join(cliDir, 'releases');
  if (givenRoot === '' || givenRelease === '' || dirname(resolve(givenRelease)) !== releasesDir) return null;
  return {
    installRoot,
    releasesDir,
    ...(platform === 'win32'
      ? { currentPath: join(cliDir, 'current.txt'), pointerKind: 'file' }
      : { currentPath: join(cliDir, 'current') }),
    activationPath: join(cliDir, 'activation.json'),
    binDir: join(installRoot, 'bin'),
    lockDir: join(installRoot, '.cli-install.lock'),
  };
}

/** The real path of the release in use. */
export async function resolveCurrentRelease({ currentPath, pointerKind, releasesDir }: InstalledLayout): Promise<string> {
  if (pointerKind !== 'file') return realpath(currentPath);
  const name = (await readFile(currentPath, 'utf8')).trim();
  if (!RELEASE_NAME.test(name) || name === '.' || name === '..') throw new Error('Brivora active release name is invalid');
  return realpath(join(releasesDir, name));
}
