// How agents ask other agents, and read what they answer.
import { errorCode } from '@corvask/base/error-code.ts';
import * as z from 'zod';
import { MODEL_REASONING_EFFORTS } from '../ai-providers/model-semantics.ts';
import { MAX_NAME } from '../core/size-limits.ts';
import { sessionOriginFromInboxOrigin } from '../core/provenance.ts';
import type { ToolCallOptions } from '../core/tool-center.ts';
import type { ConversationReadResult } from '../workspaces/conversation-control.ts';
import type { ConversationTarget } from '../workspaces/conversation.ts';
import type { InquirySubject } from '../workspaces/dispatch-communication.ts';
import { selectionOf, type SessionRuntimeSelection } from '../workspaces/launch/session-runtime-binding.ts';
import { resolveInboxOrigin } from '../workspaces/tool-caller.ts';
import { callingSession } from './tool-origin.ts';
import { workspaceIdOf } from './workspace-names.ts';
import type { WorkspaceToolContext } from './workspace-tool-context.ts';
import { ToolRefusal, workspaceTool } from './workspace-tool.ts';

/** The longest timer there is, less some time for the caller's own, which has to end later. */
const MAX_TIMEOUT_MS = 2 ** 31 - 1 - 5000;
/**
 * Zod runs the steps of the prompt schema in order, so this counts the text after the trim. Blanks
 * around a prompt are free, and a prompt of blanks alone fails min(1).
 */
const MAX_PROMPT_CHARS = 16_000;
/** After that, the agent that asks is told that the Session is in use. */
const LONG_WAIT_MS = 5000;

/**
 * Refuses the empty string, so the code below can test for a missing id or name with `===
 * undefined` alone.
 */
const text = z.string().min(1).max(MAX_NAME);
/**
 * The largest value let through is 2147478647. Node fires a timer with a delay above 2 ** 31 - 1
 * after 1 ms, so without the bound a huge limit would end at once. Zero is refused; leaving it out
 * means no limit, which the code below writes as Infinity.
 */
const timeoutMs = z.int().positive().max(MAX_TIMEOUT_MS).optional();

/** The arguments of every tool that asks an agent. */
export const conversationAskCommonShape = {
  prompt: z
    .string()
    .trim()
    .min(1)
    .max(MAX_PROMPT_CHARS)
    .describe('First task for a new Session, or a follow-up message for an existing Session.'),
  agent: text.optional().describe('Optional runtime for reconstructed/fresh work only; exact Session runtime cannot be overridden.'),
  timeoutMs: timeoutMs.describe('Optional headless watchdog in milliseconds. Omit to allow the Session to run without a time limit.'),
  await: z
    .boolean()
    .default(false)
    .describe('Wait server-side for a reply needed now; omit for asynchronous delegation and use the returned taskId later.'),
  reconstruct: z
    .boolean()
    .default(false)
    .describe('Explicitly add artifact-reconstruction guidance if Brivora must recruit a fallback worker.'),
};
/**
 * The parsed form, after the defaults: await and reconstruct are plain booleans here, while agent
 * and timeoutMs can still be undefined.
 */
type AskArguments = z.output<z.ZodObject<typeof conversationAskCommonShape>>;

/**
 * Kept apart from the common shape because only create and ask spread it in. The fields cannot
 * express that credential and credentialSource exclude each other; askAndAwait checks that.
 */
const conversationSelectionShape = {
  credential: text
    .optional()
    .describe('Brivora vault credential slug, never an API key. Omit to retain the Session or Workspace selection.'),
  credentialSource: z.literal('native').optional().describe('Use the runtime own authentication; mutually exclusive with credential.'),
  model: text.optional().describe('Optional model id; custom model ids are accepted.'),
  effort: z.enum(MODEL_REASONING_EFFORTS).optional().describe('Optional reasoning effort.'),
};

const harnesses = z.enum(['chat', 'verdane', 'prediction']).optional();

/**
 * A narrow entrance to the path that conversation_ask takes. Its schema has no resumeId, inboxId
 * or issueId, so targetOf can only arrive at a Workspace or a Harness.
 */
