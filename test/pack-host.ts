// A download host for broker packs on this machine, for tests of their installation:
//
//   await using host = await packHost();
//   await host.publish('ccxt', 'first');
//   await installBrokerPack('ccxt', { home: home.root, env: host.env });
import { hash } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { readJson, writeJson } from '@corvask/base/json-file.ts';
import { httpPeer } from '@corvask/testing/http-peer.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import * as z from 'zod';
import type { BrokerPackAsset, BrokerPackCatalog } from '#src/services/broker-packs/pack-catalog.ts';
import type { InstallableBrokerEngine } from '#src/services/broker-packs/pack-layout.ts';
import { packBroker } from '../scripts/pack-broker.ts';

export async function packHost({ version = '1.0.0' }: { version?: string } = {}) {
  const files = await tempHome();
  const requests: string[] = [];
  const peer = await httpPeer(async ({ url = '' }, response) => {
    requests.push(url);
    const file = await readFile(files.path(basename(url))).catch(() => undefined);
    response.writeHead(file === undefined ? 404 : 200, { 'content-length': file?.length ?? 0 }).end(file);
  });
  const catalogFile = files.path(`Brivora-Broker-Packs-${version}-${process.platform}-${process.arch}.json`);
  const readCatalog = () => readJson(catalogFile, z.custom<BrokerPackCatalog>(), undefined as never);

  /** Changes what the catalogue says of an engine. */
  async function changeCatalog(engine: InstallableBrokerEngine, fields: Partial<Record<keyof BrokerPackAsset, unknown>>): Promise<void> {
    const catalog = await readCatalog();
    const packs = catalog.packs.map((asset) => (asset.engine === engine ? { ...asset, ...fields } : asset));
    await writeJson(catalogFile, { ...catalog, packs });
  }

  return {
    url: peer.url,
    version,
    env: { BRIVORA_BROKER_PACK_BASE_URL: peer.url },
    /** What was asked for; a file is found in any directory. */
    requests,
    readCatalog,
    changeCatalog,
    /** An engine of this repository. */
    publishOwn: (engine: InstallableBrokerEngine) =>
      packBroker({
        engine,
        source: resolve(import.meta.dirname, `../packages/uta-broker-${engine}/src/index.ts`),
        directory: files.root,
        version,
      }),
    /** An engine whose `createBroker` gives its name only. */
    async publish(engine: InstallableBrokerEngine, name: string): Promise<void> {
      const source = files.path(`${engine}.ts`);
      await writeFile(
        source,
        `export const BROKER_PACK_API_VERSION = 1, BROKER_ENGINE = '${engine}';
         export const configSchema = { parse: (value: unknown) => value };
         export const createBroker = () => '${name}';`,
      );
      await packBroker({ engine, source, directory: files.root, version });
    },
    /** Puts another archive in the place of an engine's, and its true digest in the catalogue. */
    async replaceArchive(engine: InstallableBrokerEngine, archive: Buffer): Promise<void> {
      await writeFile(files.path('other.tgz'), archive);
      const sha256 = hash('sha256', archive);
      await changeCatalog(engine, { file: 'other.tgz', sha256, size: archive.length });
    },
    async [Symbol.asyncDispose]() {
      await peer[Symbol.asyncDispose]();
      await files[Symbol.asyncDispose]();
    },
  };
}
