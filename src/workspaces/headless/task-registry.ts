import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { filledMembers } from '@corvask/base/filled-members.ts';
import { redact } from '@corvask/base/redact.ts';
import { importOlderList } from '../../core/older-list.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import { RecordLog, type ListPage } from '../../core/record-log.ts';
import {
  dispatchCommunicationSchema,
  type DispatchCommunication,
  type InquiryRecord,
  type IssueRunTrigger,
} from '../dispatch-communication.ts';
import { issueKey, type IssueName } from '../issues/issue-key.ts';
import type { LaunchErrorCode } from './agent-launch.ts';
import type { HeadlessStructuredOutput } from './structured-output.ts';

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

/** The outcome of a run; a field given as undefined is cleared. */
export interface HeadlessCompletion {
  status?: HeadlessTaskStatus | undefined;
  finishedAt?: number | undefined;
  durationMs?: number | undefined;
  processStarted?: boolean | undefined;
  launchErrorCode?: LaunchErrorCode | undefined;
  exitCode?: number | null | undefined;
  signal?: string | null | undefined;
  /** By the timeout watchdog. */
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
  terminalDelivery?: TerminalDelivery | undefined;
}

/** The artifact that an inquiry is about. */
type InquiryTopic = { kind: 'inbox'; entryId: string } | { kind: 'issue'; workspaceId: string; issueId: string };

export interface HeadlessTaskFilter {
  wsId?: string | undefined;
  /** Of the Session. */
  resumeId?: string | undefined;
  /** The runs that this Issue triggered; replies to its comments are not among them. */
  issue?: { workspaceId: string; issueId: string } | undefined;
  inquiry?: InquiryTopic | undefined;
  /** With `inquiry`: without the answers to an Issue's comments. */
  isQuestion?: boolean | undefined;
  status?: HeadlessTaskStatus | undefined;
  /** Only the runs of Issues, without those of the owner's chats. */
  isIssueWork?: boolean | undefined;
}

export interface HeadlessTaskQuery extends HeadlessTaskFilter {
  /** The task after which the list goes on; one that is not listed gives nothing. */
  before?: string | undefined;
  limit: number;
}

/**
 * Every headless run there ever was. Callers never change a record themselves: each change makes a new one. A write that fails is logged,
 * and the next one carries it.
 */
export class HeadlessTaskRegistry {
  readonly #tasks: RecordLog<HeadlessTaskRecord>;
  readonly #logger: StructuredLogger;
  /** The runs that go on, by their ids. Their ends are recorded also when the log was replaced meanwhile, or can't be read. */
  readonly #running = new Map<string, HeadlessTaskRecord>();
  readonly #liveOutputs = new Map<string, () => HeadlessStructuredOutput>();

  private constructor(tasks: RecordLog<HeadlessTaskRecord>, logger: StructuredLogger) {
    this.#tasks = tasks;
    this.#logger = logger;
  }

  /** `path` is where older releases had all runs in one file. `onCutOff` is called for each run that the last runtime has not ended. */
  static async load(
    path: string,
    logger: StructuredLogger,
    {
      onProgress,
      onCutOff,
    }: { onProgress?: (done: number) => void; onCutOff?: (task: Readonly<HeadlessTaskRecord>) => Promise<void> } = {},
  ): Promise<HeadlessTaskRegistry> {
    const tasks = await RecordLog.open<HeadlessTaskRecord>({
      path: `${path}l`,
      parse: (line) => (isTask(line) ? line : undefined),
      id: ({ taskId }) => taskId,
      at: ({ startedAt }) => startedAt,
      lists: listsOf,
      indexVersion: 4,
      mode: 0o600,
      log: logger,
      onProgress,
    });
    const convert = (row: unknown) => (isTask(row) ? taskOfOlderRelease(row, logger) : undefined);
    await importOlderList({ path, key: 'tasks', convert, into: tasks, log: logger, onProgress });
    const registry = new HeadlessTaskRegistry(tasks, logger);
    const cutOff = [...tasks.each(listNames.status('running'))]; // by the end of the last runtime
    for (const task of cutOff) {
      await onCutOff?.(task);
      await registry.#saveTask({ ...task, status: 'interrupted', finishedAt: task.finishedAt ?? task.startedAt });
    }
    return registry;
  }

  /** Throws when the communication is invalid. */
  async create(input: HeadlessTaskInput): Promise<HeadlessTaskRecord> {
    const { communication, parentTaskId, model, effort, trigger, inquiry } = input;
    const timeoutMs = input.timeoutMs === undefined && trigger !== undefined ? null : input.timeoutMs;
    const task: HeadlessTaskRecord = {
      taskId: this.#freeId(),
      ...(communication && { communication: dispatchCommunicationSchema.parse(communication) }),
      resumeId: input.resumeId,
      wsId: input.wsId,
      agent: input.agent,
      prompt: input.prompt,
      status: 'running',
      startedAt: input.startedAt,
      ...filledMembers({ parentTaskId, model, effort, trigger, inquiry }),
      ...(timeoutMs !== undefined && { timeoutMs }),
    };
    await this.#saveTask(task);
    return task;
  }

