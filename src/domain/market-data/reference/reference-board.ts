/** A finished view of a market, as agents and the interface read it. What it holds besides `meta` is the board's own. */
export interface ReferenceBoard {
  meta: BoardMeta;
  [member: string]: unknown;
}

export interface BoardMeta {
  /** Who supplied the data. */
  provider: string;
  /** When the board was made, ISO-8601. */
  asOf: string;
  /** Whether the hub made it or this runtime. */
  origin?: 'hub' | 'local';
  /** When the copy that is served was stored. */
  cachedAt?: string;
  /** The copy is older than it should be, since no newer one could be had. */
  stale?: true;
}
