/*
 * Keeps an append-only record of turns as two kinds of events, a dispatch and a completion, tied
 * together by `taskId`. Writing goes through one private method that checks the event against the
 * schema, stores it and turns a failure into a warning. Reading starts from the list of dispatches
 * and looks up the newest completion of each, so an entry is put together anew at each query and
 * is not stored. A turn without a completion reads as running, and after a restart such turns can
 * be asked for separately.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { StructuredLogger } from '#src/core/logger.ts';
import { RecordLog, type Page, type PageRequest } from '#src/core/record-log.ts';
import { conversationTargetSchema, type ConversationDispatch } from '../conversation.ts';
import type { HeadlessTaskRecord, HeadlessTaskStatus } from '../headless/task-registry.ts';

const DEFAULT_PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 100;

const text = z.string();
/**
 * Lines of another `schemaVersion` fail to parse and are left out when the log is opened. Raising
 * the number therefore needs a schema that still reads the old lines.
 */
const event = { schemaVersion: z.literal(1), eventId: text, at: z.number(), taskId: text };
const session = { workspaceId: text, resumeId: text, agent: text };

/**
 * Zod drops keys that are not named here, so a field is kept on disk only once it is added to this
 * schema.
 */
const dispatchedSchema = z.object({
  ...event,
  type: z.literal('conversation.dispatched'),
  parentTaskId: text.optional(),
  source: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('human') }),
    z.object({ kind: z.literal('workspace'), workspaceId: text }),
    z.object({ kind: z.literal('session'), ...session }),
  ]),
  target: z.object(session),
  /** As it was asked for. */
  requestedTarget: conversationTargetSchema,
  resolution: z.object({ mode: z.enum(['exact', 'reconstructed']), reason: text.optional() }),
  prompt: z.object({ original: text, delivered: text, mode: z.enum(['plain', 'reconstruction']) }),
});

const completedSchema = z.object({
  ...event,
  type: z.literal('conversation.completed'),
  status: z.enum(['running', 'done', 'failed', 'interrupted']),
  assistantText: text.nullable(),
  durationMs: z.number().optional(),
  error: text.optional(),
});

/**
 * `type` picks the schema, so a line is checked against its own kind alone.
 */
const eventSchema = z.discriminatedUnion('type', [dispatchedSchema, completedSchema]);
type Dispatched = z.infer<typeof dispatchedSchema>;
type Completed = z.infer<typeof completedSchema>;

/** One turn: who asked whom for what, and what came of it. */
export interface ConversationEntry extends Pick<
  Dispatched,
  'taskId' | 'parentTaskId' | 'source' | 'target' | 'requestedTarget' | 'resolution' | 'prompt'
> {
  dispatchedAt: number;
  /**
   * Absent as long as no end is recorded.
   */
  completedAt?: number;
  status: HeadlessTaskStatus;
  /**
   * Null both while there is no end and when the run ended without a text; `status` tells the two
   * apart.
   */
  assistantText: string | null;
  durationMs?: number | undefined;
  error?: string | undefined;
}

interface ConversationLogOptions {
  path: string;
  log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;
  onProgress?: ((done: number) => void) | undefined;
}

type DispatchedTask = Pick<HeadlessTaskRecord, 'taskId' | 'parentTaskId' | 'wsId' | 'resumeId' | 'agent' | 'startedAt' | 'communication'>;

/** What people, workspaces and agents have asked of agents. Entries are never removed. */
export class AgentConversationLog {
  readonly #events: RecordLog<Dispatched | Completed>;
  readonly #log: Pick<StructuredLogger, 'warn' | 'tellOwner'>;

  private constructor(events: RecordLog<Dispatched | Completed>, log: Pick<StructuredLogger, 'warn' | 'tellOwner'>) {
    this.#events = events;
    this.#log = log;
  }

  static async open({ path, log, onProgress }: ConversationLogOptions): Promise<AgentConversationLog> {
    const events = await RecordLog.open<Dispatched | Completed>({
      path,
      // An unreadable line gives undefined instead of throwing, so it does not stop the opening.
      parse: (line) => eventSchema.safeParse(line).data,
      // The id belongs to the event, not the task: a dispatch and its completion share a `taskId`
      // and must not replace each other.
      id: ({ eventId }) => eventId,
      at: ({ at }) => at,
      // An event is in exactly one list. For run-1 the dispatch goes into 'asked' and its
      // completion into 'end run-1', which is how the end is found without a search.
      lists: ({ type, taskId }) => [type === 'conversation.dispatched' ? listNames.dispatched : listNames.end(taskId)],
      mode: 0o600,
      log,
      onProgress,
    });
    return new AgentConversationLog(events, log);
  }

