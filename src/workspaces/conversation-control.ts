// How people, workspaces and agents put questions to agents. Each question is one turn that runs without a terminal.
import { pause, type Clock } from '@corvask/base/clock.ts';
import type { StructuredLogger } from '../core/logger.ts';
import { preferencesPath, readPreferences, rememberRecentChatWorkspace } from '../core/preferences.ts';
import type { ArtifactProvenanceStore } from '../core/provenance-store.ts';
import { isAgentRuntime, type AdapterRegistry } from './adapter-registry.ts';
import { conversationCause, type ProductActivityJournal } from './activity-journal.ts';
import type { CliAdapter } from './cli-adapter.ts';
import { resolveWorkspaceConversationTarget, unavailableWorkspaceReason, type ConversationRecords } from './conversation-resolution.ts';
import type { ConversationDispatch, ConversationResolution, ConversationTarget } from './conversation.ts';
import type { ConversationSource, InquirySubject } from './dispatch-communication.ts';
import { headlessFailureSummary, readHeadlessStderr } from './headless/run-failure.ts';
import { headlessLogPaths, type HeadlessTaskRecord, type HeadlessTaskRegistry } from './headless/task-registry.ts';
import type { HeadlessStructuredOutput } from './headless/structured-output.ts';
import { readStructuredOutput } from './headless/turn-reply.ts';
import { assertSameAgent } from './issues/called-off.ts';
import { readIssue } from './issues/workspace-issues.ts';
import type { SessionRuntimeSelection } from './launch/session-runtime-binding.ts';
import { chosenWorkspace, defaultWorkspaces, type WorkspaceResolution } from './lifecycle/default-workspaces.ts';
import type { WorkspaceMeta } from './lifecycle/workspace-registry.ts';
import type { ScheduleScanner, StartedRun } from './schedule/schedule-scanner.ts';
import type { HeadlessDispatch } from './service/dispatch.ts';
import type { ExecutionOrigin } from './sessions/execution.ts';
import type { OwnerWords } from './sessions/owner-words.ts';
import type { SessionCreatedBy } from './sessions/session-birth.ts';

/** The part of the workspace service that conversations use. */
export interface ConversationService extends ConversationRecords {
  /**
   * Wider than in the records it extends: a new Session that reconstructs an artifact is also
   * entered here.
   */
  provenanceStore: Pick<ArtifactProvenanceStore, 'latest' | 'append'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  /**
   * The registry gives a turn's state; its live output is asked for before the file on disk is.
   */
  headlessTasks: Pick<HeadlessTaskRegistry, 'get' | 'liveOutput'>;
  headlessLogsDir: string;
  activityJournal: Pick<ProductActivityJournal, 'record'>;
  dispatches: Pick<HeadlessDispatch, 'dispatch' | 'waitUntilEnded'>;
  /**
   * Used when the question names no agent and no Session exists yet. Undefined makes the question
   * fail with an error.
   */
  resolveHeadlessDefaultAgentId(workspace: WorkspaceMeta): Promise<string | undefined>;
  resolveOrCreateChatWorkspace(preferredId: string | null): Promise<WorkspaceResolution>;
  replyToIssue: ScheduleScanner['runIssueComment'];
  /**
   * When the owner last said something. `askOnce` compares it with the time of an earlier question
   * to tell a resend from a new wish.
   */
  ownerWords: Pick<OwnerWords, 'lastTalkAt'>;
}

export interface ConversationAskInput {
  /**
   * The question as it was put. For a reconstruction the agent receives a longer text built around
   * it, and both are kept in the dispatch.
   */
  prompt: string;
  target: ConversationTarget;
  /** The asking party; the owner by default. */
  source?: ConversationSource | undefined;
  /** Has a new Session find out first what the author of the artifact knew. */
  reconstruct?: boolean | undefined;
  /**
   * What the exchange is about, which need not be the target. For an Issue it can also add a check
   * that the same agent still does it.
   */
  subject?: InquirySubject | undefined;
  timeoutMs?: number | undefined;
  /** For a new Session only. */
  agent?: string | undefined;
  selection?: SessionRuntimeSelection | undefined;
  /** When the owner wrote it, where that isn't now. */
  writtenAt?: number | undefined;
  /** Fires when the caller has disconnected. A question that has not reached its Session by then is dropped: the caller will repeat it. */
  callerGone?: AbortSignal | undefined;
  /** Called before an existing Session is asked, which may take days to become free. An error calls the question off. */
  beforeAsking?: ((resumeId: string) => Promise<void> | void) | undefined;
}

