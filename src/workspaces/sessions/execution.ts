// One run of an agent in a Session, on whichever surface: who asked for it, what it runs with, and what became of it.
import * as z from 'zod';
import type { SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';

const MAX_RECORD_TEXT = 256;
const text = z.string().trim().min(1).max(MAX_RECORD_TEXT);

/** Makes a text fit for a record: a file that holds a longer or an empty one could not be read again. */
export const toRecordText = (value: string): string | undefined => value.trim().slice(0, MAX_RECORD_TEXT).trim() || undefined;

/** Adds a sentence that is kept whole, whatever it follows. */
export const withAdvice = (reason: string, advice: string | undefined): string =>
  advice === undefined ? reason : `${reason.slice(0, MAX_RECORD_TEXT - advice.length - 1).trim()} ${advice}`;

/** What an agent in a terminal was last said to be doing, for those who ask whether it has had its prompt. */
export const PROMPT_SHOWN = 'shows its prompt';
export const REFUSED_TO_START = 'refused to start';

/** Who asked for an execution, or acted on one. */
export const executionOriginSchema = z.strictObject({
  kind: z.enum(['user', 'issue', 'schedule', 'connector', 'session', 'system']),
  /** The way it came in, such as "session-resume". */
  entry: text,
  workspaceId: text.optional(),
  resumeId: text.optional(),
  taskId: text.optional(),
  issueId: text.optional(),
  connectorId: text.optional(),
});

export const executionRequestSchema = z.strictObject({
  workspaceId: text,
  /** The Session's durable identity. At most one execution is live for each. */
  resumeId: text,
  /** The Session's row in the roster. */
  recordId: text,
  agent: text,
  /** The headless task that this execution serves. */
  taskId: text.optional(),
  surface: z.enum(['terminal', 'webpi', 'headless']),
  intent: z.enum(['fresh', 'resume', 'reconfigure', 'handoff', 'probe']),
  origin: executionOriginSchema,
  configuration: z.strictObject({
    credentialSource: text,
    credentialSlug: text.optional(),
    model: text.optional(),
    effort: text.optional(),
  }),
});

const phase = z.enum(['starting', 'running', 'stopping', 'ended', 'failed', 'interrupted']);

export const executionRecordSchema = executionRequestSchema.extend({
  executionId: text,
  phase,
  requestedAt: z.number(),
  startedAt: z.number().optional(),
  finishedAt: z.number().optional(),
  pid: z.int().positive().optional(),
  /** What the agent was last said to be doing. */
  activity: text.optional(),
  /** Of the latest change that had one. */
  reason: text.optional(),
  /** The first interrupt. */
  interruption: z.strictObject({ requestedAt: z.number(), actor: executionOriginSchema, reason: text }).optional(),
  /** Why the end of the process could not be confirmed. */
  stopError: z.string().optional(),
  events: z.array(z.strictObject({ phase, at: z.number(), reason: text.optional(), activity: text.optional() })),
});

export type ExecutionOrigin = z.infer<typeof executionOriginSchema>;
export type SessionExecutionRequest = z.infer<typeof executionRequestSchema>;
export type SessionExecutionRecord = z.infer<typeof executionRecordSchema>;
export type ExecutionPhase = SessionExecutionRecord['phase'];

/** Whether the execution is over. */
export const isFinished = ({ phase: current }: Pick<SessionExecutionRecord, 'phase'>): boolean =>
  current === 'ended' || current === 'failed' || current === 'interrupted';

const BUSY: ReadonlySet<string | undefined> = new Set(['working', 'compacting', 'retrying']);

/**
 * Whether an agent is working, for every view that shows it. A chat reports it, and a background run works until it ends. For a
 * terminal it is unknown and counts as no.
 */
export const isAtWork = (execution: Pick<SessionExecutionRecord, 'phase' | 'surface' | 'activity'> | null): boolean =>
  execution?.phase === 'running' && (execution.surface === 'headless' || BUSY.has(execution.activity));

/**
 * Whether the agent of a live execution may still go on by itself with what it has begun, such as once its owner has answered it. Undefined in a
 * terminal, where it is unknown.
 */
export const mayGoOn = (execution: Pick<SessionExecutionRecord, 'surface' | 'activity'> | null): boolean | undefined => {
  if (execution?.surface === 'terminal') return undefined;
  return execution !== null && (execution.surface === 'headless' || execution.activity !== 'idle');
};

/** The AI configuration of a launch, as its request tells it. */
export function executionConfiguration(binding: SessionRuntimeBinding | undefined): SessionExecutionRequest['configuration'] {
  const { credential = { source: 'native' as const }, model = '', reasoningEffort: effort } = binding ?? {};
  return {
    credentialSource: credential.source,
    ...(credential.source === 'vault' && { credentialSlug: credential.credentialSlug }),
    ...(toRecordText(model) !== undefined && { model: toRecordText(model) }),
    ...(effort !== undefined && { effort }),
  };
}
