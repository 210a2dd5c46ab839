// Where agents' commands and the owner's chats reach the runtime.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { keepTemporary } from '@corvask/base/keep-temporary.ts';
import { pidExists } from '@corvask/base/process-identity.ts';
import { MAX_SOCKET_PATH, socketsParent } from '@corvask/guardian-runtime/control-endpoint.ts';

export interface ToolSocket {
  path: string;
  /** Removes what the runtime has left of it. */
  release: () => Promise<void>;
}

const socketName = /^tools-(\d+)\.sock$/;

/**
 * Chooses the place for a home that is this process's own. It lies in the home, since systems clear their temporary directories, and is
 * named after this process: one that was taken over and ends late removes its own. Also removes what killed ones have left.
 */
export async function openToolSocket(home: string): Promise<ToolSocket> {
  if (process.platform === 'win32') return { path: `\\\\.\\pipe\\brivora-${process.pid}-tools`, release: async () => undefined };
  const state = join(home, 'state');
  await mkdir(state, { recursive: true });
  for (const name of await readdir(state)) {
    const pid = socketName.exec(name)?.[1];
    if (pid !== undefined && !pidExists(Number(pid))) await rm(join(state, name), { force: true });
  }
  const path = join(state, `tools-${process.pid}.sock`);
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH && (await takesSocket(path))) return { path, release: () => rm(path, { force: true }) };
  return temporarySocket(home);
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
async function temporarySocket(home: string): Promise<ToolSocket> {
  const prefix = `brivora-${createHash('sha256').update(home).digest('hex').slice(0, 8)}-`;
  const parent = socketsParent();
  for (const name of await readdir(parent)) {
    // another user's stays
    if (name.startsWith(prefix)) await rm(join(parent, name), { recursive: true, force: true }).catch(() => undefined);
  }
  const directory = await mkdtemp(join(parent, prefix));
  const path = join(directory, 'tools.sock');
  const stopKeeping = keepTemporary(path);
  return {
    path,
    async release() {
      stopKeeping();
      await rm(directory, { recursive: true, force: true });
    },
  };
}