  /** Never fails, like the next one: a run goes on without its record. */
  recordDispatch(task: DispatchedTask, conversation: ConversationDispatch): Promise<void> {
    const { taskId, parentTaskId, wsId: workspaceId, resumeId, agent, startedAt, communication } = task;
    const { source, requestedTarget, resolution, originalPrompt, deliveredPrompt, promptMode, subject } = conversation;
    // A reason is written for a reconstructed target alone. The workspace named in the resolution
    // is not kept, as the target is taken from the task.
    const { mode } = resolution;
    return this.#record({
      schemaVersion: 1,
      eventId: randomUUID(),
      type: 'conversation.dispatched',
      ...(communication && { communication }),
      at: startedAt,
      taskId,
      ...(parentTaskId && { parentTaskId }),
      source,
      target: { workspaceId, resumeId, agent },
      requestedTarget,
      resolution: { mode, ...(mode === 'reconstructed' && { reason: resolution.reason }) },
      prompt: { original: originalPrompt, delivered: deliveredPrompt, mode: promptMode },
      ...(subject && { subject }),
    });
  }

  recordCompletion({
    finishedAt,
    ...outcome
  }: Omit<Completed, 'schemaVersion' | 'eventId' | 'type' | 'at'> & { finishedAt: number }): Promise<void> {
    // `finishedAt` becomes the event's time, by which the newest end is chosen. A fresh id makes a
    // repeated completion a further event beside the earlier one.
    return this.#record({ schemaVersion: 1, eventId: randomUUID(), type: 'conversation.completed', at: finishedAt, ...outcome });
  }

  /** The newest first. */
  query({ page = 1, pageSize = DEFAULT_PAGE_SIZE }: PageRequest = {}): Page<ConversationEntry> {
    // Cut to a whole number and held between 1 and 100: 2.9 gives 2, 0 gives 1, 500 gives 100.
    const size = Math.min(MAX_PAGE_SIZE, Math.max(1, Math.trunc(pageSize)));
    const turns = this.#events.page(listNames.dispatched, { page: Math.trunc(page), pageSize: size });
    // The list holds dispatches alone, so the check narrows the type and drops nothing; the
    // entries stay in step with `total`. A page costs one lookup per turn, 100 at most.
    return { ...turns, entries: turns.entries.flatMap((turn) => (isDispatched(turn) ? entryOf(turn, this.#end(turn.taskId)) : [])) };
  }

  /** The turns of which no end is recorded. They were left by the last stop, so that they are among the newest. */
  unfinished(): Pick<ConversationEntry, 'taskId' | 'prompt'>[] {
    // An open turn older than the newest 200 is not found.
    const turns = this.#events.newest({ list: listNames.dispatched, limit: TURNS_TO_FIND_UNFINISHED });
    // Any recorded completion counts as an end here, whatever status it carries.
    return turns.flatMap((turn) => (isDispatched(turn) && this.#end(turn.taskId) === undefined ? turn : []));
  }

  close(): Promise<void> {
    return this.#events.close();
  }

  #end(taskId: string): Completed | undefined {
    // With several completions of one task the one with the latest time counts.
    const [end] = this.#events.newest({ list: listNames.end(taskId), limit: 1 });
    return end === undefined || isDispatched(end) ? undefined : end;
  }

  async #record(line: Dispatched | Completed): Promise<void> {
    // The parse is inside the `try` as well, so an event that does not fit the schema ends in the
    // warning like a failed write, and the caller's promise still resolves.
    try {
      await this.#events.put(eventSchema.parse(line)); // a source may say more than is kept
    } catch (err) {
      // Names the task and the kind of event, but leaves the prompt and the answer out of the
      // fields it passes.
      this.#log.warn('agent_conversation_log.append_failed', { taskId: line.taskId, type: line.type, err });
    }
  }
}

const TURNS_TO_FIND_UNFINISHED = 200;
const listNames = {
  dispatched: 'asked',
  end: (taskId: string) => `end ${taskId}`,
};
const isDispatched = (line: Dispatched | Completed): line is Dispatched => line.type === 'conversation.dispatched';

function entryOf(
  { at, taskId, parentTaskId, source, target, requestedTarget, resolution, prompt }: Dispatched,
  end?: Completed,
): ConversationEntry {
  // Optional fields are left out rather than set to undefined. Without an end the entry has status
  // 'running', `assistantText` null and no `completedAt`; an end at 7 with status 'failed' gives
  // `completedAt` 7 and that status.
  return {
    taskId,
    ...(parentTaskId !== undefined && { parentTaskId }),
    dispatchedAt: at,
    ...(end && { completedAt: end.at }),
    status: end?.status ?? 'running',
    source,
    target,
    requestedTarget,
    resolution,
    prompt,
    assistantText: end?.assistantText ?? null,
    ...(end?.durationMs !== undefined && { durationMs: end.durationMs }),
    ...(end?.error !== undefined && { error: end.error }),
  };
}
