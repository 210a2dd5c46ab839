import { randomUUID } from 'node:crypto';
import { JsonLinesWriter, readJsonLines } from '@corvask/base/json-lines.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import type { Page, PageRequest } from '#src/core/event-log-page.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { conversationTargetSchema, type ConversationDispatch } from '../conversation.ts';
import type { HeadlessTaskRecord, HeadlessTaskStatus } from '../headless/task-registry.ts';

const DEFAULT_PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 100;

const text = z.string();
const event = { schemaVersion: z.literal(1), eventId: text, at: z.number(), taskId: text };
const session = { workspaceId: text, resumeId: text, agent: text };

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

const eventSchema = z.discriminatedUnion('type', [dispatchedSchema, completedSchema]);
type Dispatched = z.infer<typeof dispatchedSchema>;
type Completed = z.infer<typeof completedSchema>;

/** One turn: who asked whom for what, and what came of it. */
export interface ConversationEntry extends Pick<
  Dispatched,
  'taskId' | 'parentTaskId' | 'source' | 'target' | 'requestedTarget' | 'resolution' | 'prompt'
> {
  dispatchedAt: number;
  completedAt?: number;
  status: HeadlessTaskStatus;
  assistantText: string | null;
  durationMs?: number | undefined;
  error?: string | undefined;
}

type DispatchedTask = Pick<HeadlessTaskRecord, 'taskId' | 'parentTaskId' | 'wsId' | 'resumeId' | 'agent' | 'startedAt' | 'communication'>;

/** What people, workspaces and agents have asked of agents. Nothing leaves it. */
export class AgentConversationLog {
  readonly #writer: JsonLinesWriter;
  readonly #log: Pick<StructuredLogger, 'warn'>;
  /** Around each line and the first reading, so that no event is missed or counted twice. */
  readonly #steps = new WriteQueue();
  #dispatched: Dispatched[] | undefined;
  readonly #completed = new Map<string, Completed>();

  constructor({ path, log }: { path: string; log: Pick<StructuredLogger, 'warn'> }) {
    this.#writer = new JsonLinesWriter(path, { mode: 0o600 });
    this.#log = log;
  }

  /** Never fails, like the next one: a run goes on without its record. */
  recordDispatch(task: DispatchedTask, conversation: ConversationDispatch): Promise<void> {
    const { taskId, parentTaskId, wsId: workspaceId, resumeId, agent, startedAt, communication } = task;
    const { source, requestedTarget, resolution, originalPrompt, deliveredPrompt, promptMode, subject } = conversation;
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
    return this.#record({ schemaVersion: 1, eventId: randomUUID(), type: 'conversation.completed', at: finishedAt, ...outcome });
  }

  /** The newest first. */
  query({ page = 1, pageSize = DEFAULT_PAGE_SIZE }: PageRequest = {}): Promise<Page<ConversationEntry>> {
    return this.#steps.run(async () => {
      const dispatched = (this.#dispatched ??= await this.#read()).toSorted((a, b) => b.at - a.at);
      const number = Math.max(1, Math.trunc(page));
      const size = Math.min(MAX_PAGE_SIZE, Math.max(1, Math.trunc(pageSize)));
      return {
        entries: dispatched.slice((number - 1) * size, number * size).map((turn) => entryOf(turn, this.#completed.get(turn.taskId))),
        total: dispatched.length,
        page: number,
        pageSize: size,
        totalPages: Math.max(1, Math.ceil(dispatched.length / size)),
      };
    });
  }

  /** The turns of which no end is recorded. */
  unfinished(): Promise<string[]> {
    return this.#steps.run(async () => {
      const dispatched = (this.#dispatched ??= await this.#read());
      return dispatched.flatMap(({ taskId }) => (this.#completed.has(taskId) ? [] : [taskId]));
    });
  }

  #record(line: Dispatched | Completed): Promise<void> {
    return this.#steps.run(async () => {
      try {
        await this.#writer.append(line);
        if (this.#dispatched !== undefined) this.#take(line, this.#dispatched);
      } catch (err) {
        this.#log.warn('agent_conversation_log.append_failed', { taskId: line.taskId, type: line.type, err });
      }
    });
  }

  async #read(): Promise<Dispatched[]> {
    const dispatched: Dispatched[] = [];
    this.#completed.clear();
    for await (const line of readJsonLines(this.#writer.path)) this.#take(line, dispatched);
    return dispatched;
  }

  /** What it does not know is left out. */
  #take(line: unknown, dispatched: Dispatched[]): void {
    const { data } = eventSchema.safeParse(line);
    if (data?.type === 'conversation.dispatched') dispatched.push(data);
    else if (data !== undefined) this.#completed.set(data.taskId, data);
  }
}

function entryOf(
  { at, taskId, parentTaskId, source, target, requestedTarget, resolution, prompt }: Dispatched,
  end?: Completed,
): ConversationEntry {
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