/**
 * A question that nobody can answer is an ordinary result. Errors are kept for a runtime that
 * cannot be used, an agent chosen for an existing Session, and a failing `beforeAsking` or
 * dispatch.
 */
export type ConversationAskResult =
  | (StartedRun & {
      status: 'dispatched';
      workspaceId: string;
      /** Its tag. */
      workspace: string;
      agent: string;
      /**
       * Where a new Session was started for an artifact, its `origin` is that new Session, not the
       * author.
       */
      resolution: ConversationDispatch['resolution'];
    })
  | { status: 'unavailable'; resolution: Extract<ConversationResolution, { mode: 'unavailable' }> };

/** One turn in its present state. */
export interface ConversationReadResult
  extends
    Pick<HeadlessTaskRecord, 'taskId' | 'resumeId' | 'agent' | 'status' | 'startedAt' | 'parentTaskId'>,
    Pick<HeadlessTaskRecord, 'finishedAt' | 'durationMs' | 'exitCode' | 'signal' | 'killed' | 'processStarted'> {
  workspaceId: string;
  /** What the agent has said and done so far; null when nothing is known of it. */
  structured: HeadlessStructuredOutput | null;
  /**
   * Set when the turn was triggered on behalf of an Issue.
   */
  issueId?: string | undefined;
  error?: string | undefined;
  /**
   * Looked for only when the turn has failed or was interrupted.
   */
  stderrTail?: string | undefined;
  stderrTruncated?: boolean | undefined;
}

export type WorkspaceConversationControl = ReturnType<typeof createWorkspaceConversationControl>;

/**
 * Builds the functions around one shared map of pending owner questions. `ask` does the work: it
 * resolves the target, checks the runtime, words the prompt, dispatches the turn and records who
 * now stands in for the author. `askOnce` puts a guard against repeats before it, and
 * `awaitConversationTask` waits and then leaves the result to `read`.
 */
