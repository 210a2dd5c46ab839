import * as z from 'zod';

const text = z.string().min(1);

/** A Session that acted, with the execution it acted in. */
export const sessionOriginSchema = z.object({
  kind: z.literal('session'),
  workspaceId: text,
  resumeId: text,
  agent: text,
  execution: z
    .discriminatedUnion('kind', [
      z.object({ kind: z.literal('headless'), taskId: text }),
      z.object({ kind: z.literal('interactive'), sessionRecordId: text }),
    ])
    .optional(),
});
export type SessionOrigin = z.infer<typeof sessionOriginSchema>;

const originSchema = z.discriminatedUnion('kind', [
  sessionOriginSchema,
  z.object({ kind: z.literal('human') }),
  z.object({ kind: z.literal('external'), system: text }),
  z.object({ kind: z.literal('unknown'), reason: text }),
]);
export type ProvenanceOrigin = z.infer<typeof originSchema>;

export const artifactRefSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('inbox'), inboxEntryId: text }),
  z.object({ kind: z.literal('issue'), workspaceId: text, issueId: text }),
  z.object({ kind: z.literal('report'), workspaceId: text, path: text, revision: text.optional() }),
  z.object({ kind: z.literal('trade-decision'), accountId: text, decisionId: text }),
]);
export type ArtifactRef = z.infer<typeof artifactRefSchema>;
/** A commit to an account's ledger. */
export type TradeDecision = Omit<Extract<ArtifactRef, { kind: 'trade-decision' }>, 'kind'>;

export const provenanceActions = ['created', 'updated', 'commented', 'sent', 'decided', 'reconstructed'] as const;
export type ProvenanceAction = (typeof provenanceActions)[number];

export const MAX_MUTATION_FIELDS = 24;
const valueSchema = z.string().max(1000).optional();
const mutationSchema = z.object({
  fields: z
    .array(z.object({ field: z.string().min(1).max(64), before: valueSchema, after: valueSchema }))
    .min(1)
    .max(MAX_MUTATION_FIELDS),
});
/** The field changes of an "updated" act. */
export type ProvenanceMutation = z.infer<typeof mutationSchema>;

/** Who made, changed or sent an artifact, and when. */
export const recordSchema = z.object({
  id: text,
  artifact: artifactRefSchema,
  action: z.enum(provenanceActions),
  origin: originSchema,
  /** Epoch milliseconds; moves forward when later acts are folded into this record. */
  at: z.number(),
  /** The caller's key of the act: there is one record for each. */
  fingerprint: text.optional(),
  mutation: mutationSchema.optional(),
});
export type ProvenanceRecord = z.infer<typeof recordSchema>;

/** The changes of both, as one: the earliest `before` and the latest `after` of each field, without those that went back. */
export function mergeProvenanceMutation(earlier: ProvenanceMutation | undefined, later: ProvenanceMutation): ProvenanceMutation {
  const changes = new Map((earlier?.fields ?? []).map((change) => [change.field, { ...change }]));
  for (const change of later.fields) {
    const known = changes.get(change.field);
    const merged = { ...(known ?? change) };
    delete merged.after;
    if (change.after !== undefined) merged.after = change.after;
    if (merged.before !== undefined && merged.before === merged.after) changes.delete(change.field);
    else changes.set(change.field, merged);
  }
  return { fields: [...changes.values()] };
}

/** Whether two acts are those of one actor in one execution. */
export function artifactOriginsMatch(a: ProvenanceOrigin, b: ProvenanceOrigin): boolean {
  if (a.kind === 'session' && b.kind === 'session') {
    return a.workspaceId === b.workspaceId && a.resumeId === b.resumeId && a.agent === b.agent && executionKey(a) === executionKey(b);
  }
  if (a.kind === 'external' && b.kind === 'external') return a.system === b.system;
  if (a.kind === 'unknown' && b.kind === 'unknown') return a.reason === b.reason;
  return a.kind === 'human' && b.kind === 'human';
}

function executionKey({ execution }: SessionOrigin): string | undefined {
  return execution && `${execution.kind} ${execution.kind === 'headless' ? execution.taskId : execution.sessionRecordId}`;
}

/** Whether a stored artifact is the one asked for; a report without a revision stands for all of them. */
export function artifactMatches(stored: ArtifactRef, query: ArtifactRef): boolean {
  return Object.entries(query).every(([key, value]) => value === undefined || stored[key as keyof ArtifactRef] === value);
}

/** The caller of a tool, as the server resolved it. */
export interface ToolCaller {
  kind: 'headless' | 'interactive' | 'manual';
  runId?: string | undefined;
  sessionId?: string | undefined;
  resumeId?: string | undefined;
  agent?: string | undefined;
}

export function sessionOriginFromInboxOrigin(workspaceId: string, caller: ToolCaller | undefined): SessionOrigin | null {
  if (!caller?.resumeId || !caller.agent) return null;
  const { kind, runId, sessionId, resumeId, agent } = caller;
  const origin: SessionOrigin = { kind: 'session', workspaceId, resumeId, agent };
  if (kind === 'headless' && runId) origin.execution = { kind, taskId: runId };
  if (kind === 'interactive' && sessionId) origin.execution = { kind, sessionRecordId: sessionId };
  return origin;
}
