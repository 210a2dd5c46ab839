import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { redact } from '@corvask/base/redact.ts';
import { RecordFile } from '../../core/record-file.ts';
import {
  dispatchCommunicationSchema,
  type DispatchCommunication,
  type InquiryRecord,
  type InquirySubject,
  type IssueRunTrigger,
} from '../dispatch-communication.ts';
import { progressChanged, type HeadlessTurnProgress } from './run-progress.ts';
import type { StructuredLogger } from '../../core/logger.ts';

export type HeadlessTaskStatus = 'running' | 'done' | 'failed' | 'interrupted';

/** What a run is created with. */
export interface HeadlessTaskInput {
  communication?: DispatchCommunication | undefined;
  /** The durable Session identity that the run executes as. */
  resumeId: string;
  /** The previous task of the same resumed conversation. */
  parentTaskId?: string | undefined;
  wsId: string;
  agent: string;
  model?: string | undefined;
  effort?: string | undefined;
  prompt: string;
  startedAt: number;
  trigger?: IssueRunTrigger | undefined;
  inquiry?: InquiryRecord | undefined;
  /** In milliseconds; null for an Issue run without a limit. */
  timeoutMs?: number | null | undefined;
}

/** What is known once a run has ended; a field given as undefined is cleared. */
export interface HeadlessCompletion {
  status?: HeadlessTaskStatus | undefined;
  finishedAt?: number | undefined;
  durationMs?: number | undefined;
  processStarted?: boolean | undefined;
  launchErrorCode?: 'executable_not_found' | 'spawn_failed' | 'unsupported_windows_batch_shim' | undefined;
  exitCode?: number | null | undefined;
  signal?: string | null | undefined;
  killed?: boolean | undefined;
  /** Of a run that was interrupted on request; absent when the runtime stopped under it. */
  interruptionReason?: string | undefined;
  error?: string | undefined;
  output?:
    | { hasAssistantReply: boolean; assistantPreview?: string | undefined; blockCount: number; toolCalls: number; toolFailures: number }
    | undefined;
}

/** The final answer on its way to the owner's chat. */
export interface TerminalDelivery {
  message: unknown;
  state: 'pending' | 'accepted' | 'uncertain' | 'closed';
  error?: string | undefined;
}

/** One headless run of an agent. */
export interface HeadlessTaskRecord extends HeadlessTaskInput, HeadlessCompletion {
  taskId: string;
  status: HeadlessTaskStatus;
  /** The agent's own id of the conversation. */
  agentSessionId?: string | undefined;
  /** Only while the run goes on. */
  progress?: HeadlessTurnProgress | undefined;
  terminalDelivery?: TerminalDelivery | undefined;
}

/** What an inquiry is about, without who asked for what. */
type InquiryTopic = { kind: 'inbox'; entryId: string } | { kind: 'issue'; workspaceId: string; issueId: string };

export interface HeadlessTaskFilter {
  wsId?: string | undefined;
  /** The runs that this Issue triggered; replies to its comments are not among them. */
  issue?: { workspaceId: string; issueId: string } | undefined;
  inquiry?: InquiryTopic | undefined;
  status?: HeadlessTaskStatus | undefined;
}

/**
 * Every headless run there ever was. Callers get the stored records themselves, see later changes on them, and change
 * them only through these operations.
 */
export class HeadlessTaskRegistry {
  readonly #file: RecordFile<HeadlessTaskRecord>;
  /** By Session. Each list of Sessions asks for those of all. */
  readonly #latest: Map<string, HeadlessTaskRecord>;

  private constructor(file: RecordFile<HeadlessTaskRecord>) {
    this.#file = file;
    this.#latest = new Map(file.records.map((task) => [task.resumeId, task]));
  }

  static async load(path: string, logger: StructuredLogger): Promise<HeadlessTaskRegistry> {
    const parse = (row: unknown) => (isTask(row) ? withValidCommunication(row, logger) : undefined);
    const file = await RecordFile.open({
      path,
      name: 'headless_registry',
      logger,
      version: 3,
      key: 'tasks',
      parse,
      lineEnd: false,
      mode: 0o600,
    });
    // These were left behind by a runtime that stopped under them.
    const cutOff = file.records.filter(({ status }) => status === 'running');
    for (const task of cutOff) {
      task.status = 'interrupted';
      task.finishedAt ??= task.startedAt;
      delete task.progress;
    }
    if (cutOff.length > 0) await file.save(...cutOff);
    return new HeadlessTaskRegistry(file);
  }

  /** Throws when the communication is invalid. */
  async create(input: HeadlessTaskInput): Promise<HeadlessTaskRecord> {
    const { communication, parentTaskId, model, effort, trigger, inquiry } = input;
    const timeoutMs = input.timeoutMs === undefined && trigger !== undefined ? null : input.timeoutMs;
    const task: HeadlessTaskRecord = {
      taskId: this.#freeId(),
      ...(communication && { communication: dispatchCommunicationSchema.parse(communication) }),
      resumeId: input.resumeId,
      ...(parentTaskId && { parentTaskId }),
      wsId: input.wsId,
      agent: input.agent,
      ...(model && { model }),
      ...(effort && { effort }),
      prompt: input.prompt,
      status: 'running',
      startedAt: input.startedAt,
      ...(trigger && { trigger }),
      ...(inquiry && { inquiry }),
      ...(timeoutMs !== undefined && { timeoutMs }),
    };
    this.#latest.set(task.resumeId, task);
    await this.#file.add(task);
    return task;
  }

