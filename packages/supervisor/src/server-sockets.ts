// Where the servers of a home reach one another, and agents' commands the runtime.
import { hash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { lstat, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { keepTemporary } from '@corvask/base/keep-temporary.ts';
import { pidExists } from '@corvask/base/process-identity.ts';
import type { ServerSocket } from '@corvask/base/server-address.ts';
import { MAX_SOCKET_PATH, socketsParent } from '@corvask/guardian-runtime/control-endpoint.ts';

const names = ['tools', 'uta', 'connector'] as const;

/** `tools` is the runtime's: agents have it too, without the key. */
export type ServerSockets = Record<(typeof names)[number], ServerSocket>;

const socketName = /^(?:tools|uta|connector)-(\d+)\.sock$/;

/**
 * Chooses places for a home that are this process's own. They lie in the home, since systems clear their temporary directories, and are
 * named after this process: one that was taken over and ends late removes its own. Also removes what killed ones have left.
 */
export async function openServerSockets(home: string): Promise<{ sockets: ServerSockets; release: () => Promise<void> }> {
  if (process.platform === 'win32') {
    const id = `${process.pid}-${randomUUID()}`; // a name that no other user can have taken before
    return { sockets: socketsAt((name) => `\\\\.\\pipe\\brivora-${id}-${name}`), release: async () => undefined };
  }
  const state = join(home, 'state');
  await mkdir(state, { recursive: true });
  for (const name of await readdir(state)) {
    const pid = socketName.exec(name)?.[1];
    if (pid !== undefined && !pidExists(Number(pid))) await rm(join(state, name), { force: true });
  }
  const sockets = socketsAt((name) => join(state, `${name}-${process.pid}.sock`));
  const isShort = Buffer.byteLength(sockets.connector.path) <= MAX_SOCKET_PATH;
  if (!isShort || !(await takesSocket(sockets.tools.path))) return temporarySockets(home);
  return {
    sockets,
    release: async () => {
      for (const { path } of Object.values(sockets)) await rm(path, { force: true });
    },
  };
}

function socketsAt(pathOf: (name: string) => string): ServerSockets {
  const key = randomUUID();
  return Object.fromEntries(names.map((name) => [name, { path: pathOf(name), key }])) as ServerSockets;
}

/** Some disks, such as those made for cameras, hold files only. */
async function takesSocket(path: string): Promise<boolean> {
  const server = createServer();
  try {
    await rm(path, { force: true });
    await once(server.listen(path), 'listening');
  } catch {
    await rm(path, { force: true }).catch(() => undefined); // some leave a file behind
    return false;
  }
  await new Promise((done) => server.close(done));
  return true;
}

/** In a directory that only this user can write to. */
async function temporarySockets(home: string): ReturnType<typeof openServerSockets> {
  const prefix = `brivora-${hash('sha256', home).slice(0, 8)}-`;
  const parent = socketsParent();
  for (const name of await readdir(parent)) {
    if (!name.startsWith(prefix)) continue;
    const left = join(parent, name);
    // From a directory of another user's, links that he puts there meanwhile could lead the removal to the owner's files.
    if ((await lstat(left).catch(() => undefined))?.uid === process.getuid?.()) await rm(left, { recursive: true, force: true });
  }
  const directory = await mkdtemp(join(parent, prefix));
  const sockets = socketsAt((name) => join(directory, `${name}.sock`));
  const keeping = Object.values(sockets).map(({ path }) => keepTemporary(path));
  return {
    sockets,
    async release() {
      for (const stopKeeping of keeping) stopKeeping();
      await rm(directory, { recursive: true, force: true });
    },
  };
}
