import { randomUUID } from 'node:crypto';
import type { StructuredLogger } from './logger.ts';
import {
  artifactMatches,
  artifactOriginsMatch,
  MAX_MUTATION_FIELDS,
  mergeProvenanceMutation,
  recordSchema,
  type ArtifactRef,
  type ProvenanceAction,
  type ProvenanceRecord,
} from './provenance.ts';
import { RecordFile } from './record-file.ts';

/** The window within which repeated updates by one actor count as one. */
export const ACTIVITY_UPDATE_COALESCE_MS = 900_000;

export type ProvenanceInput = Omit<ProvenanceRecord, 'id'> & { id?: string | undefined };

export interface ProvenanceQuery {
  artifact?: ArtifactRef | undefined;
  action?: ProvenanceAction | undefined;
  resumeId?: string | undefined;
}

/** Who produced or sent each artifact, as an append-only list. Callers get the stored records themselves and never change them. */
export class ArtifactProvenanceStore {
  readonly #file: RecordFile<ProvenanceRecord>;
  readonly #byFingerprint = new Map<string, ProvenanceRecord>();

  private constructor(file: RecordFile<ProvenanceRecord>) {
    this.#file = file;
    for (const record of file.records) this.#remember(record);
  }

  #remember(record: ProvenanceRecord): void {
    if (record.fingerprint !== undefined) this.#byFingerprint.set(record.fingerprint, record);
  }

  static async load(path: string, logger: StructuredLogger): Promise<ArtifactProvenanceStore> {
    return new ArtifactProvenanceStore(
      await RecordFile.open({ path, name: 'provenance_store', logger, version: 1, key: 'records', parse, mode: 0o600 }),
    );
  }

  /**
   * Gives the record that now stands for the act: the one with the same fingerprint, the earlier one that took it in
   * within `coalesceWithinMs`, or a new one. Throws when the input is invalid.
   */
  async append(input: ProvenanceInput, { coalesceWithinMs = 0 }: { coalesceWithinMs?: number } = {}): Promise<ProvenanceRecord> {
    const candidate = recordSchema.parse({ ...input, id: input.id ?? randomUUID() });
    const known = this.#byFingerprint.get(candidate.fingerprint ?? '');
    if (known !== undefined) return known;
    if (coalesceWithinMs > 0) {
      const earlier = this.latest({ artifact: candidate.artifact });
      if (earlier !== null && takesIn(earlier, candidate, coalesceWithinMs)) {
        await this.#file.save(earlier);
        return earlier;
      }
    }
    this.#remember(candidate);
    await this.#file.add(candidate);
    return candidate;
  }

  /** Newest first; equal times keep the order of appending. */
  list({ artifact, action, resumeId, limit = 0 }: ProvenanceQuery & { limit?: number | undefined } = {}): ProvenanceRecord[] {
    const found = this.#file.records
      .filter(
        (record) =>
          (artifact === undefined || artifactMatches(record.artifact, artifact)) &&
          (action === undefined || record.action === action) &&
          (resumeId === undefined || (record.origin.kind === 'session' && record.origin.resumeId === resumeId)),
      )
      .toSorted((a, b) => b.at - a.at);
    return limit > 0 ? found.slice(0, limit) : found;
  }

  latest(query: ProvenanceQuery = {}): ProvenanceRecord | null {
    return this.list(query)[0] ?? null;
  }
}

const parse = (row: unknown) => recordSchema.safeParse(row).data;

/** Folds a later act into an earlier record where both are one piece of work; false leaves the record as it was. */
function takesIn(earlier: ProvenanceRecord, later: ProvenanceRecord, withinMs: number): boolean {
  const age = later.at - earlier.at;
  if (earlier.action !== later.action || !artifactOriginsMatch(earlier.origin, later.origin) || age < 0 || age > withinMs) return false;
  if (later.mutation !== undefined) {
    const merged = mergeProvenanceMutation(earlier.mutation, later.mutation);
    if (merged.fields.length > MAX_MUTATION_FIELDS) return false;
    if (merged.fields.length > 0) earlier.mutation = merged;
    else delete earlier.mutation;
  }
  earlier.at = later.at;
  return true;
}
