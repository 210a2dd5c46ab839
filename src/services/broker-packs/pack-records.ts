import { CodedError } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { BROKER_PACK_API_VERSION, BROKER_PACK_SCHEMA_VERSION, type InstallableBrokerEngine } from './pack-layout.ts';

/** `active.json` of an engine. */
export interface BrokerPackPointer {
  schemaVersion: typeof BROKER_PACK_SCHEMA_VERSION;
  engine: InstallableBrokerEngine;
  release: string;
  activatedAt: string;
}

/** `broker-pack.json` of a release. */
export interface InstalledBrokerPackManifest {
  schemaVersion: typeof BROKER_PACK_SCHEMA_VERSION;
  apiVersion: typeof BROKER_PACK_API_VERSION;
  engine: InstallableBrokerEngine;
  version: string;
  /** The module to load, relative to the release. */
  entry: string;
  contentId: string;
  installedAt: string;
  sourceUrl: string;
}

/** The pack is whole but made for another release of this system: installing the current one repairs it. */
export class BrokerPackApiVersionMismatchError extends CodedError<'BROKER_PACK_API_VERSION_MISMATCH'> {
  override name = 'BrokerPackApiVersionMismatchError';
  readonly engine: InstallableBrokerEngine;
  readonly installedApiVersion: number;
  readonly installedVersion: string;

  constructor(engine: InstallableBrokerEngine, installedApiVersion: number, installedVersion: string) {
    super(
      'BROKER_PACK_API_VERSION_MISMATCH',
      `Installed broker pack ${engine} uses API ${installedApiVersion}; this Brivora runtime requires API ${BROKER_PACK_API_VERSION}`,
    );
    this.engine = engine;
    this.installedApiVersion = installedApiVersion;
    this.installedVersion = installedVersion;
  }
}

export function assertReleaseId(engine: InstallableBrokerEngine, release: unknown): asserts release is string {
  if (typeof release !== 'string' || !/^[\w.-]+$/.test(release)) throw new Error(`Invalid broker-pack release id for ${engine}`);
}

export function parseActivePointer(value: unknown, engine: InstallableBrokerEngine): BrokerPackPointer {
  if (!isRecord(value)) throw new Error(`Invalid active broker-pack pointer for ${engine}`);
  const { schemaVersion, release, activatedAt } = value;
  if (schemaVersion !== BROKER_PACK_SCHEMA_VERSION || value['engine'] !== engine) {
    throw new Error(`Broker-pack pointer mismatch for ${engine}`);
  }
  assertReleaseId(engine, release);
  if (typeof activatedAt !== 'string') throw new Error(`Invalid broker-pack activation time for ${engine}`);
  return { schemaVersion, engine, release, activatedAt };
}

export function parseInstalledManifest(value: unknown, engine: InstallableBrokerEngine): InstalledBrokerPackManifest {
  if (!isRecord(value)) throw new Error(`Invalid installed broker-pack manifest for ${engine}`);
  if (value['schemaVersion'] !== BROKER_PACK_SCHEMA_VERSION || value['engine'] !== engine) {
    throw new Error(`Installed broker pack ${engine} is incompatible with this Brivora runtime`);
  }
  for (const field of ['version', 'entry', 'contentId', 'installedAt']) {
    if (typeof value[field] !== 'string' || value[field] === '') throw new Error(`Installed broker pack ${engine} has invalid ${field}`);
  }
  const manifest = value as unknown as InstalledBrokerPackManifest;
  // Last, so that this error always knows a valid installed version.
  const apiVersion: unknown = manifest.apiVersion;
  if (apiVersion !== BROKER_PACK_API_VERSION) {
    throw new BrokerPackApiVersionMismatchError(engine, typeof apiVersion === 'number' ? apiVersion : -1, manifest.version);
  }
  return manifest;
}
