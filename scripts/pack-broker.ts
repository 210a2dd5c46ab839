// Publishes a broker engine: bundles its source into one module, packs that, and enters it in the catalogue beside it.
//   node scripts/run.mjs node scripts/pack-broker.ts ccxt engines/ccxt/index.ts published
import { hash } from 'node:crypto';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeFileAtomic } from '@corvask/base/atomic-file.ts';
import { updateJson, writeJson } from '@corvask/base/json-file.ts';
import { build } from 'esbuild';
import { create } from 'tar';
import * as z from 'zod';
import { getCurrentVersion } from '#src/core/version.ts';
import { brokerPackCatalogFileName, type BrokerPackAsset } from '#src/services/broker-packs/pack-catalog.ts';
import {
  BROKER_PACK_API_VERSION,
  isInstallableBrokerEngine,
  type InstallableBrokerEngine,
} from '#src/services/broker-packs/pack-layout.ts';

export interface BrokerPackSource {
  engine: InstallableBrokerEngine;
  /** The module that exports the engine. */
  source: string;
  /** Where the archive and the catalogue go. */
  directory: string;
  /** The application version that the pack is for. */
  version?: string;
}

const { platform, arch } = process;
const catalogSchema = z.object({ packs: z.array(z.looseObject({ engine: z.string() })) });

/** Gives the path of the catalogue. The same source always makes the same archive. */
export async function packBroker({ engine, source, directory, version = getCurrentVersion() }: BrokerPackSource): Promise<string> {
  const work = await mkdtemp(join(tmpdir(), 'broker-pack-'));
  try {
    await build({
      entryPoints: [source],
      outfile: join(work, 'index.js'),
      bundle: true,
      platform: 'node',
      target: 'node24',
      format: 'esm',
      conditions: ['bundled'],
      // Older packages in the bundle still ask for Node's own modules with `require`.
      banner: { js: "import { createRequire as makeRequire } from 'node:module'; const require = makeRequire(import.meta.url);" },
      logLevel: 'warning',
    });
    await writeJson(join(work, 'package.json'), { name: `@corvask/uta-broker-${engine}`, version, type: 'module' });
    const packed = join(work, 'pack.tgz');
    await create({ file: packed, cwd: work, gzip: true, portable: true, mtime: new Date(0) }, ['package.json', 'index.js']);
    const archive = await readFile(packed);
    const asset: BrokerPackAsset = {
      engine,
      version,
      apiVersion: BROKER_PACK_API_VERSION,
      file: `Brivora-Broker-Pack-${engine}-${version}-${platform}-${arch}.tgz`,
      sha256: hash('sha256', archive),
      size: archive.length,
      entry: 'index.js',
    };
    await writeFileAtomic(join(directory, asset.file), archive);
    const catalog = join(directory, brokerPackCatalogFileName(version, platform, arch));
    await updateJson(catalog, catalogSchema, { packs: [] }, ({ packs }) => ({
      schemaVersion: 1,
      brivoraVersion: version,
      platform,
      arch,
      packs: [...packs.filter((pack) => pack.engine !== engine), asset],
    }));
    return catalog;
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

if (import.meta.main) {
  const [engine = '', source, directory] = process.argv.slice(2);
  if (!isInstallableBrokerEngine(engine) || source === undefined || directory === undefined) {
    console.error('Usage: pack-broker.ts ENGINE SOURCE DIRECTORY');
    process.exit(2);
  }
  console.log(await packBroker({ engine, source, directory }));
}
