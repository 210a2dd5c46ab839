// Releases of the desktop application on this machine, and one that is installed from them.
import { createHash } from 'node:crypto';
import { chmod, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { httpPeer } from '@corvask/testing/http-peer.ts';

/** Stands for a release: started, it leaves its version beside itself. */
const programOf = (version: string) => `#!/bin/sh\necho ${version} > "$0.started"\n`;

/** An application as it is installed on Linux: one file, and its resources, which name the feed. */
export async function installedApplication(directory: string, { version = '0.1.0', feed }: { version?: string; feed: string }) {
  const resources = join(directory, 'resources');
  await mkdir(resources, { recursive: true });
  await writeFile(join(resources, 'app-update.yml'), `provider: generic\nurl: ${feed}\nupdaterCacheDirName: brivora-updater\n`);
  const program = join(directory, 'Brivora.AppImage');
  await writeFile(program, programOf(version));
  await chmod(program, 0o755);
  return { program, resources };
}

export async function updateFeed() {
  const files = new Map<string, string>();
  const asked: string[] = [];
  let held = { ending: '', until: Promise.resolve() };
  const peer = await httpPeer(async (request, response) => {
    const name = new URL(request.url ?? '', 'http://feed').pathname.slice(1);
    asked.push(name);
    if (name.endsWith(held.ending)) await held.until;
    const content = files.get(name);
    response.writeHead(content === undefined ? 404 : 200).end(content);
  });
  return {
    ...peer,
    asked,
    /** What the channel now offers. A damaged release is not what its feed says. */
    publish(version: string, { channel = 'latest', isDamaged = false } = {}) {
      const name = `Brivora-${version}.AppImage`;
      const content = programOf(version);
      const sha512 = createHash('sha512').update(content).digest('base64');
      files.set(name, isDamaged ? content.replace('echo', 'ECHO') : content);
      const file = { url: name, sha512, size: content.length };
      files.set(`${channel}-linux.yml`, JSON.stringify({ version, files: [file], path: name, sha512, releaseDate: '2030-01-01' }));
    },
    /** Holds back files with such an ending until the returned function is called. */
    holdFiles(ending: '.yml' | '.AppImage') {
      const { promise, resolve } = Promise.withResolvers<void>();
      held = { ending, until: promise };
      return resolve;
    },
  };
}
