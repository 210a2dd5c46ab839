import { randomUUID } from 'node:crypto';
import { turn } from '@corvask/base/turns.ts';
import { importOlderList } from './older-list.ts';
import type { StructuredLogger } from './logger.ts';
import {
  artifactMatches,
  artifactOriginsMatch,
  MAX_MUTATION_FIELDS,
  mergeProvenanceMutation,
  recordSchema,
  type ArtifactRef,
  type ProvenanceAction,
  type ProvenanceOrigin,
  type ProvenanceRecord,
  type TradeDecision,
} from './provenance.ts';
import { RecordLog, type ListPage } from './record-log.ts';

/** The window within which repeated updates by one actor count as one. */
export const ACTIVITY_UPDATE_COALESCE_MS = 900_000;

const MAX_LISTED_TRADES = 50;

export type ProvenanceInput = Omit<ProvenanceRecord, 'id'> & { id?: string | undefined };

export interface ProvenanceQuery {
  artifact?: ArtifactRef | undefined;
  action?: ProvenanceAction | undefined;
  resumeId?: string | undefined;
}

/** Who produced or sent each artifact. A write that fails is logged, and the next one carries it. */
export class ArtifactProvenanceStore {
  readonly #records: RecordLog<ProvenanceRecord>;
  readonly #logger: StructuredLogger;

  private constructor(records: RecordLog<ProvenanceRecord>, logger: StructuredLogger) {
    this.#records = records;
    this.#logger = logger;
  }

  /** `path` is where older releases had all records in one file. */
  static async load(path: string, logger: StructuredLogger, onProgress?: (done: number) => void): Promise<ArtifactProvenanceStore> {
    const records = await RecordLog.open<ProvenanceRecord>({
      path: `${path}l`,
      parse,
      id: ({ id }) => id,
      at: ({ at }) => at,
      lists: listsOf,
      indexVersion: 2,
      mode: 0o600,
      log: logger,
      onProgress,
    });
    await importOlderList({ path, key: 'records', convert: parse, into: records, log: logger, onProgress });
    return new ArtifactProvenanceStore(records, logger);
  }

  /**
   * Gives the record that now stands for the act: the one with the same fingerprint, the earlier one that took it in
   * within `coalesceWithinMs`, or a new one. Throws when the input is invalid.
   */
  async append(input: ProvenanceInput, { coalesceWithinMs = 0 }: { coalesceWithinMs?: number } = {}): Promise<ProvenanceRecord> {
    const candidate = recordSchema.parse({ ...input, id: input.id ?? randomUUID() });
    const [known] =
      candidate.fingerprint === undefined ? [] : this.#records.newest({ list: listNames.fingerprint(candidate.fingerprint), limit: 1 });
    if (known !== undefined) return known;
    const earlier = coalesceWithinMs > 0 ? this.latest({ artifact: candidate.artifact }) : null;
    const record = (earlier && foldLater(earlier, candidate, coalesceWithinMs)) ?? candidate;
    await this.#records.put(record).catch((err: unknown) => this.#logger.warn('provenance_store.flush_failed', { err }));
    return record;
  }

  /** Newest first; equal times keep the order of appending. */
  list({ limit, ...query }: ProvenanceQuery & { limit: number }): ProvenanceRecord[] {
    const { list, isWanted } = selectionOf(query);
    return oldestFirst(this.#records.pageOf({ list, limit, isWanted }).items);
  }

  /** Part of the acts on an artifact; `before` is the id of the record after which the list goes on. */
  pageOf(query: ProvenanceQuery & { artifact: ArtifactRef; before?: string | undefined; limit: number }): ListPage<ProvenanceRecord> {
    return this.#records.pageOf({ ...selectionOf(query), before: query.before, limit: query.limit });
  }

  /** In the same order. */
  async all(query: ProvenanceQuery & { artifact: ArtifactRef }): Promise<ProvenanceRecord[]> {
    const { list, isWanted } = selectionOf(query);
    const records: ProvenanceRecord[] = [];
    for (const record of this.#records.each(list)) {
      await turn(); // a busy Issue has tens of thousands
      if (isWanted(record)) records.push(record);
    }
    return oldestFirst(records);
  }

  /** The trades that an agent has last decided on in a run, or in a Session, which is named by its `resumeId`. */
  tradeDecisionsOf(id: string): TradeDecision[] {
    const records = this.#records.newest({ list: listNames.trades(id), limit: MAX_LISTED_TRADES });
    return records.flatMap(({ artifact }) => {
      return artifact.kind === 'trade-decision' ? [{ accountId: artifact.accountId, decisionId: artifact.decisionId }] : [];
    });
  }

  latest(query: ProvenanceQuery = {}): ProvenanceRecord | null {
    return this.list({ ...query, limit: 1 })[0] ?? null;
  }

  close(): Promise<void> {
    return this.#records.close();
  }
}

const oldestFirst = (newestFirst: ProvenanceRecord[]): ProvenanceRecord[] => newestFirst.toReversed().toSorted((a, b) => b.at - a.at);

/** The shortest list that has all of them, and which of it are meant. */
const selectionOf = ({ artifact, action, resumeId }: ProvenanceQuery) => ({
  list: artifact ? listNames.artifact(artifact, action) : resumeId ? listNames.session(resumeId) : action,
  isWanted: (record: ProvenanceRecord): boolean =>
    (artifact === undefined || artifactMatches(record.artifact, artifact)) &&
    (action === undefined || record.action === action) &&
    (resumeId === undefined || (record.origin.kind === 'session' && record.origin.resumeId === resumeId)),
});

const listNames = {
  fingerprint: (fingerprint: string) => `act ${fingerprint}`,
  session: (resumeId: string) => `by ${resumeId}`,
  trades: (runOrSession: string) => `trades of ${runOrSession}`,
  /** All revisions of a report are one artifact. */
  artifact: (artifact: ArtifactRef, action = 'any') =>
    `${action} ${JSON.stringify({ ...artifact, revision: undefined }, Object.keys(artifact).toSorted())}`,
};

const listsOf = ({ artifact, action, origin, fingerprint }: ProvenanceRecord): string[] => [
  action,
  listNames.artifact(artifact),
  listNames.artifact(artifact, action),
  ...(origin.kind === 'session' ? [listNames.session(origin.resumeId)] : []),
  ...(artifact.kind === 'trade-decision' ? actorsOf(origin).map(listNames.trades) : []),
  ...(fingerprint === undefined ? [] : [listNames.fingerprint(fingerprint)]),
];

/** The ids of the Session and of the run in which something was done. */
const actorsOf = (origin: ProvenanceOrigin): string[] =>
  origin.kind === 'session' ? [origin.resumeId, ...(origin.execution?.kind === 'headless' ? [origin.execution.taskId] : [])] : [];

const parse = (row: unknown) => recordSchema.safeParse(row).data;

/** An earlier record with a later act folded into it, where both are one piece of work. */
function foldLater(earlier: ProvenanceRecord, later: ProvenanceRecord, withinMs: number): ProvenanceRecord | undefined {
  const age = later.at - earlier.at;
  if (earlier.action !== later.action || !artifactOriginsMatch(earlier.origin, later.origin) || age < 0 || age > withinMs) return undefined;
  if (later.mutation === undefined) return { ...earlier, at: later.at };
  const { mutation: _, ...rest } = earlier;
  const merged = mergeProvenanceMutation(earlier.mutation, later.mutation);
  if (merged.fields.length > MAX_MUTATION_FIELDS) return undefined;
  return { ...rest, at: later.at, ...(merged.fields.length > 0 && { mutation: merged }) };
}
