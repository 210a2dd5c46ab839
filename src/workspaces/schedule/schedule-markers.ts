import { existsSync, statSync } from 'node:fs';
import { CLOCK_PLAY_MS, systemClock } from '@corvask/base/clock.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { quoted } from '@corvask/uta-protocol/one-line.ts';
import * as z from 'zod';
import { longTime } from '../../core/local-time.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import { readStored, foreignChangeListener } from '../../core/stored-file.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import type { IssueRecord } from '../issues/issue-document.ts';
import { issueKey } from '../issues/issue-key.ts';

/** `savedAt` is missing in files of older releases. */
const fileSchema = z.object({ savedAt: z.number().optional(), markers: z.record(z.string(), z.unknown()) });

/** A file gets its place as soon as it is written. One that was put there later is a backup or a copy. */
const PLACED_AT_ONCE_MS = 60_000;

type ScheduleMarker = {
  fired?: number;
  held?: number;
  since?: number;
  /** As the last scan has found it. */
  schedule?: string;
  /** The last scan has found that the Issue starts no runs. */
  isClosed?: true;
  /** Why the last scheduled run did not start. */
  refused?: string;
  /** The owner knows that it has failed, or that it waits for him, and it has not run well since. */
  told?: 'failed' | 'blocked';
};

/** When a scan looks at an Issue. */
export interface ScheduleLook {
  now: number;
  /** Whether the Issue starts no runs, as when it is done. */
  isClosed: boolean;
  /** From when on the times of an Issue count that is found for the first time, and of one that has changed. */
  newSince: number;
  changedSince: number;
  /** The last scan did not have the workspace. */
  isBack: boolean;
}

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

  /**
   * Until then Issues may have run of which the markers don't know: all of them are lost, or were put back from a backup. 0 when they know
   * all, and after the first scan, which sees the Issues that were due by then.
   */
  #unsureUntil: number;
  /** The titles of the Issues that count as run for this reason. */
  readonly #unsureTitles: string[] = [];

  private constructor(
    { path, copyPath, log, latestRun }: ScheduleMarkerOptions,
    { markers, unsureUntil }: { markers: Map<string, ScheduleMarker>; unsureUntil: number },
  ) {
    this.#markers = markers;
    this.#unsureUntil = unsureUntil;
    this.#log = log;
    this.#latestRun = latestRun;
    // Until the first scan has seen what may have run, a file written meanwhile must not pass for one that knows all.
    const savedAt = () => (this.#unsureUntil > 0 ? 0 : systemClock.now());
    const content = () => JSON.stringify({ version: 2, savedAt: savedAt(), markers: Object.fromEntries(markers) }, null, 2);
    this.#files = [path, copyPath ?? []]
      .flat()
      .map((file) => new SnapshotFile(file, content, { onForeignChange: foreignChangeListener(log) }));
  }

  static async load(options: ScheduleMarkerOptions): Promise<ScheduleMarkerStore> {
    const { path, copyPath, log } = options;
    const markers = new Map<string, ScheduleMarker>();
    const files = [path, copyPath ?? []].flat().filter((file) => existsSync(file));
    let unsureUntil = files.length === 0 ? 0 : Infinity;
    for (const file of files) {
      const placedAt = placeTimeOf(file);
      const content = await readStored(file, (stored) => fileSchema.parse(stored), log);
      const { savedAt = placedAt, markers: stored = {} } = content ?? {};
      const lacksUntil = content === undefined ? systemClock.now() : placedAt - savedAt > PLACED_AT_ONCE_MS ? placedAt : 0;
      unsureUntil = Math.min(unsureUntil, lacksUntil); // one file that has all is enough
      for (const [key, value] of Object.entries(stored)) {
        const marker = parseMarker(value);
        const name = key.normalize();
        if (marker !== undefined) markers.set(name, laterOf(markers.get(name), marker));
      }
    }
    return new ScheduleMarkerStore(options, { markers, unsureUntil });
  }

  key(workspaceId: string, issueId: string): string {
    return issueKey({ workspaceId, issueId });
  }

  /**
   * What the list of runs shows as run counts as run, whatever the markers say: their file may be an older copy, and a run may have
   * begun right before the last stop.
   */
  marks(workspaceId: string, issueId: string): Readonly<ScheduleMarker> {
    const key = this.key(workspaceId, issueId);
    const marker = this.#markers.get(key) ?? {};
    if (this.#comparedWithRuns.has(key)) return marker;
    this.#comparedWithRuns.add(key);
    const { startedAt = 0 } = this.#latestRun(workspaceId, issueId) ?? {};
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
    const key = this.key(workspaceId, issueId);
    const { held: _held, since: _since, refused: _refused, ...marker } = this.#markers.get(key) ?? {};
    this.#markers.set(key, { ...marker, fired });
    await this.flush();
  }

  /** Counts an Issue as run that was due when it may have run unknown to the markers. False where they know. */
  skipIfUnsure(workspaceId: string, { id, title }: Pick<IssueRecord, 'id' | 'title'>, dueAt: number): boolean {
    if (dueAt > this.#unsureUntil) return false;
    const key = this.key(workspaceId, id);
    this.#markers.set(key, { ...this.#markers.get(key), fired: this.#unsureUntil });
    this.#unsureTitles.push(quoted(truncate(title, 100)));
    return true;
  }

  /** The Issue could not run. Its next run is the first one after `time`. */
  async skipRunsUntil(workspaceId: string, issueId: string, time: number): Promise<void> {
    const key = this.key(workspaceId, issueId);
    this.#markers.set(key, heldUntil(time, this.#markers.get(key)));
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

  async setTold(workspaceId: string, issueId: string, told: ScheduleMarker['told']): Promise<void> {
    const key = this.key(workspaceId, issueId);
    const { told: before, ...marker } = this.#markers.get(key) ?? {};
    if (before === told) return;
    this.#markers.set(key, { ...marker, ...(told && { told }) });
    await this.flush();
  }

  /**
   * Takes in the schedule of an Issue as a scan finds it. Each of its times counts, also when the runtime is off then or the run does not
   * start, but none that passed while the Issue was closed, away with its workspace or on another schedule: nobody wants the purchases of his
   * holidays on the day after. A single moment that is named anew counts also when it has just passed. Gives whether the file lacks something
   * that the next start has to know.
   */
  follow(workspaceId: string, { id, when }: Pick<IssueRecord, 'id' | 'when'>, look: ScheduleLook): boolean {
    const key = this.key(workspaceId, id);
    if (when === undefined && !this.#markers.has(key)) return false;
    const { isClosed: wasClosed = false, ...marker } = this.marks(workspaceId, id);
    const last = marker.schedule; // unknown of a new Issue, and of one that only an older release has seen
    const schedule = when === undefined ? last : JSON.stringify(when);
    const isOther = last !== undefined && last !== schedule;
    let next: ScheduleMarker = { ...marker, ...(schedule !== undefined && { schedule }) };
    if (look.isClosed) next = { ...heldUntil(look.now, next), isClosed: true };
    else if (isOther && when?.kind === 'at' && !look.isBack) delete next.held;
    else if (isOther || wasClosed || look.isBack) next = heldUntil(look.changedSince, next);
    else if (when?.kind === 'cron' && next.fired === undefined && next.held === undefined) next = heldUntil(look.newSince, next);
    this.#markers.set(key, next);
    return last !== schedule || wasClosed !== look.isClosed; // what counts of a closed one moves on with each scan
  }

  /** Forgets every Issue that is not to be kept. To be called after each scan. */
  async prune(isKept: (key: string) => boolean): Promise<void> {
    const wasUnsure = this.#unsureUntil > 0;
    if (this.#unsureTitles.length > 0) {
      const time = longTime(this.#unsureUntil);
      const names = this.#unsureTitles.splice(0).join(', ');
      const text = `What agents did until ${time} is not all known, as after a backup was put back. What was due by then may be done already, so it is not made up for: ${names}. If it was not done, start it on its page.`;
      this.#log.tellOwner('schedule.may_have_run', text);
    }
    this.#unsureUntil = 0;
    const staleKeys = [...this.#markers.keys()].filter((key) => !isKept(key));
    for (const key of staleKeys) {
      this.#markers.delete(key);
      this.#comparedWithRuns.delete(key);
    }
    if (staleKeys.length > 0 || wasUnsure) await this.flush();
  }

  async flush(): Promise<void> {
    const logFailure = (err: unknown) => this.#log.warn('schedule_marker.flush_failed', { err });
    await Promise.all(this.#files.map((file) => file.save().catch(logFailure)));
  }
}

/** The marker with no time up to this one counting. */
const heldUntil = (time: number, { held = time, since, ...marker }: ScheduleMarker = {}): ScheduleMarker => ({
  ...marker,
  held: Math.max(held, time),
  ...(since !== undefined && { since: time }),
});

/** When the file got its place. Copying keeps the time at which it was written, and on a Mac that at which it was made, too. */
function placeTimeOf(path: string): number {
  const { birthtimeMs, ctimeMs } = statSync(path);
  return process.platform === 'darwin' ? ctimeMs : birthtimeMs;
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
  const { refused, told, schedule, isClosed, ...times } = isRecord(value) ? value : { fired: value };
  const marker: ScheduleMarker = typeof refused === 'string' ? { refused } : {};
  if (typeof schedule === 'string') marker.schedule = schedule;
  if (isClosed === true) marker.isClosed = isClosed;
  if (told === 'failed' || told === 'blocked') marker.told = told;
  for (const name of ['fired', 'held', 'since'] as const) {
    if (Number.isFinite(times[name])) marker[name] = times[name] as number;
  }
  return Object.keys(marker).length > 0 ? marker : undefined;
}