export const conversationCreateFactory = workspaceTool({
  name: 'conversation_create',
  description:
    'Create a new Session and deliver its first prompt. Choose exactly one Workspace or Harness. Retain resumeId and use conversation ask for follow-ups; taskId identifies only this turn.',
  inputSchema: z.object({
    ...conversationAskCommonShape,
    ...conversationSelectionShape,
    wsId: text.optional().describe('Workspace in which to create a new Session.'),
    harness: harnesses.describe('Create in this Harness default Workspace.'),
  }),
  execute(args, context, options) {
    // Both tests are equal when both targets are missing and when both are given, so one
    // comparison covers the two mistakes. targetOf would refuse them as well, but its message
    // lists flags that this tool does not have.
    if ((args.wsId === undefined) === (args.harness === undefined)) {
      throw new ToolRefusal(
        'conversation create requires exactly one target: --ws-id or --harness; use conversation ask --resume-id to continue a Session',
      );
    }
    return askAndAwait(args, context, options);
  },
});

/**
 * Every field is optional, so the schema lets none or several through, and targetOf does the
 * counting. wsId has two roles: a target when it stands without issueId, and the place of the
 * Issue when it stands with it.
 */
const targetFields = {
  resumeId: text.optional().describe('Exact product Session to continue. Cannot be combined with another target flag.'),
  inboxId: text
    .optional()
    .describe('Inbox entry whose attributable sender should answer; unattributed entries fall back only to their source Workspace.'),
  wsId: text.optional().describe('Workspace for a fresh worker, or optional scope for issueId.'),
  issueId: text
    .optional()
    .describe(
      'Issue whose attributable creator should answer. Defaults to the current Workspace; use `issue ask --owner` for the declared owner.',
    ),
  harness: harnesses.describe('Create a fresh Session in the default Chat, Verdane, or Prediction Workspace.'),
};

export const conversationAskFactory = workspaceTool({
  name: 'conversation_ask',
  description: [
    'Ask an existing Session, or whoever answers for an Inbox entry or an Issue. For a new Session use conversation create; the flags that start one here are kept for older callers.',
    'Say whom you mean in exactly one way: resumeId for one exact Session; inboxId for the sender of one delivery; issueId, with a wsId if it is of another Workspace, for whoever created that Issue; wsId alone for a fresh worker in that Workspace; harness for a fresh worker in the current default Workspace of that kind.',
    'Use --await when you need the reply in this turn. Otherwise the call returns a short taskId at once, and conversation read, await or collect get the reply later. A Session that is in use is waited for; a command that is ended before then has asked nothing.',
    'Prompts arrive unchanged. --reconstruct is only for a fresh worker who is to find out what the absent author of an artifact meant.',
  ].join('\n\n'),
  inputSchema: z.object({ ...conversationAskCommonShape, ...conversationSelectionShape, ...targetFields }),
  execute: (args, context, options) => askAndAwait(args, context, options),
});

/**
 * The target fields are Partial because conversation_create passes only wsId and harness.
 */
type ConverseArguments = AskArguments &
  z.output<z.ZodObject<typeof conversationSelectionShape>> &
  Partial<z.output<z.ZodObject<typeof targetFields>>>;

/**
 * The common path of create and ask. It refuses contradictory arguments before anything is sent,
 * then sends an Inbox question through the lookup of its entry and the other targets straight on.
 */
async function askAndAwait(args: ConverseArguments, context: WorkspaceToolContext, options: ToolCallOptions): Promise<object> {
  const { inboxId, credential, credentialSource } = args;
  if (credential !== undefined && credentialSource !== undefined) {
    throw new ToolRefusal('credential and credential-source are mutually exclusive');
  }
  const selection = selectionOf(args);
  // Runs for an inboxId too, although its result is not used then: it is what refuses an inboxId
  // given together with a resumeId. Moved below the next line, the inboxId would win silently.
  const target = targetOf(args, context);
  if (inboxId !== undefined) return askAboutInboxEntry(inboxId, args, context, options, selection);
  return askWorkspaceConversation({ target, selection }, args, context, options);
}

