// Where the Markdown files of workspaces mention what the owner follows.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { foreignWork } from '#src/core/foreign-work.ts';
import type { WorkspaceRegistry } from './lifecycle/workspace-registry.ts';
import { linkKey, type Backlink, type FoundLinks } from './link-scan.ts';

const FRESH_MS = 30_000;
/** A look through very many files keeps for longer. */
const MOST_OF_TIME = 0.05;
const LIMIT_MS = 60_000;

export class Backlinks {
  readonly #found: FoundLinks;

  constructor(found: FoundLinks) {
    this.#found = found;
  }

  count(name: string): number {
    return this.#found.places.get(linkKey(name))?.length ?? 0;
  }

  /** The notes that mention a name, at most so many of them. */
  of(name: string, most = Infinity): Backlink[] {
    const { notes, places } = this.#found;
    return Array.from(places.get(linkKey(name))?.subarray(0, Math.min(most, notes.length)) ?? []).flatMap((place) => notes[place] ?? []);
  }
}

interface Look {
  names: ReadonlySet<string>;
  links: Backlinks;
  tookMs: number;
  freshUntil: number;
}

interface BacklinkOptions {
  clock?: Pick<Clock, 'elapsed'>;
  /** Who has just written a note wants to find it: a look that takes no longer than this is made for each call. */
  patienceMs?: number;
}

/** Gives what the last look for these names has found, and looks again in the background when that is a while ago. */
export function createBacklinks(registry: Pick<WorkspaceRegistry, 'list'>, { clock = systemClock, patienceMs = 0 }: BacklinkOptions = {}) {
  let latest: Look = { names: new Set(), links: new Backlinks({ notes: [], places: new Map() }), tookMs: 0, freshUntil: Infinity };
  let looking: { names: ReadonlySet<string>; links: Promise<Backlinks> } | undefined;

  async function look(names: ReadonlySet<string>): Promise<Backlinks> {
    const began = clock.elapsed();
    const workspaces = registry.list().map(({ id, tag, dir }) => ({ id, tag, dir }));
    const links = new Backlinks(await foreignWork('scanLinks', { workspaces, names }, { limitMs: LIMIT_MS }));
    const now = clock.elapsed();
    const tookMs = now - began;
    latest = { names, links, tookMs, freshUntil: now + Math.max(FRESH_MS, tookMs / MOST_OF_TIME) };
    return links;
  }

  function lookOnce(names: ReadonlySet<string>): Promise<Backlinks> {
    if (looking !== undefined && names.isSubsetOf(looking.names)) return looking.links;
    const mine = { names, links: look(names).finally(() => (looking = looking === mine ? undefined : looking)) };
    looking = mine;
    return mine.links;
  }

  return async (wanted: readonly string[]): Promise<Backlinks> => {
    const names = new Set(wanted.map(linkKey));
    if (!names.isSubsetOf(latest.names) || latest.tookMs < patienceMs) return lookOnce(names);
    if (clock.elapsed() >= latest.freshUntil) lookOnce(names).catch(() => undefined);
    return latest.links;
  };
}
