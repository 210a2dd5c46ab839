// A file in the data home that tells other programs where the running runtime serves the agents' tools.
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import type { Roots } from '../core/paths.ts';

export interface CliEndpointFile {
  schemaVersion: 1;
  projectId: string;
  home: string;
  appRoot: string;
  pid: number;
  /** Names this writer: a later runtime of the same home writes another one. */
  nonce: string;
  url: string;
  socket?: string;
}

const cliEndpointPath = (home: string): string => resolve(home, 'state/cli-endpoint.json');

/** Writes the file and gives the way to remove it, which leaves a later runtime's file alone and never fails. */
export async function publishCliEndpoint(
  { home, appHome }: Pick<Roots, 'home' | 'appHome'>,
  projectId: string,
  url: string,
  socket?: string,
): Promise<() => Promise<void>> {
  const path = cliEndpointPath(home);
  const endpoint: CliEndpointFile = {
    schemaVersion: 1,
    projectId,
    home: resolve(home),
    appRoot: appHome,
    pid: process.pid,
    nonce: randomUUID(),
    url,
    ...(socket !== undefined && { socket }),
  };
  await writeFileAtomic(path, JSON.stringify(endpoint), { mode: 0o600 });
  return async () => {
    const current = (await loadJsonFile(path).catch(() => undefined)) as Partial<CliEndpointFile> | null | undefined;
    if (current?.nonce === endpoint.nonce) await rm(path, { force: true }).catch(() => undefined);
  };
}