export function createWorkspaceConversationControl({
  service,
  home,
  log,
  clock,
}: {
  service: ConversationService;
  home: string;
  log: Pick<StructuredLogger, 'warn'>;
  clock: Clock;
}) {
  const { registry, headlessTasks } = service;
  /** Questions of the owner that are being sent, with what withdraws them. */
  const asking = new Map<string, { writtenAt: number; answer: Promise<ConversationAskResult>; caller: AbortController }>();

  /** The default workspaces. Only that for chats is made when there is none. */
  async function resolveHarnessConversationTarget(harness: 'chat' | 'verdane' | 'prediction'): Promise<ConversationResolution> {
    const preferencesFile = preferencesPath(home);
    const preferences = await readPreferences(preferencesFile);
    if (harness === 'chat') {
      // The remembered workspace is a preference only; the service may return another or make one.
      const chat = await service.resolveOrCreateChatWorkspace(defaultWorkspaces.chat.rememberedId(preferences));
      if (!chat.ok) {
        // The caller gets one general reason, whatever went wrong. The code and message of the
        // failure are found in the log alone.
        log.warn('conversation.harness_chat_workspace_unavailable', { code: chat.code, message: chat.message });
        return { mode: 'unavailable', reason: 'chat-workspace-unavailable' };
      }
      const workspaceId = chat.workspace.id;
      // Failing to remember the choice must not stop the question, as the workspace itself is
      // ready. The error is logged and the answer stays the same.
      await rememberRecentChatWorkspace(workspaceId, preferencesFile).catch((err: unknown) =>
        log.warn('conversation.harness_chat_preference_write_failed', { err }),
      );
      return { mode: 'reconstructed', workspaceId, reason: 'harness-default' };
    }
    // The prediction harness goes by 'auto-prediction' among the default workspaces, but keeps its
    // own name in the reason below: 'prediction-not-initialized'.
    const workspace = chosenWorkspace(harness === 'verdane' ? 'verdane' : 'auto-prediction', preferences, registry);
    if (workspace === undefined) return { mode: 'unavailable', reason: `${harness}-not-initialized` };
    // 'reconstructed' means here that a new Session will answer, even though no artifact is
    // involved.
    return { mode: 'reconstructed', workspaceId: workspace.id, reason: 'harness-default' };
  }

  // Takes the named agent, or else the workspace's default, and makes sure that it can run without
  // a terminal. `ask` calls it before anything is sent, so an error here leaves no turn behind.
  async function adapterFor(workspace: WorkspaceMeta, agent: string | undefined): Promise<CliAdapter> {
    const id = agent ?? (await service.resolveHeadlessDefaultAgentId(workspace));
    if (id === undefined) throw new Error(`workspace has no agent runtime: ${workspace.tag}`);
    const adapter = service.adapters.get(id);
    if (adapter === undefined || !isAgentRuntime(adapter)) throw new Error(`unknown agent runtime: ${id}`);
    if (adapter.composeHeadlessCommand === undefined) {
      throw new Error(`agent runtime has no headless mode: ${id}`);
    }
    return adapter;
  }

  async function recordConversationReject(
    resolution: Extract<ConversationResolution, { mode: 'unavailable' }>,
    source: ConversationSource,
  ): Promise<ConversationAskResult> {
    // Where the refusal names a lost Session, the entry is made under that Session's workspace.
    // Otherwise it goes under the asker's, and a human asker has none, which leaves an empty id.
    const { reason, attributedOrigin: missingSession } = resolution;
    // The `execution` of the source is blanked, so that the entry says which Session asked but not
    // in which of its turns.
    await service.activityJournal.record('runtime.rejected', {
      workspaceId: missingSession?.workspaceId ?? ('workspaceId' in source ? source.workspaceId : ''),
      resumeId: missingSession?.resumeId ?? '',
      agent: missingSession?.agent ?? '',
      reason,
      cause: conversationCause({ source: { ...source, execution: undefined } }),
    });
    return { status: 'unavailable', resolution };
  }

  /** For what is said to whoever does an Issue: it is called off once another agent does. */
  async function assigneeCheckOf(subject: InquirySubject | undefined): Promise<(() => Promise<void>) | undefined> {
    // The check applies to an Issue's owner or to a comment on it. An Issue with another relation
    // and no `commentId` gets none.
    if (subject?.kind !== 'issue' || (subject.relation !== 'owner' && !subject.commentId)) return undefined;
    const workspace = registry.get(subject.workspaceId);
    // The Issue is read now and kept by the returned function, which compares it with the
    // workspace's state when it is called. If workspace or Issue is missing, there is nothing to
    // compare and no check is made.
    const issue = workspace && (await readIssue(workspace.dir, subject.issueId));
    return workspace && issue && (() => assertSameAgent(workspace.dir, issue));
  }

  /** Throws when the target has no agent that can answer. */
  async function ask(input: ConversationAskInput): Promise<ConversationAskResult> {
    const { prompt, target, subject, source = { kind: 'human' } } = input;
    // Default workspaces need the preferences, and that for chats may have to be made, so they are
    // resolved here. Other targets are looked up in the records without waiting.
    const resolution =
      target.kind === 'harness'
        ? await resolveHarnessConversationTarget(target.harness)
        : resolveWorkspaceConversationTarget(service, target);
    if (resolution.mode === 'unavailable') return recordConversationReject(resolution, source);
    // This origin decides much of what follows. An exact resolution has one, and so has a
    // reconstruction that a former Session can continue; without it a new Session is started.
    const { origin: session, artifact } = resolution;
    const workspaceId = resolution.mode === 'exact' ? resolution.origin.workspaceId : resolution.workspaceId;
    const workspace = registry.get(workspaceId);
    // The resolution holds only an id, so the workspace is fetched here. If it is not there, the
    // question is refused with the same reasons as during the resolution.
    if (workspace === undefined) {
      return recordConversationReject(
        { mode: 'unavailable', reason: unavailableWorkspaceReason(service.catalog, workspaceId), artifact },
        source,
      );
    }
    // A Session stays with the agent it was started with, so a choice is refused openly instead of
    // being ignored.
    if (session !== undefined && input.agent !== undefined) throw new Error('agent cannot override the runtime of an existing Session');
    // The agent of an existing Session goes through the same checks, and may fail them too.
    const adapter = await adapterFor(workspace, session?.agent ?? input.agent);
    // Both are needed: the caller's wish, and an answer that does not come from the author. With
    // an exact resolution the wish has no effect and the prompt goes out as written.
    const isReconstruction = resolution.mode === 'reconstructed' && input.reconstruct === true;
    const deliveredPrompt = isReconstruction ? reconstructionPrompt(target, prompt, session !== undefined) : prompt;
    const conversation: ConversationDispatch = {
      source,
      requestedTarget: target,
      originalPrompt: prompt,
      deliveredPrompt,
      promptMode: isReconstruction ? 'reconstruction' : 'plain',
      resolution,
      ...(subject && { subject }),
    };
    // Read before the steps that can take long, so that the later check compares with the Issue as
    // it was when the question was put.
    const confirm = await assigneeCheckOf(subject);
    // Has to come before the dispatch, since an error here is what keeps the question from being
    // sent. A new Session has no id yet, so nobody is told of one.
    if (session !== undefined) await input.beforeAsking?.(session.resumeId);
    // Without a `resumeId` a new Session is started, and only then does `createdBy` go along to
    // say how it came about. `confirm` and `callerGone` go along too, because the question may
    // wait a long time for its Session.
    const run = await service.dispatches.dispatch({
      workspace,
      adapter,
      prompt: deliveredPrompt,
      origin: executionOrigin(source),
      timeoutMs: input.timeoutMs,
      callerGone: input.callerGone,
      writtenAt: input.writtenAt,
      confirm,
      resumeId: session?.resumeId,
      ...(subject && { inquiry: { subject, question: prompt, writtenAt: input.writtenAt, resolution: inquiryResolution(resolution) } }),
      selection: input.selection,
      conversation,
      ...(session === undefined && { createdBy: conversationSessionCreatedBy(conversation) }),
    });
    const started = { status: 'dispatched', ...run, workspaceId, workspace: workspace.tag, agent: adapter.id } as const;
    // Nothing to record in these cases: the author answered, no artifact was named, or the Session
    // that continues is already on record as its reconstructor.
    if (resolution.mode === 'exact' || artifact === undefined || session !== undefined) return { ...started, resolution };

    // From now on, the new Session stands in for the author.
    const execution = { kind: 'headless', taskId: run.taskId } as const;
    const origin = { kind: 'session', workspaceId, resumeId: run.resumeId, agent: adapter.id, execution } as const;
    // Made from the task id, so each turn has its own: turn 'run-7' gives
    // 'artifact-reconstruction:run-7'.
    const fingerprint = `artifact-reconstruction:${run.taskId}`;
    // The turn has been started by now, so a failed write is only logged; an error would make the
    // caller believe that nothing was asked. Without the record, the next question about this
    // artifact will not find this Session.
    await service.provenanceStore
      .append({ artifact, action: 'reconstructed', origin, at: clock.now(), fingerprint })
      .catch((err: unknown) => log.warn('conversation_reconstruction_provenance.append_failed', { taskId: run.taskId, err }));
    // Adds the new Session to the resolution, which had no origin until now, so that the caller
    // sees at once who answers for the artifact.
    return { ...started, resolution: { ...resolution, origin } };
  }

  /** Null for an unknown turn. */
  async function read(taskId: string): Promise<ConversationReadResult | null> {
    const task = headlessTasks.get(taskId);
    if (task === null) return null;
    const { resumeId, wsId: workspaceId, agent, status, startedAt, parentTaskId, trigger } = task;
    const { finishedAt, durationMs, exitCode, signal, killed, processStarted } = task;
    const files = headlessLogPaths(service.headlessLogsDir, taskId);
    // The live output comes first, and the file is read only when there is none. A running turn
    // can thus be read before it ends.
    const structured = headlessTasks.liveOutput(taskId) ?? (await readStructuredOutput(files.structured));
    // For other states the file is not opened and the two stderr fields are absent from the
    // result.
    const stderr = status === 'failed' || status === 'interrupted' ? await readHeadlessStderr(files.stderr) : undefined;
    const error = headlessFailureSummary({ ...task, structured, ...stderr });
    return {
      taskId,
      resumeId,
      workspaceId,
      agent,
      status,
      startedAt,
      structured,
      parentTaskId,
      issueId: trigger?.issueId,
      finishedAt,
      durationMs,
      error,
      exitCode,
      signal,
      killed,
      processStarted,
      ...stderr,
    };
  }

  return {
    ask,
    /**
     * For the owner's questions. While one waits for a Session, his page can time out and send it again: it is not asked twice. Where he has asked
     * something else in between, as with "Sell half", "No, keep it" and "Sell half", it counts from now on only.
     */
    askOnce(
      question: Pick<ConversationAskInput, 'prompt' | 'target' | 'subject' | 'reconstruct' | 'writtenAt'>,
    ): Promise<ConversationAskResult> {
      // Two questions are the same when these four agree as text. `writtenAt` is left out, as a
      // resent question may bear another time. The order of properties within target and subject
      // counts, since it shows in the text.
      const name = JSON.stringify([question.prompt, question.target, question.subject, question.reconstruct]);
      const earlier = asking.get(name);
      // Say the first was written at 100. With the owner's last words at 100 or before, the repeat
      // shares the pending answer; with last words at 130, he has spoken since and the question is
      // put anew.
      if (earlier !== undefined && service.ownerWords.lastTalkAt() <= earlier.writtenAt) return earlier.answer;
      // Withdraws the earlier question if it has not reached its Session yet, so that its old
      // place in the conversation no longer counts.
      earlier?.caller.abort();
      asking.delete(name);
      const caller = new AbortController();
      // The same time goes to the dispatch and into the map, where the next repeat is compared
      // with it.
      const writtenAt = question.writtenAt ?? clock.now();
      // Once settled, the question is forgotten, and the same words are then asked afresh. The
      // test on `caller` matters when a newer question has taken over the name: the older one must
      // not remove its entry.
      const answer = ask({ ...question, writtenAt, callerGone: caller.signal }).finally(
        () => asking.get(name)?.caller === caller && asking.delete(name),
      );
      // There is no `await` between the lookup and this line, so two calls in a row cannot both
      // miss each other. Callers that share the entry also share its error, if it fails.
      asking.set(name, { writtenAt, answer, caller });
      return answer;
    },
    read,

    replyToIssue: service.replyToIssue,

    /** Reads a turn once it is over, or when the time is up or the signal fires; the turn itself goes on then. */
    async awaitConversationTask(
      taskId: string,
      { timeoutMs, signal }: { timeoutMs?: number | undefined; signal?: AbortSignal | undefined } = {},
    ): Promise<ConversationReadResult | null> {
      // An unknown turn or one already over is not waited for.
      if (headlessTasks.get(taskId)?.status === 'running') {
        // Ends the pause when the turn is over first. Without it the pause would stay behind, and
        // with no time limit it would do so for good.
        const over = new AbortController();
        const until = AbortSignal.any([over.signal, ...(signal ? [signal] : [])]);
        // Whichever comes first ends the wait. A missing limit counts as endless, and a fired
        // signal ends the pause early; neither touches the turn.
        await Promise.race([service.dispatches.waitUntilEnded(taskId), pause(timeoutMs ?? Infinity, clock, until)]);
        over.abort();
      }
      // Read only now, so the result shows the state after the wait. It can still be 'running' if
      // the time or the signal came first.
      return read(taskId);
    },
  };
}