  async complete(taskId: string, completion: HeadlessCompletion): Promise<void> {
    const { error } = completion;
    await this.#changeTask(taskId, { ...completion, ...(error !== undefined && { error: redact(error) }) });
    this.#liveOutputs.delete(taskId);
  }

  async setTerminalDelivery(taskId: string, terminalDelivery: TerminalDelivery): Promise<void> {
    await this.#changeTask(taskId, { terminalDelivery });
  }

  setLiveOutput(taskId: string, output: () => HeadlessStructuredOutput): void {
    this.#liveOutputs.set(taskId, output);
  }

  /** What the agent has said and done up to now; undefined once the run is over, when its file has it. */
  liveOutput = (taskId: string): HeadlessStructuredOutput | undefined => this.#liveOutputs.get(taskId)?.();

  async setAgentSessionId(taskId: string, agentSessionId: string): Promise<void> {
    if (this.get(taskId)?.agentSessionId !== agentSessionId) await this.#changeTask(taskId, { agentSessionId });
  }

  get(taskId: string): HeadlessTaskRecord | null {
    return this.#running.get(taskId) ?? this.#tasks.get(taskId) ?? null;
  }

  /** The task created last, whatever its state. A running one counts as the last, even if the clock was set back since. */
  latestForResumeId(resumeId: string): HeadlessTaskRecord | null {
    const running = [...this.#running.values()].findLast((task) => task.resumeId === resumeId);
    return running ?? this.#tasks.newest({ list: listNames.session(resumeId), limit: 1 })[0] ?? null;
  }

  /** The newest first. */
  pageOf({ before, limit, ...filter }: HeadlessTaskQuery): ListPage<HeadlessTaskRecord> {
    const [list, ...others] = listsOfFilter(filter);
    if (before && !this.#tasks.isIn([list, ...others], this.#tasks.get(before))) return { items: [] };
    const isWanted = others.length === 0 ? undefined : (task: HeadlessTaskRecord) => this.#tasks.isIn(others, task);
    return this.#tasks.pageOf({ list, before: before || undefined, limit, isWanted });
  }

  list(query: HeadlessTaskQuery): HeadlessTaskRecord[] {
    return this.pageOf(query).items;
  }

  /** All of them, the newest first; none may change meanwhile. */
  *each(filter: HeadlessTaskFilter): Generator<HeadlessTaskRecord> {
    const [list, ...others] = listsOfFilter(filter);
    for (const task of this.#tasks.each(list)) if (this.#tasks.isIn(others, task)) yield task;
  }

  /** Whether the Session has had a run of that Issue, or a question about it. */
  hasWorkedOn(issue: { workspaceId: string; issueId: string }, resumeId: string): boolean {
    return this.#tasks.count(listNames.issueOfSession(issue, resumeId)) > 0;
  }

  /** The newest run until then that counts as one of the Issue's schedule. Without one, a later run, which the clock of its time misdated. */
  latestScheduled(issue: { workspaceId: string; issueId: string }, until: number): HeadlessTaskRecord | undefined {
    let misdated: HeadlessTaskRecord | undefined;
    for (const task of this.#tasks.each(listNames.issue(issue))) {
      if (!isScheduledRun(task) && !task.trigger?.wasDue) continue;
      if (task.startedAt <= until) return task;
      misdated ??= task;
    }
    return misdated;
  }

  count(filter: HeadlessTaskFilter = {}): number {
    const [list, ...others] = listsOfFilter(filter);
    return others.length === 0 ? this.#tasks.count(list) : [...this.each(filter)].length;
  }

  runningCount(): number {
    return this.count({ status: 'running' });
  }

  /** The ended runs whose answer some chat still waits for, the oldest first. */
  undelivered(): HeadlessTaskRecord[] {
    return [...this.#tasks.each(listNames.undelivered)].toReversed();
  }

  /** The run that was started to answer a comment. */
  findRunForComment(comment: { workspaceId: string; issueId: string; commentId: string }): HeadlessTaskRecord | undefined {
    return this.#tasks.newest({ list: listNames.comment(comment), limit: 1 })[0];
  }

  close(): Promise<void> {
    return this.#tasks.close();
  }

  #freeId(): string {
    const taskId = `run-${randomBytes(6).toString('base64url')}`;
    return this.get(taskId) === null ? taskId : this.#freeId();
  }

  async #changeTask(
    taskId: string,
    change: HeadlessCompletion & Pick<Partial<HeadlessTaskRecord>, 'agentSessionId' | 'terminalDelivery'>,
  ): Promise<void> {
    const task = this.get(taskId);
    if (task !== null) await this.#saveTask({ ...task, ...change, status: change.status ?? task.status });
  }

  async #saveTask(task: HeadlessTaskRecord): Promise<void> {
    if (task.status === 'running') this.#running.set(task.taskId, task);
    else this.#running.delete(task.taskId);
    await this.#tasks.put(task).catch((err: unknown) => this.#logger.warn('headless_registry.flush_failed', { err }));
  }
}

/** The names of the lists of runs. Ids of workspaces and comments have no blanks, names of Issues may. */
const listNames = {
  undelivered: 'undelivered',
  session: (resumeId: string) => `session ${resumeId}`,
  status: (status: HeadlessTaskStatus, wsId = '') => `${status} ${wsId}`,
  workspace: (wsId: string) => `in ${wsId}`,
  issue: (issue: IssueName) => `issue ${issueKey(issue)}`,
  issueWork: (status?: HeadlessTaskStatus) => `issue work ${status ?? ''}`,
  issueOfSession: (issue: IssueName, resumeId: string) => `of ${resumeId} ${issueKey(issue)}`,
  inquiry: (about: InquiryTopic) => (about.kind === 'inbox' ? `about ${about.entryId}` : `about ${issueKey(about)}`),
  question: (about: InquiryTopic): string => `question ${listNames.inquiry(about)}`,
  comment: (comment: IssueName & { commentId: string }) => `comment ${issueKey(comment)} ${comment.commentId}`,
};

/** Whether the schedule of an Issue has started the run. */
export const isScheduledRun = ({ trigger }: Pick<HeadlessTaskRecord, 'trigger'>): boolean =>
  trigger !== undefined && (trigger.fire ?? 'schedule') === 'schedule' && trigger.retryOfTaskId === undefined;

function listsOf({ resumeId, wsId, status, trigger, inquiry, communication, terminalDelivery }: HeadlessTaskRecord): string[] {
  const lists = [listNames.session(resumeId), listNames.workspace(wsId), listNames.status(status), listNames.status(status, wsId)];
  if (trigger?.kind === 'issue') lists.push(listNames.issue(trigger), listNames.issueOfSession(trigger, resumeId));
  if (trigger?.kind === 'issue' && trigger.metadata === undefined) lists.push(listNames.issueWork(), listNames.issueWork(status));
  if (inquiry !== undefined) lists.push(listNames.inquiry(inquiry.subject));
  const isReply = inquiry?.subject.kind === 'issue' && Boolean(inquiry.subject.commentId);
  if (inquiry !== undefined && !isReply) lists.push(listNames.question(inquiry.subject));
  if (inquiry?.subject.kind === 'issue') lists.push(listNames.issueOfSession(inquiry.subject, resumeId));
  if (communication?.reply.kind === 'issue-comment') lists.push(listNames.comment(communication.reply));
  const isDelivered = terminalDelivery?.state === 'accepted' || terminalDelivery?.state === 'closed';
  if (status !== 'running' && communication?.delivery !== undefined && !isDelivered) lists.push(listNames.undelivered);
  return lists;
}

/** The lists that a record has to stand in, the shortest first; none means all records. */
function listsOfFilter({ wsId, resumeId, issue, inquiry, isQuestion, status, isIssueWork }: HeadlessTaskFilter): string[] {
  const place = status === undefined ? wsId && listNames.workspace(wsId) : (!isIssueWork || wsId) && listNames.status(status, wsId);
  const wantedLists = [
    resumeId && listNames.session(resumeId),
    inquiry && (isQuestion ? listNames.question(inquiry) : listNames.inquiry(inquiry)),
    issue && listNames.issue(issue),
    place,
    isIssueWork && listNames.issueWork(status),
  ].filter((list) => Boolean(list)) as string[];
  return status === 'running' ? wantedLists.toReversed() : wantedLists;
}

const isTask = (row: unknown): row is HeadlessTaskRecord =>
  typeof row === 'object' && row !== null && 'taskId' in row && typeof row.taskId === 'string';

function taskOfOlderRelease(row: HeadlessTaskRecord & { progress?: unknown }, logger: StructuredLogger): HeadlessTaskRecord {
  const { progress: _, ...task } = row; // of a run that is over by now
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

/** Where the output of a run lies. */
export const headlessLogPaths = (logsDir: string, taskId: string) => ({
  stdout: join(logsDir, `${taskId}.stdout.log`),
  stderr: join(logsDir, `${taskId}.stderr.log`),
  structured: join(logsDir, `${taskId}.structured.json`),
});