  async complete(taskId: string, completion: HeadlessCompletion): Promise<void> {
    await this.#change(taskId, (task) => {
      Object.assign(task, completion);
      if (completion.error !== undefined) task.error = redact(completion.error);
      if (task.status !== 'running') delete task.progress;
    });
  }

  async setTerminalDelivery(taskId: string, delivery: TerminalDelivery): Promise<void> {
    await this.#change(taskId, (task) => {
      task.terminalDelivery = delivery;
    });
  }

  async setProgress(taskId: string, progress: HeadlessTurnProgress): Promise<void> {
    await this.#change(taskId, (task) => {
      if (!progressChanged(task.progress, progress)) return false;
      task.progress = progress;
      return true;
    });
  }

  async setAgentSessionId(taskId: string, agentSessionId: string): Promise<void> {
    await this.#change(taskId, (task) => {
      if (task.agentSessionId === agentSessionId) return false;
      task.agentSessionId = agentSessionId;
      return true;
    });
  }

  get(taskId: string): HeadlessTaskRecord | null {
    return this.#file.records.find((task) => task.taskId === taskId) ?? null;
  }

  /** The task created last, whatever became of it. */
  latestForResumeId(resumeId: string): HeadlessTaskRecord | null {
    return this.#latest.get(resumeId) ?? null;
  }

  /** Newest first. `cursor` is the task after which the list goes on; one that is not listed gives nothing. */
  list({
    cursor,
    limit = 0,
    ...filter
  }: HeadlessTaskFilter & { cursor?: string | undefined; limit?: number | undefined } = {}): HeadlessTaskRecord[] {
    let tasks = this.#file.records.filter((task) => passes(task, filter)).toReversed();
    if (cursor) {
      const index = tasks.findIndex(({ taskId }) => taskId === cursor);
      tasks = index < 0 ? [] : tasks.slice(index + 1);
    }
    return limit > 0 ? tasks.slice(0, limit) : tasks;
  }

  count(filter: HeadlessTaskFilter = {}): number {
    return this.#file.records.reduce((count, task) => count + Number(passes(task, filter)), 0);
  }

  runningCount(): number {
    return this.count({ status: 'running' });
  }

  #freeId(): string {
    const taskId = `run-${randomBytes(6).toString('base64url')}`;
    return this.get(taskId) === null ? taskId : this.#freeId();
  }

  /** Writes after a change to a known task, unless `change` says that there was none. */
  async #change(taskId: string, change: (task: HeadlessTaskRecord) => boolean | void): Promise<void> {
    const task = this.get(taskId);
    if (task !== null && change(task) !== false) await this.#file.save(task);
  }
}

const isTask = (row: unknown): row is HeadlessTaskRecord =>
  typeof row === 'object' && row !== null && 'taskId' in row && typeof row.taskId === 'string';

function withValidCommunication(task: HeadlessTaskRecord, logger: StructuredLogger): HeadlessTaskRecord {
  if (task.communication === undefined) return task;
  const { data } = dispatchCommunicationSchema.safeParse(task.communication);
  const { workspaceId, resumeId, agent } = data?.target ?? {};
  if (workspaceId === task.wsId && resumeId === task.resumeId && agent === task.agent) {
    task.communication = data;
  } else {
    logger.warn('headless.communication_invalid', { taskId: task.taskId });
    delete task.communication;
    delete task.terminalDelivery;
  }
  return task;
}

const passes = ({ wsId, trigger, inquiry, status }: HeadlessTaskRecord, filter: HeadlessTaskFilter): boolean =>
  (!filter.wsId || wsId === filter.wsId) &&
  (!filter.issue ||
    (trigger?.kind === 'issue' && trigger.workspaceId === filter.issue.workspaceId && trigger.issueId === filter.issue.issueId)) &&
  (!filter.inquiry || inquirySubjectMatches(inquiry?.subject, filter.inquiry)) &&
  (!filter.status || status === filter.status);

/** Whether an inquiry is about the entry or the Issue asked for, whatever its relation, run or comment. */
export function inquirySubjectMatches(actual: InquirySubject | undefined, expected: InquiryTopic): boolean {
  if (actual?.kind === 'inbox' && expected.kind === 'inbox') return actual.entryId === expected.entryId;
  if (actual?.kind !== 'issue' || expected.kind !== 'issue') return false;
  return actual.workspaceId === expected.workspaceId && actual.issueId === expected.issueId;
}

/** Where the output of a run lies. */
export const headlessLogPaths = (logsDir: string, taskId: string) => ({
  stdout: join(logsDir, `${taskId}.stdout.log`),
  stderr: join(logsDir, `${taskId}.stderr.log`),
  structured: join(logsDir, `${taskId}.structured.json`),
});
