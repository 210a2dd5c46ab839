// Where the Markdown files of workspaces mention what the owner follows.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { foreignWork } from '#src/core/foreign-work.ts';
import type { WorkspaceRegistry } from './lifecycle/workspace-registry.ts';
import { linkKey, type EntityBacklink, type LinkIndex } from './link-scan.ts';

const TTL_MS = 30_000;
/** Scans take at most this part of the time: the result of a slow one is used for longer. */
const MAX_TIME_SHARE = 0.05;
const LIMIT_MS = 60_000;

export class Backlinks {
  readonly #links: LinkIndex;

  constructor(links: LinkIndex) {
    this.#links = links;
  }

  count(name: string): number {
    return this.#links.places.get(linkKey(name))?.length ?? 0;
  }

  /** The notes that mention a name, at most so many of them. */
  of(name: string, maxNotes = Infinity): EntityBacklink[] {
    const { notes, places } = this.#links;
    return Array.from(places.get(linkKey(name))?.subarray(0, Math.min(maxNotes, notes.length)) ?? []).flatMap(
      (place) => notes[place] ?? [],
    );
  }
}

interface LinkLookup {
  names: ReadonlySet<string>;
  links: Backlinks;
  tookMs: number;
  freshUntil: number;
}

interface BacklinkOptions {
  clock?: Pick<Clock, 'elapsed'>;
  /** Scans that take less than this are made for each call, so that a new note appears at once. */
  quickScanMs?: number;
}

/** Gives the result of the latest scan for these names, and scans again in the background once it is out of date. */
export function createBacklinks(registry: Pick<WorkspaceRegistry, 'list'>, { clock = systemClock, quickScanMs = 0 }: BacklinkOptions = {}) {
  let latest: LinkLookup = { names: new Set(), links: new Backlinks({ notes: [], places: new Map() }), tookMs: 0, freshUntil: Infinity };
  let inflight: { names: ReadonlySet<string>; links: Promise<Backlinks> } | undefined;

  async function scanUncached(names: ReadonlySet<string>): Promise<Backlinks> {
    const began = clock.elapsed();
    const workspaces = registry.list().map(({ id, tag, dir }) => ({ id, tag, dir }));
    const links = new Backlinks(await foreignWork('scanLinks', { workspaces, names }, { limitMs: LIMIT_MS }));
    const now = clock.elapsed();
    const tookMs = now - began;
    latest = { names, links, tookMs, freshUntil: now + Math.max(TTL_MS, tookMs / MAX_TIME_SHARE) };
    return links;
  }

  function scanNotesOnce(names: ReadonlySet<string>): Promise<Backlinks> {
    if (inflight !== undefined && names.isSubsetOf(inflight.names)) return inflight.links;
    const scan = { names, links: scanUncached(names).finally(() => (inflight = inflight === scan ? undefined : inflight)) };
    inflight = scan;
    return scan.links;
  }

  return async (titles: readonly string[]): Promise<Backlinks> => {
    const names = new Set(titles.map(linkKey));
    if (!names.isSubsetOf(latest.names) || latest.tookMs < quickScanMs) return scanNotesOnce(names);
    if (clock.elapsed() >= latest.freshUntil) scanNotesOnce(names).catch(() => undefined);
    return latest.links;
  };
}
