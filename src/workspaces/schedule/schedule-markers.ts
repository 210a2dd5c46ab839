import { existsSync } from 'node:fs';
import { CLOCK_PLAY_MS, systemClock } from '@corvask/base/clock.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import { filledMembers } from '@corvask/base/filled-members.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { SnapshotFile } from '@corvask/base/snapshot-file.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { quoted } from '@corvask/uta-protocol/one-line.ts';
import * as z from 'zod';
import { longTime } from '../../core/local-time.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import { hasRunOnce, isFrequent, issueWhenSchema, namedTime, type IssueWhen } from '../../core/schedule.ts';
import { foreignChangeListener, PLACED_AT_ONCE_MS, placeTimeOf, readStored } from '../../core/stored-file.ts';
import type { HeadlessTaskRecord } from '../headless/task-registry.ts';
import { issueAuditSnapshot } from '../issues/issue-audit.ts';
import type { IssueRecord } from '../issues/issue-document.ts';
import { issueKey } from '../issues/issue-key.ts';
import type { ReadIssues } from '../issues/workspace-issues.ts';
import { nextIssueRun, type ScheduleMoment } from './scheduled-issue.ts';

/** `savedAt` is missing in files of older releases. */
const fileSchema = z.object({ savedAt: z.number().optional(), markers: z.record(z.string(), z.unknown()) });

/** What can't be read is unknown, and the rest still counts. */
const known = <S extends z.ZodType>(schema: S) => schema.optional().catch(undefined);

const markerSchema = z.object({
  fired: known(z.number()),
  zone: known(z.string()),
  held: known(z.number()),
  since: known(z.number()),
  /** As the last scan has found it. */
  schedule: known(z.string()),
  title: known(z.string()),
  whatHash: known(z.string()),
  /** The last scan has found that the Issue starts no runs. */
  isClosed: known(z.literal(true)),
  /** Why the last scheduled run did not start. */
  refused: known(z.string()),
  /** The owner knows that it can't run, or was not done at its only time. */
  told: known(z.enum(['blocked', 'missed'])),
  /** He knows how the runs went that have begun by then. */
  toldUntil: known(z.number()),
});
type ScheduleMarker = z.infer<typeof markerSchema>;
/** Of the troubles of an Issue. */
export type OwnerKnowledge = Pick<ScheduleMarker, 'told' | 'toldUntil'>;

export interface ScheduleLook {
  now: number;
  /** Whether the Issue starts no runs, as when it is done. */
  isClosed: boolean;
  /** From when on the times count of an Issue that is new, or not as the last scan has found it. */
  since: () => number;
  /** When its file got its present text. */
  writtenAt: () => number;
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

