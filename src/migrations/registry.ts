import type { MigrationRecord } from './migration.ts';

/** Every migration, in the order in which they are applied. */
export const REGISTRY: readonly MigrationRecord[] = [];