/**
 * A Session is named as the origin in full. A human becomes 'user', and a workspace 'system'
 * without its id, which remains in the conversation's `source`.
 */
function executionOrigin(source: ConversationSource): ExecutionOrigin {
  const entry = 'conversation-ask';
  if (source.kind === 'session') return { kind: 'session', entry, workspaceId: source.workspaceId, resumeId: source.resumeId };
  return { kind: source.kind === 'human' ? 'user' : 'system', entry };
}

/**
 * Keeps the mode and the reason and drops origin and artifact. An exact resolution has no reason
 * to keep.
 */
const inquiryResolution = (resolution: ConversationDispatch['resolution']) =>
  resolution.mode === 'exact' ? { mode: resolution.mode } : { mode: resolution.mode, reason: resolution.reason };

function conversationSessionCreatedBy({ source, requestedTarget, resolution, subject }: ConversationDispatch): SessionCreatedBy {
  const caller =
    source.kind === 'session'
      ? ({ kind: 'agent', resumeId: source.resumeId, workspaceId: source.workspaceId } as const)
      : ({ kind: 'human' } as const);
  return {
    kind: 'conversation',
    caller,
    reason: conversationBirthReason(requestedTarget, resolution, subject),
    ...(subject && { subject }),
  };
}

/**
 * The first match counts, so the order matters. A comment on an Issue gives 'issue-comment'
 * whatever the target is; a chat harness gives 'harness-chat'; an artifact without an author gives
 * 'missing-origin', straight from the resolution.
 */
function conversationBirthReason(
  target: ConversationTarget,
  resolution: ConversationDispatch['resolution'],
  subject: InquirySubject | undefined,
) {
  if (subject?.kind === 'issue' && subject.commentId) return 'issue-comment';
  if (target.kind === 'harness') return `harness-${target.harness}` as const;
  if (resolution.mode === 'exact') return 'explicit-workspace';
  return resolution.reason === 'harness-default' ? 'harness-chat' : resolution.reason;
}

/**
 * The first line tells the agent whether it is new or continues its own reconstruction, and in
 * both cases that it is not the author. The question comes last and unchanged, after an empty
 * line.
 */
const reconstructionPrompt = (target: ConversationTarget, prompt: string, isContinued: boolean): string =>
  [
    isContinued
      ? 'You are continuing as the reconstruction analyst for this artifact, not the original author.'
      : 'You are a fresh worker reconstructing a follow-up, not the original author.',
    `Target: ${JSON.stringify(target)}`,
    'Answer the question directly. Inspect only the Workspace evidence needed for this question; do not inventory or broadly search by default.',
    'If the named artifact is missing, say so once and distinguish recovered facts from inference.',
    '',
    `Question: ${prompt}`,
  ].join('\n');