function targetOf(
  { resumeId, inboxId, wsId: named, issueId, harness }: ConverseArguments,
  context: WorkspaceToolContext,
): ConversationTarget {
  const wsId = named === undefined ? undefined : workspaceIdOf(named, context);
  // One list entry for each way of naming somebody, so that the length shows a conflict. An
  // issueId with a wsId gives one entry, since the last line leaves the Workspace out then; a wsId
  // with a harness gives two and is refused. An issueId alone is looked for in the caller's own
  // Workspace.
  const targets: ConversationTarget[] = [
    ...(resumeId === undefined ? [] : [{ kind: 'resume', resumeId } as const]),
    ...(inboxId === undefined ? [] : [{ kind: 'inbox', inboxEntryId: inboxId } as const]),
    ...(issueId === undefined ? [] : [{ kind: 'issue', workspaceId: wsId ?? context.workspaceId, issueId } as const]),
    ...(harness === undefined ? [] : [{ kind: 'harness', harness } as const]),
    ...(wsId === undefined || issueId !== undefined ? [] : [{ kind: 'workspace', workspaceId: wsId } as const]),
  ];
  const [target] = targets;
  if (target === undefined || targets.length > 1) {
    throw new ToolRefusal('choose exactly one target: --resume-id, --inbox-id, --issue-id [--ws-id], --ws-id, or --harness');
  }
  return target;
}

/** Asks the Session that wrote an Inbox entry. */
export async function askAboutInboxEntry(
  id: string,
  args: AskArguments,
  context: WorkspaceToolContext,
  options: ToolCallOptions,
  selection?: SessionRuntimeSelection,
): Promise<object> {
  const entry = await context.inboxStore.get(id);
  if (entry === null) throw new ToolRefusal(`inbox entry not found: ${id}`);
  const { workspaceId } = entry;
  // When the sender can be traced to a Session, the question goes to exactly that one. Otherwise
  // the target stays the entry itself, with its Workspace added.
  const sender = sessionOriginFromInboxOrigin(workspaceId, resolveInboxOrigin(entry, context.service));
  const target: ConversationTarget = sender
    ? { kind: 'resume', resumeId: sender.resumeId }
    : { kind: 'inbox', inboxEntryId: id, workspaceId };
  // The subject is passed even when the target has become a Session, because from then on nothing
  // else in the question says which entry it is about.
  return askWorkspaceConversation({ target, selection, subject: { kind: 'inbox', entryId: id } }, args, context, options);
}

/**
 * The target is who answers and the subject is what the question is about. They vary
 * independently: a question about an Inbox entry may have a Session as its target.
 */
interface Question {
  target: ConversationTarget;
  selection?: SessionRuntimeSelection | undefined;
  subject?: InquirySubject | undefined;
}

/** An Inbox entry or an Issue as the answers of the tools name it. */
function shownSubject(subject: InquirySubject): object {
  if (subject.kind === 'inbox') return { kind: subject.kind, id: subject.entryId };
  // Only issueId is renamed, to id; the other fields of the subject pass through unchanged.
  const { kind, issueId: id, ...about } = subject;
  return { kind, id, ...about };
}

/** Puts a question as the calling Session, and waits for the reply when the caller needs it now. */
export async function askWorkspaceConversation(
  question: Question,
  args: AskArguments,
  context: WorkspaceToolContext,
  options: ToolCallOptions,
): Promise<object> {
  const { signal, maxWaitMs = Infinity } = options;
  const { timeoutMs: limit = Infinity, await: isAwaited, prompt, agent } = args;
  // Taken before the question is put, because waiting for a busy Session uses up the same budget.
  // With maxWaitMs 60000 and 20000 ms gone by the time the agent starts, 40000 ms are left for the
  // reply. Without a budget the sum is Infinity and stays so.
  const waitsUntil = Date.now() + maxWaitMs;
  // Says who asks, whom, about what and in which words. Calls that differ only in timeoutMs, await
  // or reconstruct give equal lists.
  const command = [context.origin?.resumeId ?? context.workspaceId, question, prompt, agent];
  // `using` holds what startOnce returned until this function is left, also by a throw. For an
  // awaited question that is after the reply has been read.
  using asked = await context.service.unheardTurns.startOnce(command, signal, () => putQuestion(question, args, context, options));
  if (!isAwaited) return asked.turn;
  const { taskId } = asked.turn;
  // The deadline may have passed while the question was being put, and the difference would then
  // be negative.
  const restMs = Math.max(0, waitsUntil - Date.now());
  const [turn] = await waitForTurns([taskId], context, { signal, timeoutMs: Math.min(restMs, limit) });
  // The fields of the started turn go along with the refusal, so that the caller still has its
  // taskId.
  if (!turn) throw new ToolRefusal(`conversation task disappeared while awaiting: ${taskId}`, { ...asked.turn });
  // The order matters: asked.turn says status 'running', and the fields read after the wait have
  // to replace that. The subject and the resolution come only from asked.turn and survive.
  return { ...asked.turn, ...turnAnswer(turn, 'await') };
}

