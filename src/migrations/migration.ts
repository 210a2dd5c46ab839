/** What a migration gets to see of the home that it brings up to date. */
export interface MigrationContext {
  /** The parsed content of a file in the configuration directory, undefined when there is none. */
  readJson(name: string): Promise<unknown>;
  /** Replaces a file in the configuration directory in one step. */
  writeJson(name: string, value: unknown): Promise<void>;
  /** Removes a file in the configuration directory; a missing one is fine. */
  removeJson(name: string): Promise<void>;
  configDir(): string;
  userDataHome(): string;
  /** The absolute directory that holds the workspaces. */
  launcherRoot(): string;
}

export interface MigrationRecord {
  /** Four digits, an underscore and a name: what is recorded once the migration is applied, so it never changes. */
  id: string;
  /** The release that brought the migration, and the day of it (YYYY-MM-DD). */
  appVersion: string;
  introducedAt: string;
  /** Path patterns of what the migration may change. */
  affects: readonly string[];
  summary: string;
  rationale?: string;
  /** Must leave data that it has migrated before as it is: after a failure it runs again from the start. */
  up(context: MigrationContext): Promise<void>;
}
