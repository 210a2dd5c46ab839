import { existsSync } from 'node:fs';
import { CLOCK_PLAY_MS, systemClock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import * as z from 'zod';
import type { StructuredLogger } from '../../core/logger.ts';
import { readStored, foreignChangeListener } from '../../core/stored-file.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import { issueKey } from '../issues/issue-key.ts';

const fileSchema = z.object({ markers: z.record(z.string(), z.unknown()) });

type ScheduleMarker = {
  fired?: number;
  held?: number;
  since?: number;
  /** Why the last scheduled run did not start. */
  refused?: string;
};

export interface ScheduleMarkerOptions {
  path: string;
  /**
   * The same once more, away from the list of runs: a backup may replace the directory in which both are, and nothing that has run since
   * may run again.
   */
  copyPath?: string;
  /** The newest run that the schedule has started, as the list of runs has it. */
  latestRun: (workspaceId: string, issueId: string) => Pick<HeadlessTaskRecord, 'startedAt'> | undefined;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
}

/** When each scheduled Issue last ran, so that no restart makes it run again. A failed write is logged; memory goes on. */
export class ScheduleMarkerStore {
  readonly #markers: Map<string, ScheduleMarker>;
  /** The Issues whose marker was compared with the list of runs since the start. */
  readonly #comparedWithRuns = new Set<string>();
  readonly #files: SnapshotFile[];
  readonly #log: ScheduleMarkerOptions['log'];
  readonly #latestRun: ScheduleMarkerOptions['latestRun'];

  /** When all markers turned out to be lost; undefined again after the first scan, which sees the Issues that may have had some. */
  #lostAt: number | undefined;

  private constructor(
    { path, copyPath, log, latestRun }: ScheduleMarkerOptions,
    { markers, lostAt }: { markers: Map<string, ScheduleMarker>; lostAt: number | undefined },
  ) {
    this.#markers = markers;
    this.#lostAt = lostAt;
    this.#log = log;
    this.#latestRun = latestRun;
    const content = () => JSON.stringify({ version: 2, markers: Object.fromEntries(markers) }, null, 2);
    this.#files = [path, copyPath ?? []]
      .flat()
      .map((file) => new SnapshotFile(file, content, { onForeignChange: foreignChangeListener(log) }));
  }

  static async load(options: ScheduleMarkerOptions): Promise<ScheduleMarkerStore> {
    const { path, copyPath, log } = options;
    const markers = new Map<string, ScheduleMarker>();
    const files = [path, copyPath ?? []].flat();
    const wereThere = files.some((file) => existsSync(file));
    const contents = [];
    for (const file of files) contents.push(await readStored(file, (content) => fileSchema.parse(content), log));
    const lostAt = wereThere && contents.every((content) => content === undefined) ? systemClock.now() : undefined;
    for (const content of contents) {
      for (const [key, value] of Object.entries(content?.markers ?? {})) {
        const marker = parseMarker(value);
        const name = key.normalize();
        if (marker !== undefined) markers.set(name, laterOf(markers.get(name), marker));
      }
    }
    return new ScheduleMarkerStore(options, { markers, lostAt });
  }

  key(workspaceId: string, issueId: string): string {
    return issueKey({ workspaceId, issueId });
  }

  /**
   * What the list of runs shows as run counts as run, whatever the markers say: their file may be an older copy, and a run may have
   * begun right before the last stop. Where neither tells of an Issue and the markers were lost, it may have run a moment ago.
   */
  marks(workspaceId: string, issueId: string): Readonly<ScheduleMarker> {
    const key = this.key(workspaceId, issueId);
    const marker = this.#markers.get(key) ?? {};
    if (this.#comparedWithRuns.has(key)) return marker;
    this.#comparedWithRuns.add(key);
    const { startedAt = (!this.#markers.has(key) && this.#lostAt) || 0 } = this.#latestRun(workspaceId, issueId) ?? {};
    const { since, ...times } = marker;
    if (startedAt > (marker.fired ?? 0)) this.#markers.set(key, { ...times, fired: startedAt });
    else if (since !== undefined && startedAt > since) this.#markers.set(key, { ...marker, since: startedAt });
    return this.#markers.get(key) ?? {};
  }

  /**
   * The clock may have been set back: a marker in the future keeps its time and counts as of `since`, which is now, until that time has come.
   * The file has both.
   */
  async limitFutureMarkers(now: number): Promise<void> {
    let changed = false;
    for (const [key, { since, ...marker }] of this.#markers) {
      const isAhead = Math.max(marker.fired ?? 0, marker.held ?? 0) > now + CLOCK_PLAY_MS;
      const next = isAhead ? Math.min(since ?? now, now) : undefined;
      if (next === since) continue;
      this.#markers.set(key, { ...marker, ...(next !== undefined && { since: next }) });
      changed = true;
    }
    if (changed) await this.flush();
  }

  /** The Issue has run. */
  async setFired(workspaceId: string, issueId: string, fired: number): Promise<void> {
    this.#markers.set(this.key(workspaceId, issueId), { fired });
    await this.flush();
  }

  /** The Issue could not run. Its next run is the first one after `held`. */
  async skipRunsUntil(workspaceId: string, issueId: string, held: number): Promise<void> {
    const key = this.key(workspaceId, issueId);
    const marker = this.#markers.get(key);
    this.#markers.set(key, { ...marker, ...(marker?.since === undefined ? { held } : { since: held }) });
    await this.flush();
  }

  /** Sets why the last scheduled run did not start; undefined once one did. */
  async setRefusal(workspaceId: string, issueId: string, reason: string | undefined): Promise<void> {
    const key = this.key(workspaceId, issueId);
    const { refused, ...marker } = this.#markers.get(key) ?? {};
    if (refused === reason) return;
    this.#markers.set(key, { ...marker, ...(reason !== undefined && { refused: reason }) });
    await this.flush();
  }

  /**
   * The Issue has never run, and no time for it has passed until now. The next one counts also when the runtime is off then, or
   * its file cannot be read. Each call moves that time on, but only the first for an Issue writes it at once.
   */
  async markNotDueYet(workspaceId: string, issueId: string, now: number): Promise<void> {
    const key = this.key(workspaceId, issueId);
    const isNew = !this.#markers.has(key);
    const { held = now, since, ...marker } = this.#markers.get(key) ?? {};
    this.#markers.set(key, { ...marker, held: Math.max(held, now), ...(since !== undefined && { since: now }) });
    if (isNew) await this.flush();
  }

  /** Forgets every Issue that is not to be kept. To be called after each scan. */
  async prune(isKept: (key: string) => boolean): Promise<void> {
    const wereLost = this.#lostAt !== undefined;
    this.#lostAt = undefined;
    const staleKeys = [...this.#markers.keys()].filter((key) => !isKept(key));
    for (const key of staleKeys) {
      this.#markers.delete(key);
      this.#comparedWithRuns.delete(key);
    }
    if (staleKeys.length > 0 || wereLost) await this.flush();
  }

  async flush(): Promise<void> {
    const logFailure = (err: unknown) => this.#log.warn('schedule_marker.flush_failed', { err });
    await Promise.all(this.#files.map((file) => file.save().catch(logFailure)));
  }
}

function laterOf(marker: ScheduleMarker | undefined, other: ScheduleMarker): ScheduleMarker {
  if (marker === undefined) return other;
  const later = { ...marker };
  for (const name of ['fired', 'held'] as const) {
    const time = Math.max(marker[name] ?? -Infinity, other[name] ?? -Infinity);
    if (time > -Infinity) later[name] = time;
  }
  return later;
}

/** Older files have the time of the last run alone. */
function parseMarker(value: unknown): ScheduleMarker | undefined {
  const { refused, ...times } = isRecord(value) ? value : { fired: value };
  const marker: ScheduleMarker = typeof refused === 'string' ? { refused } : {};
  for (const name of ['fired', 'held', 'since'] as const) {
    if (Number.isFinite(times[name])) marker[name] = times[name] as number;
  }
  return Object.keys(marker).length > 0 ? marker : undefined;
}