/** Settles once the agent is at work on it. */
async function putQuestion(
  { target, selection, subject }: Question,
  { prompt, agent, timeoutMs: limit, reconstruct, await: isAwaited }: AskArguments,
  context: WorkspaceToolContext,
  { signal, maxWaitMs = Infinity, onSessionInUse }: ToolCallOptions,
) {
  const { service, workspaceId, origin } = context;
  const { conversation, registry, sessionWaits } = service;
  // Undefined when there is no subject, and spreading undefined adds nothing to the answers below.
  const about = subject && { subject: shownSubject(subject) };
  // Ends the recorded waits when this function is left, whether the question was sent, refused or
  // withdrawn.
  using waits = new DisposableStack();
  let notice: NodeJS.Timeout | undefined;
  // Handed to conversation.ask, which supplies the Session concerned. A wait is recorded only for
  // an awaited question, as otherwise the caller does not stay for the reply. The timer gives the
  // notice after 5000 ms unless the question is settled earlier.
  const beforeAsking = (resumeId: string) => {
    if (isAwaited) waits.defer(sessionWaits.begin(origin?.resumeId, resumeId));
    notice = setTimeout(() => onSessionInUse?.(), LONG_WAIT_MS);
  };
  // The question is only sent once the Session is free. Its owner may keep it in use for days, so the wait for it ends with the limit.
  const maxMs = isAwaited ? Math.min(maxWaitMs, limit ?? Infinity) : maxWaitMs;
  // An awaited question with maxWaitMs 60000 and a limit of 30000 gives up after 30000 ms; one
  // that is not awaited has the full 60000, and its limit goes only to the turn itself.
  // AbortSignal.timeout does not accept Infinity, hence no signal at all without a limit.
  const timeLimit = maxMs < Infinity ? AbortSignal.timeout(maxMs) : undefined;
  // Either signal may be missing. If both are, AbortSignal.any gets an empty list and returns a
  // signal that never aborts.
  const callerGone = AbortSignal.any([signal, timeLimit].filter((each) => each !== undefined));
  const question = conversation.ask({
    prompt,
    target,
    selection,
    subject,
    agent,
    timeoutMs: limit,
    reconstruct,
    source: callingSession(context) ?? { kind: 'workspace', workspaceId },
    beforeAsking,
    callerGone,
  });
  const dispatch = await question
    .catch((error: unknown) => {
      // Both conditions are needed. The same code with the time limit still open means that the
      // wait ended for another reason, such as the caller's own signal, and then the message about
      // the time would be untrue.
      if (!timeLimit?.aborted || errorCode(error) !== 'takeover_withdrawn') throw error;
      throw new ToolRefusal(`the Session was in use for all of ${maxMs} ms, so nothing was asked`, { ...about });
    })
    .finally(() => clearTimeout(notice));
  if (dispatch.status === 'unavailable') {
    const { mode, reason } = dispatch.resolution;
    // Only a question to a Workspace gets the list of Workspaces to choose from. For other targets
    // this is false, which spreads to nothing.
    const desks = target.kind === 'workspace' && { desks: registry.list().map(({ id, tag }) => ({ id, tag })) };
    throw new ToolRefusal(`nobody can answer: ${reason}`, { ...about, status: dispatch.status, resolution: { mode, reason }, ...desks });
  }
  const { mode } = dispatch.resolution;
  // The test reads dispatch.resolution.mode, not the mode taken out above, because only that
  // narrows the type to the variants that have a reason.
  const resolution = dispatch.resolution.mode === 'exact' ? { mode } : { mode, reason: dispatch.resolution.reason };
  // status and resolution stand after the dispatch so that they replace its own.
  return { ...about, ...dispatch, status: 'running', resolution };
}

