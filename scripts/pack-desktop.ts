// Packs the desktop application for machines like this one: the resources that it is installed with, and how its installer is made.
// Where the window toolkit's program is at hand, and what a Mac or Windows wants an application signed with, it makes the installer
// too, with the feed's entry beside it: what lies in `installers` then goes to the feed's address.
//   node scripts/run.mjs node scripts/pack-desktop.ts published [FEED-ADDRESS]
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { cp, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { DESKTOP_FEED_URL } from '@corvask/base/download-host.ts';
import { writeJson } from '@corvask/base/json-file.ts';
import { DESKTOP_APPLICATION_ID } from '@corvask/base/launch-profile.ts';
import {
  DESKTOP_SOURCES,
  PAGE_SCRIPT_SOURCES,
  pageScriptBuild,
  programBuild,
  SERVER_SOURCES,
  withBundler,
} from '@corvask/supervisor/program-build.ts';
import { stringify } from 'yaml';
import { getCurrentVersion } from '#src/core/version.ts';
import { agentPackages, triedVersions } from '#src/workspaces/agent-packages.ts';
import { channelForVersion, UPDATER_METADATA_FILE } from '../apps/desktop/src/auto-update-policy.ts';
import { makeAppHome } from './app-home.ts';

const root = resolve(import.meta.dirname, '..');
const toolkit = join(root, 'node_modules/electron');
const PACKAGER = 'electron-builder@26.18.1';

export interface DesktopPack {
  version?: string;
  /** Where installed applications look for newer ones. */
  feed?: string;
}

/** Gives the directory of the resources. They are complete: the toolkit's program needs nothing else. */
export async function packDesktop(directory: string, { version = getCurrentVersion(), feed = DESKTOP_FEED_URL }: DesktopPack = {}) {
  const { protocol, hostname } = new URL(feed);
  // An update is only as good as the feed's word for it.
  if (protocol !== 'https:' && hostname !== '127.0.0.1') throw new Error('The feed must be served over https, or to this machine alone.');
  const resources = join(directory, 'resources');
  await rm(resources, { recursive: true, force: true });
  const runtime = join(resources, 'runtime');
  const vendor = join(root, 'vendor');
  await Promise.all([
    makeShell(join(resources, 'app'), version),
    makeAppHome(runtime, { version, programs: SERVER_SOURCES }),
    existsSync(vendor) && cp(vendor, join(runtime, 'vendor'), { recursive: true, verbatimSymlinks: true }),
  ]);
  const feedOf = (platform: NodeJS.Platform) => ({
    provider: 'generic',
    url: feed,
    channel: channelForVersion(version, platform, process.arch),
  });
  // The packager writes it anew, with the name of the publisher that must have signed an update.
  await writeFile(
    join(resources, UPDATER_METADATA_FILE),
    stringify({ ...feedOf(process.platform), updaterCacheDirName: 'brivora-updater' }),
  );
  const { version: electronVersion } = JSON.parse(await readFile(join(toolkit, 'package.json'), 'utf8')) as { version: string };
  const electronDist = join(toolkit, 'dist');
  await writeJson(join(directory, 'packager.json'), { ...packagerSettings(feedOf), electronVersion, electronDist });
  return resources;
}

async function makeShell(app: string, version: string): Promise<void> {
  const outdir = join(app, 'programs');
  const builds = [programBuild(root, { desktop: DESKTOP_SOURCES.desktop }), pageScriptBuild(root, PAGE_SCRIPT_SOURCES)];
  await withBundler(({ build }) => Promise.all(builds.map((options) => build({ ...options, outdir, write: true }))));
  const description = 'A file-based trading agent engine for one owner';
  const manifest = { name: 'brivora', productName: 'Brivora', version, description, author: 'Corvask', type: 'module' };
  await writeJson(join(app, 'package.json'), { ...manifest, main: 'programs/desktop.mjs' });
}

/** For all three systems; each makes its own installer. Paths begin at the application's own directory. */
const packagerSettings = (feedOf: (platform: NodeJS.Platform) => object) => ({
  appId: DESKTOP_APPLICATION_ID,
  productName: 'Brivora',
  icon: '../runtime/ui/dist/companion/nerith.png',
  artifactName: 'Brivora-${version}-${os}-${arch}.${ext}',
  directories: { output: '../../installers' },
  asar: false,
  npmRebuild: false,
  // Named from above: at the top of what it copies, the packager leaves out `node_modules`.
  extraResources: [{ from: '..', to: '.', filter: ['runtime/**/*'] }],
  linux: { target: ['AppImage'], category: 'Office', executableName: 'brivora', publish: feedOf('linux') },
  // An installed application is replaced by what is in the archive.
  mac: { target: ['dmg', 'zip'], category: 'public.app-category.finance', publish: feedOf('darwin') },
  win: { target: ['nsis'], publish: feedOf('win32') },
});

/** What an installer can't be made without. */
function missingForInstaller(env: NodeJS.ProcessEnv): string | undefined {
  if (!existsSync(join(toolkit, 'dist'))) return "the window toolkit's program, which `npm run desktop` fetches";
  if (process.platform === 'darwin' && !env['CSC_LINK'] && !env['CSC_NAME']) return 'the certificate: name it with CSC_LINK or CSC_NAME';
  if (process.platform === 'win32' && !env['CSC_LINK'] && !env['WIN_CSC_LINK']) return 'the certificate: name it with WIN_CSC_LINK';
  return undefined;
}

/** Gives the exit status. */
async function run(directory: string, command: string, ...args: string[]): Promise<number> {
  const child = spawn(command, args, { cwd: directory, stdio: 'inherit', shell: process.platform === 'win32' });
  const [code] = (await once(child, 'exit')) as [number | null];
  return code ?? 1;
}

const makeInstaller = (directory: string): Promise<number> =>
  run(directory, 'npx', '--yes', PACKAGER, '--projectDir', 'resources/app', '--config', '../../packager.json', '--publish', 'never');

/** Whoever gets the application may have no agent program, and no npm to install one. */
async function addAgent(resources: string): Promise<void> {
  const place = join(resources, 'runtime/vendor/pi');
  if (existsSync(place)) return;
  await mkdir(place, { recursive: true });
  const name = `${agentPackages['pi']}@${triedVersions['pi']?.[0]}`;
  if ((await run(place, 'npm', 'install', '--prefix', '.', '--omit=dev', '--no-audit', '--no-fund', name)) === 0) return;
  await rm(place, { recursive: true });
  console.log(`No agent program comes along, since ${name} could not be fetched: each owner has to install one himself.`);
}

if (import.meta.main) {
  const [directory, feed] = process.argv.slice(2);
  if (directory === undefined) {
    console.error('Usage: pack-desktop.ts DIRECTORY [FEED-ADDRESS]');
    process.exit(2);
  }
  const target = resolve(directory);
  const resources = await packDesktop(target, feed === undefined ? {} : { feed });
  await addAgent(resources);
  console.log(resources);
  const missing = missingForInstaller(process.env);
  if (missing === undefined) process.exitCode = await makeInstaller(target);
  else console.log(`No installer was made. It needs ${missing}.`);
}
