// Which packs are published for this release. A catalogue holds the digests of code that will run beside the broker keys,
// so it comes with the application, or from an address that the owner chose.
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { loadJsonFile } from '@corvask/base/json-file.ts';
import * as z from 'zod';
import { getPublished } from './published-file.ts';
import { BROKER_PACK_API_VERSION, INSTALLABLE_BROKER_ENGINES } from './pack-layout.ts';
import type { BrokerPackOptions } from './pack-options.ts';

const MAX_PACK_BYTES = 512 * 1024 * 1024;
const requestTimeoutMs = 20_000;

/** An asset as it must be for one application version. Of several faults the first one counts, in this order. */
const assetSchema = (version: string) =>
  z.object(
    {
      engine: z.enum(INSTALLABLE_BROKER_ENGINES, 'Invalid broker-pack engine'),
      version: z.literal(version, { error: ({ input }) => `Broker-pack asset targets Brivora ${String(input)}; expected ${version}` }),
      apiVersion: z.literal(BROKER_PACK_API_VERSION, { error: ({ input }) => `Broker-pack API ${String(input)} is unsupported` }),
      file: z.string('Invalid broker-pack asset name').regex(/^[\w.-]+$/, 'Invalid broker-pack asset name'),
      sha256: z.string('Invalid broker-pack checksum').regex(/^[0-9a-f]{64}$/, 'Invalid broker-pack checksum'),
      size: z.int('Invalid broker-pack size').min(1, 'Invalid broker-pack size').max(MAX_PACK_BYTES, 'Invalid broker-pack size'),
      entry: z.string('Invalid broker-pack entry').regex(/^(?!\/)(?!.*\.\.).+$/s, 'Invalid broker-pack entry'),
      requirements: z
        .object({ libc: z.object({ minVersion: z.string().regex(/^\d+(\.\d+)*$/) }).optional() }, 'Invalid broker-pack requirements')
        .optional(),
    },
    'Invalid broker-pack engine',
  );
export type BrokerPackAsset = z.infer<ReturnType<typeof assetSchema>>;

export type BrokerPackCatalog = ReturnType<typeof validateCatalog>;

/** A catalogue, and the address that its archives lie beside. */
export interface LocatedCatalog {
  catalog: BrokerPackCatalog;
  url: string;
}

export const brokerPackCatalogFileName = (version: string, platform: string, arch: string): string =>
  `Brivora-Broker-Packs-${[version, platform, arch].map((part) => part.replace(/[^\w.-]/g, '-')).join('-')}.json`;

const { platform, arch } = process;

export function validateAsset(value: unknown, version: string): BrokerPackAsset {
  const asset = assetSchema(version).safeParse(value);
  if (!asset.success) throw new Error(asset.error.issues[0]?.message);
  return asset.data;
}

export function validateCatalog(value: unknown, version: string) {
  const catalogSchema = z.object({
    schemaVersion: z.literal(1),
    brivoraVersion: z.literal(version),
    platform: z.literal(platform),
    arch: z.literal(arch),
    packs: z.array(z.unknown()),
  });
  const catalog = catalogSchema.safeParse(value).data;
  if (catalog === undefined) throw new Error(`Broker-pack catalog is incompatible with Brivora ${version} on ${platform}-${arch}`);
  const packs = catalog.packs.map((asset) => validateAsset(asset, version));
  if (new Set(packs.map(({ engine }) => engine)).size < packs.length) throw new Error('Duplicate broker-pack engine');
  return { ...catalog, packs };
}

type CatalogOptions = Required<Pick<BrokerPackOptions, 'env' | 'version' | 'downloadHost'>>;

const chosenUrl = (env: NodeJS.ProcessEnv) => env['BRIVORA_BROKER_PACK_CATALOG_URL']?.trim() || undefined;
const chosenBase = (env: NodeJS.ProcessEnv) => env['BRIVORA_BROKER_PACK_BASE_URL']?.trim() || undefined;

export const resolveCatalogUrl = ({ env, version, downloadHost }: CatalogOptions): string =>
  chosenUrl(env) ?? `${(chosenBase(env) ?? downloadHost).replace(/\/$/, '')}/${brokerPackCatalogFileName(version, platform, arch)}`;

const shippedSourceSchema = z.object({
  schemaVersion: z.literal(1),
  commit: z.string().regex(/^[0-9a-f]{40}$/),
  catalog: z.looseObject({ sourceCommit: z.string() }),
});

/** The catalogue that was shipped with the application, unless the owner chose another one. */
export async function readBoundCatalog({ env, version, downloadHost }: CatalogOptions): Promise<LocatedCatalog | undefined> {
  const resources = env['BRIVORA_APP_HOME'];
  if (chosenUrl(env) !== undefined || chosenBase(env) !== undefined || !resources) return undefined;
  const value = await loadJsonFile(join(resources, 'broker-pack-source.json'));
  if (value === undefined) return undefined;
  const source = shippedSourceSchema.safeParse(value).data;
  if (source === undefined || source.catalog.sourceCommit !== source.commit) throw new Error('Invalid bundled broker-pack source');
  const catalog = validateCatalog(source.catalog, version);
  const url = `${downloadHost}/cli/dev/releases/${source.commit}/${brokerPackCatalogFileName(version, platform, arch)}`;
  return { catalog, url };
}

export async function loadCatalog(options: CatalogOptions): Promise<LocatedCatalog> {
  const bound = await readBoundCatalog(options);
  if (bound !== undefined) return bound;
  const url = resolveCatalogUrl(options);
  // With code and digest from the same host, one intruder there could change both; only a signature would show it.
  if (URL.parse(url)?.origin === new URL(options.downloadHost).origin) {
    throw new Error(
      `This installation came without a broker-pack catalog, and the one at ${options.downloadHost} is not signed yet. ` +
        'Set BRIVORA_BROKER_PACK_CATALOG_URL to a catalog that you trust.',
    );
  }
  const answer = await getPublished('Broker-pack catalog request', url, AbortSignal.timeout(requestTimeoutMs));
  return { catalog: validateCatalog(JSON.parse(await text(answer)), options.version), url };
}