  /** The ids of the Issues of a workspace that have or had a schedule, also while it can't be read. */
  issuesOf(workspaceId: string): string[] {
    const prefix = this.key(workspaceId, '');
    return [...this.#markers.keys()].flatMap((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : []));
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
    if (startedAt > (marker.fired ?? 0)) this.#markers.set(key, { ...marker, fired: startedAt, since: undefined });
    else if (marker.since !== undefined && startedAt > marker.since) this.#markers.set(key, { ...marker, since: startedAt });
    return this.#markers.get(key) ?? {};
  }

  /**
   * The clock may have been set back: a marker in the future keeps its time and counts as of `since`, which is now, until that time has come.
   * The file has both.
   */
  async limitFutureMarkers(now: number): Promise<void> {
    let changed = false;
    for (const [key, marker] of this.#markers) {
      const isAhead = Math.max(marker.fired ?? 0, marker.held ?? 0) > now + CLOCK_PLAY_MS;
      const since = isAhead ? Math.min(marker.since ?? now, now) : undefined;
      if (since === marker.since) continue;
      this.#markers.set(key, { ...marker, since });
      changed = true;
    }
    if (changed) await this.flush();
  }

  /** `zone` is the machine's time zone at this time. */
  setFired(workspaceId: string, issueId: string, fired: number, zone?: string): Promise<void> {
    return this.#change(workspaceId, issueId, { fired, zone, held: undefined, since: undefined, refused: undefined });
  }

  /** To be called for each Issue that is made: it takes over nothing from a deleted one that had its name. */
  forget(workspaceId: string, issueId: string): void {
    const key = this.key(workspaceId, issueId);
    this.#comparedWithRuns.add(key);
    this.#markers.set(key, {});
  }

  /**
   * An Issue whose file has got another name stays the same, and must not run again: the old name is gone, and the task or the title is the
   * same. To be called before `follow`.
   */
  async followNames(workspaceId: string, { issues, invalid }: ReadIssues): Promise<void> {
    const names = new Set([...issues, ...invalid].map(({ id }) => id.normalize()));
    for (const oldId of this.issuesOf(workspaceId).filter((id) => !names.has(id))) {
      const old = this.marks(workspaceId, oldId);
      const renamed = issues.find((issue) => {
        const { title, whatHash } = issueAuditSnapshot(issue);
        const isSame = old.schedule === JSON.stringify(issue.when) && (old.title === title || old.whatHash === whatHash);
        return isSame && !this.#markers.has(this.key(workspaceId, issue.id));
      });
      if (renamed === undefined) continue;
      this.#remove(this.key(workspaceId, oldId)); // should that name come back, it is another rename
      await this.#change(workspaceId, renamed.id, old);
    }
  }

  /** Counts an Issue as run that was due when it may have run unknown to the markers. False where they know. */
  skipIfUnsure(workspaceId: string, { id, title }: Pick<IssueRecord, 'id' | 'title'>, dueAt: number): boolean {
    if (dueAt > this.#unsureUntil) return false;
    const key = this.key(workspaceId, id);
    this.#markers.set(key, { ...this.#markers.get(key), fired: this.#unsureUntil });
    this.#unsureTitles.push(quoted(truncate(title, 100)));
    return true;
  }

  /**
   * To be called for an Issue that has no time to come. The owner is told that it was missed, unless that isn't known, and may have bought elsewhere
   * since: so it stays missed, also when the clock is set back, he travels west, or goes back to a release that makes up for any single moment. Gives
   * whether the file lacks that.
   */
  giveUpMissed(workspaceId: string, issue: IssueRecord & { when: IssueWhen }, now: number): boolean {
    const { id, when } = issue;
    const marks = this.marks(workspaceId, id);
    const moment = namedTime(when, now) ?? Infinity;
    if (hasRunOnce(when, marks) || this.skipIfUnsure(workspaceId, issue, moment)) return false;
    if (when.kind !== 'at' || moment > now || moment <= (marks.since ?? marks.held ?? 0)) return false;
    this.#markers.set(this.key(workspaceId, id), { ...marks, ...heldUntil(now, marks) });
    return true;
  }

  /** The Issue could not run. Its next run is the first one after `time`. */
  skipRunsUntil(workspaceId: string, issueId: string, time: number): Promise<void> {
    return this.#change(workspaceId, issueId, heldUntil(time, this.#markerOf(workspaceId, issueId)));
  }

  /** Sets why the last scheduled run did not start; undefined once one did. */
  async setRefusal(workspaceId: string, issueId: string, reason: string | undefined): Promise<void> {
    if (this.#markerOf(workspaceId, issueId).refused !== reason) await this.#change(workspaceId, issueId, { refused: reason });
  }

  setTold(workspaceId: string, issueId: string, { told, toldUntil }: OwnerKnowledge): Promise<void> {
    return this.#change(workspaceId, issueId, { told, toldUntil });
  }

  async #change(workspaceId: string, issueId: string, change: ScheduleMarker): Promise<void> {
    this.#markers.set(this.key(workspaceId, issueId), { ...this.#markerOf(workspaceId, issueId), ...change });
    await this.flush();
  }

  #markerOf(workspaceId: string, issueId: string): ScheduleMarker {
    return this.#markers.get(this.key(workspaceId, issueId)) ?? {};
  }

  /**
   * Takes in the schedule of an Issue as a scan finds it. Each of its times counts, also when the runtime is off then or the run does not
   * start, but none that passed while the Issue was closed, away with its workspace or on another schedule: nobody wants the purchases of his
   * holidays on the day after. A single moment that has passed when it is named counts all the same, for as long as `fireBase` says. Gives whether
   * the file lacks something that the next start has to know.
   */
  follow(workspaceId: string, issue: IssueRecord, look: ScheduleLook): boolean {
    const { id, when } = issue;
    const key = this.key(workspaceId, id);
    if (when === undefined && !this.#markers.has(key)) return false;
    const { title, whatHash } = issueAuditSnapshot(issue);
    const before = this.marks(workspaceId, id);
    const marker = { ...markerAt(before, when, look), title, whatHash };
    this.#markers.set(key, marker);
    const kept = ['schedule', 'isClosed', 'title', 'whatHash'] as const; // what counts of a closed one moves on with each scan
    return kept.some((field) => before[field] !== marker[field]);
  }

  /** What tells the next run of an Issue that starts runs. It may have changed since the last scan. */
  momentOf(workspaceId: string, { id, when }: Pick<IssueRecord, 'id' | 'when'>, now: number): ScheduleMoment {
    return {
      marks: markerAt(this.marks(workspaceId, id), when, { now, since: () => now, writtenAt: () => now, isClosed: false, isBack: false }),
      now,
    };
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
    for (const key of staleKeys) this.#remove(key);
    if (staleKeys.length > 0 || wasUnsure) await this.flush();
  }

  #remove(key: string): void {
    this.#markers.delete(key);
    this.#comparedWithRuns.delete(key);
  }

  async flush(): Promise<void> {
    const logFailure = (err: unknown) => this.#log.warn('schedule_marker.flush_failed', { err });
    await Promise.all(this.#files.map((file) => file.save().catch(logFailure)));
  }
}

/** The marker of an Issue that is as `look` finds it. */
function markerAt({ isClosed: wasClosed, ...marker }: ScheduleMarker, when: IssueRecord['when'], look: ScheduleLook): ScheduleMarker {
  const next = { ...marker, schedule: when === undefined ? marker.schedule : JSON.stringify(when) };
  if (look.isClosed) return { ...next, ...heldUntil(look.now, marker), isClosed: true };
  const isOther = marker.schedule !== undefined && marker.schedule !== next.schedule; // an older release has kept none
  if (when?.kind === 'at') {
    // Whatever kept it from being seen, it counts for as long as `fireBase` says, unless its owner had called it off by then.
    if (look.isBack && look.writtenAt() < (namedTime(when, 0) ?? 0)) return { ...next, ...heldUntil(look.now, marker) };
    if (wasClosed && !isOther) return { ...next, ...heldUntil(Math.max(look.writtenAt(), look.since()), marker) };
    return isOther ? { ...next, held: undefined, zone: undefined } : next;
  }
  const isNew = when?.kind === 'cron' && marker.fired === undefined && marker.held === undefined;
  if (wasClosed || look.isBack || isNew) return { ...next, ...heldUntil(look.since(), marker) };
  return isOther ? { ...next, ...heldUntil(Math.min(look.since(), waitingSince(marker, look.now)), marker) } : next;
}

/**
 * From when on the times of a changed schedule count where it was due by the one that the last scan has found: today's purchase may still wait for
 * its agent when its owner adds Thursdays to the plan, or has it buy at eight instead of nine.
 */
function waitingSince({ schedule = '', ...marks }: ScheduleMarker, now: number): number {
  const when = ifPossible(() => issueWhenSchema.parse(JSON.parse(schedule)));
  const due = when && nextIssueRun(when, { marks, now });
  if (!due || due > now) return Infinity;
  if (isFrequent(when, due)) return due - 1;
  const timezone = when.kind === 'cron' ? when.timezone : undefined; // in Tokyo, a new day begins while New York trades
  return (namedTime({ kind: 'cron', cron: '0 0 * * *', timezone }, due) ?? due) - 1;
}

/** What changes in a marker when no time up to this one counts. */
const heldUntil = (time: number, { held = time, since }: ScheduleMarker): ScheduleMarker => ({
  held: Math.max(held, time),
  since: since === undefined ? undefined : time,
});

const laterOf = (marker: ScheduleMarker | undefined, other: ScheduleMarker): ScheduleMarker =>
  marker === undefined ? other : { ...marker, fired: laterTime(marker.fired, other.fired), held: laterTime(marker.held, other.held) };

const laterTime = (a: number | undefined, b: number | undefined) => (a !== undefined && b !== undefined ? Math.max(a, b) : (a ?? b));

/** Older files have the time of the last run alone. */
function parseMarker(value: unknown): ScheduleMarker | undefined {
  const marker = filledMembers(markerSchema.parse(isRecord(value) ? value : { fired: value }));
  return Object.keys(marker).length > 0 ? marker : undefined;
}