/** Reads each turn once all are over or the time is up. Throws when the caller's Session and that of a turn would wait for each other. */
export async function waitForTurns(
  taskIds: readonly string[],
  { service: { conversation, headlessTasks, sessionWaits }, origin }: WorkspaceToolContext,
  limits: { timeoutMs: number; signal: AbortSignal | undefined },
): Promise<(ConversationReadResult | null)[]> {
  // Releases the recorded waits at the end, including those already made when a later begin
  // throws.
  using waits = new DisposableStack();
  for (const taskId of taskIds) {
    const task = headlessTasks.get(taskId);
    // A task that is over, or that is not known, holds nobody up, so only running ones count as a
    // wait.
    if (task?.status === 'running') waits.defer(sessionWaits.begin(origin?.resumeId, task.resumeId));
  }
  // The await is needed: without it the stack would be disposed as soon as the promise was
  // returned, while the tasks still run. The waits run side by side, so three tasks with 10000 ms
  // each take about 10000 ms and not 30000. The results keep the order of taskIds, with null for
  // an unknown task.
  return await Promise.all(taskIds.map((taskId) => conversation.awaitConversationTask(taskId, limits)));
}

/** A turn in short, and how to go on when it is not over yet. */
export function turnAnswer(turn: ConversationReadResult, next?: 'await' | 'read'): object {
  // True once the turn is over, however it ended. It does not say whether the caller waited.
  const awaited = turn.status !== 'running';
  const isFailed = turn.status === 'failed' || turn.status === 'interrupted';
  // ok appears only as false, on a failed or interrupted turn; a good one has no such field here.
  // The hint needs both a running turn and a `next` from the caller: with 'read' and task t1 it
  // ends in `read --task-id t1`.
  return {
    ...taskProjection(turn),
    ...(isFailed && { ok: false }),
    awaited,
    ...(!awaited && next && { next: `nerith conversation ${next} --task-id ${turn.taskId}` }),
  };
}

const partlyDone = 'It may have done a part of this, such as an order. See what it has left, and ask only for the rest.';

/**
 * The fields that each answer about a turn shares. Error output and message blocks stay out;
 * conversation_read adds them in detailed mode.
 */
function taskProjection(turn: ConversationReadResult) {
  const { taskId, resumeId, workspaceId, agent, status, structured, parentTaskId, durationMs, error } = turn;
  const { exitCode, signal, killed, processStarted } = turn;
  // The note needs an error and at least one tool call. With 0 calls or no structured output the
  // chain ends in a falsy value, and nothing is added.
  return {
    taskId,
    resumeId,
    workspaceId,
    agent,
    status,
    assistantText: structured?.assistantText ?? null,
    parentTaskId,
    durationMs,
    error,
    ...(error !== undefined && structured?.metrics.toolCalls && { note: partlyDone }),
    exitCode,
    signal,
    killed,
    processStarted,
  };
}

/**
 * Shared so that await, read and collect use the same words. The first two throw it, while collect
 * puts it in the result of that one task.
 */
const unknownTask = (taskId: string) => `conversation task not found: ${taskId}`;

export const conversationAwaitFactory = workspaceTool({
  name: 'conversation_await',
  description: [
    'Wait server-side for one conversation task to finish.',
    'Start several tasks with conversation create or ask first: they run at the same time, and this needs no sleep loop of your own. With a wait budget the call returns when the budget is used up, and the task goes on; without one it returns when the task has ended.',
  ].join('\n\n'),
  inputSchema: z.object({
    taskId: text.describe('Short taskId returned by conversation create or ask.'),
    timeoutMs: timeoutMs.describe('Optional server-side wait budget in milliseconds. Omit to wait until the task finishes.'),
  }),
  async execute({ taskId, timeoutMs: budget = Infinity }, context, { signal, maxWaitMs = Infinity }) {
    // The smaller of the two budgets wins, and neither given means Infinity. Unlike the timeoutMs
    // of a question, this one is not handed to the agent's turn as its limit; it bounds the wait
    // alone.
    const [turn] = await waitForTurns([taskId], context, { signal, timeoutMs: Math.min(budget, maxWaitMs) });
    if (!turn) throw new ToolRefusal(unknownTask(taskId));
    return turnAnswer(turn, 'read');
  },
});

export const conversationCollectFactory = workspaceTool({
  name: 'conversation_collect',
  description: [
    'Collect several already-dispatched conversation tasks in one server-side wait.',
    'Repeat --task-id for every peer. The tasks go on at the same time; the command waits for all of them and returns their final replies in short, in the same order. No other model summarises or merges the answers.',
  ].join('\n\n'),
  inputSchema: z.object({
    taskId: z.array(text).min(1).max(32).describe('Task id to collect. Repeat --task-id for multiple concurrent peers.'),
    timeoutMs: timeoutMs.describe('Optional server-side wait budget per task in milliseconds. Omit to wait until every task finishes.'),
  }),
  async execute({ taskId: taskIds, timeoutMs: budget = Infinity }, context, { signal, maxWaitMs = Infinity }) {
    // A repeated id is waited for and reported once, at its first place: a, b, a becomes a, b with
    // count 2.
    const ids = [...new Set(taskIds)];
    const turns = await waitForTurns(ids, context, { signal, timeoutMs: Math.min(budget, maxWaitMs) });
    const countTurns = (is: (turn: ConversationReadResult | null) => boolean) => turns.filter(is).length;
    const running = countTurns((turn) => turn?.status === 'running');
    const missing = countTurns((turn) => turn === null);
    // ok says that every id was found, complete that every turn is over, and a failed turn counts
    // as over. One finished, one failed, one running and one unknown task give count 4, running 1,
    // failed 1, missing 1, with ok and complete both false.
    return {
      ok: missing === 0,
      complete: missing + running === 0,
      count: ids.length,
      running,
      failed: countTurns((turn) => turn?.status === 'failed' || turn?.status === 'interrupted'),
      missing,
      results: turns.map((turn, index) => {
        // turns has one item for each id in the same order, so the index fits both; the fallback
        // is there for the type.
        const taskId = ids[index] ?? '';
        return turn === null ? { ok: false, taskId, error: unknownTask(taskId) } : { ...turnAnswer(turn), ok: true };
      }),
    };
  },
});

export const conversationReadFactory = workspaceTool({
  name: 'conversation_read',
  description: [
    'Read one turn started by conversation create or ask.',
    'The summary has the latest reply, and one short failure when there is one. Tool activity and the single message blocks are in detailed mode only. A task that still runs may have said only a part.',
  ].join('\n\n'),
  inputSchema: z.object({
    taskId: text.describe('taskId returned by conversation create or ask.'),
    mode: z
      .enum(['summary', 'detailed'])
      .default('summary')
      .describe('`summary` returns status and assistant text; `detailed` also returns normalized tool, error, and message blocks.'),
  }),
  async execute({ taskId, mode }, { service }) {
    // Reads the present state and does not wait, so no wait between Sessions is recorded.
    const turn = await service.conversation.read(taskId);
    if (turn === null) throw new ToolRefusal(unknownTask(taskId));
    if (mode === 'summary') return taskProjection(turn);
    const { stderrTail, stderrTruncated = false, structured } = turn;
    // A turn without structured output gives empty lists. tools and errors are extracts from the
    // blocks, which are returned whole as well.
    const blocks = structured?.blocks ?? [];
    return {
      ...taskProjection(turn),
      ...(stderrTail !== undefined && { stderrTail, stderrTruncated }),
      tools: blocks.flatMap((block) => (block.type === 'tool' ? [{ name: block.name, status: block.status }] : [])),
      errors: blocks.flatMap((block) => (block.type === 'error' ? [block.message] : [])),
      blocks,
    };
  },
});
