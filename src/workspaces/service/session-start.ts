// Every new Session that its owner opens, and every one that he goes on with, starts here.
import { existsSync } from 'node:fs';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import type { RecordActivity } from '../activity-journal.ts';
import { isAgentRuntime, prepareAgentRuntimeWorkspace, type AdapterRegistry } from '../adapter-registry.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { WorkspaceServiceConfig } from '../config.ts';
import type { SessionConversations } from '../conversations/session-conversations.ts';
import {
  createSessionRuntimeBinding,
  resolveSessionRuntimeBinding,
  SessionRuntimeBindingError,
  type ResolvedSessionRuntime,
  type SessionRuntimeSelection,
} from '../launch/session-runtime-binding.ts';
import type { WorkspaceOperationGuard } from '../lifecycle/operation-guard.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import type { SessionRecord } from '../session-record.ts';
import { sessionPreferredTitle, type SessionRegistry } from '../session-registry.ts';
import type { ExecutionOrigin } from '../sessions/execution.ts';
import type { ResumeClaims } from '../sessions/resume-claims.ts';
import { resumeObstacle, type ResumeIdentityRecord, type ResumeRegistry } from '../sessions/resume-registry.ts';
import {
  readWorkspaceRuntimeSettings,
  rememberWorkspaceRuntimeBinding,
  resolveWorkspaceRuntimeSelection,
  type WorkspaceRuntimeSettings,
} from '../sessions/runtime-settings.ts';
import type { SessionCreatedBy } from '../sessions/session-birth.ts';
import type { ProductSessionCoordinator } from '../sessions/session-coordinator.ts';
import {
  pausedError,
  resumeObstacleError,
  sessionBusyError,
  sessionInUseError,
  SessionStartError,
  type SessionUse,
} from '../sessions/session-start-error.ts';
import type { ScrollbackStore } from '../terminal/scrollback-store.ts';
import type { TerminalSpawnContext } from '../terminal/session-pool.ts';
import { MANAGER_WORKSPACE_ID } from '../workspace-manager.ts';
import type { AgentLaunch } from './launch.ts';

/**
 * One shape for both cases: without `resumeId` a new Session is made, with it an existing one is
 * claimed and continued. Some fields are refused for an existing one, see `assertStartable`.
 */
export interface InteractiveSessionRequest {
  origin: ExecutionOrigin;
  /**
   * Left out, it means 'terminal'.
   */
  surface?: 'terminal' | 'webpi' | undefined;
  /**
   * Left out, the agent of the existing Session is taken, or else the default of the workspace.
   * For an existing Session it may name no other agent than its own.
   */
  agentId?: string | undefined;
  /** An existing Session; absent for a new one. */
  resumeId?: string | undefined;
  /**
   * It takes three ways. A new terminal gets it at its start, and a chat is sent it once it is
   * open. For an existing Session in a terminal it goes to the coordinator as `firstPrompt`, and
   * the terminal gets what `unreadFirstPrompt` then gives.
   */
  initialPrompt?: string | undefined;
  selection?: SessionRuntimeSelection;
  /**
   * A blank title counts as none, and the initial prompt takes its place as fallback.
   */
  title?: string | undefined;
  /** Of a new Session. */
  createdBy?: SessionCreatedBy | undefined;
  /** The headless run that the Session goes on from. */
  sourceRunId?: string | undefined;
}

/**
 * Claims guard a single Session and the operation guard a whole workspace; a start in a terminal
 * holds both until the terminal is open.
 */
export interface SessionStartNeeds extends SessionUse {
  home: string;
  config: Pick<WorkspaceServiceConfig, 'launcherRepoRoot'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  resumeRegistry: Pick<ResumeRegistry, 'get' | 'ensure'>;
  sessionRegistry: Pick<SessionRegistry, 'update'>;
  scrollbackStore: Pick<ScrollbackStore, 'read' | 'remove'>;
  /** The terminals that run, by the id of a Session's record. */
  pool: { get(recordId: string): object | undefined };
  sessionCoordinator: Pick<ProductSessionCoordinator, 'ensure'>;
  conversations: Pick<SessionConversations, 'identifyConversation' | 'settleFirstPrompt' | 'unreadFirstPrompt' | 'resumeIntentOf'>;
  claims: Pick<ResumeClaims, 'claim' | 'has' | 'release'>;
  operationGuard: Pick<WorkspaceOperationGuard, 'acquireForStart' | 'current'>;
  resolveDefaultAgentId: AgentLaunch['resolveDefaultAgentId'];
  interactive: {
    openTerminal(wsId: string, context: TerminalSpawnContext, origin: ExecutionOrigin): Promise<{ pid: number; startedAt: number }>;
    openWebSession(
      workspace: WorkspaceMeta,
      session: SessionRecord,
      origin: ExecutionOrigin,
    ): Promise<{ pid: number | null; startedAt: number }>;
    prompt(recordId: string, message: string): Promise<unknown>;
  };
  recordAgentRuntime: RecordActivity;
  log: Pick<StructuredLogger, 'info' | 'warn' | 'error'>;
}

/**
 * Both entries work in the same order: take the lease on the workspace and the claim on an
 * existing Session, settle the AI access, prepare the workspace, and then open the terminal or
 * chat. Whatever was taken is collected in a `DisposableStack`, so a failure at any step gives it
 * back.
 */
export function createSessionStart(needs: SessionStartNeeds) {
  const { home, config, adapters, resumeRegistry, sessionCoordinator, conversations, claims, operationGuard } = needs;
  const { resolveDefaultAgentId, interactive, recordAgentRuntime, scrollbackStore, log } = needs;

  /** Gives what the owner gets to see of the Session. Throws a `SessionStartError` when it can't be had. */
  async function spawnInteractiveSession(workspace: WorkspaceMeta, request: InteractiveSessionRequest) {
    const { surface = 'terminal', resumeId } = request;
    using held = new DisposableStack();
    // Claimed before the first await, so a second request for the same Session is refused at once
    // and does not queue for the workspace.
    const identity = resumeId === undefined ? undefined : claimIdentity(resumeId, workspace, held);
    await holdWorkspace(workspace.id, identity === undefined, held);

    // Read for new Sessions alone, as an existing one keeps its stored binding. Invalid settings
    // stop the start here, before anything is created.
    const settings = identity === undefined ? await readStartSettings(workspace) : undefined;
    const adapter = agentNamed(request.agentId ?? identity?.agent ?? (await resolveDefaultAgentId(workspace)));
    assertStartable(adapter, request, identity);
    const runtime =
      identity === undefined
        ? await chosenRuntime(adapter, workspace, settings, request.selection)
        : await storedRuntime(adapter, workspace, identity);
    // Comes before `ensureSession`, so that a workspace that can't be prepared does not leave a
    // new Session behind.
    await prepareWorkspace(adapter, workspace);
    const session = await ensureSession(workspace, adapter, request, identity, runtime);
    try {
      // `return await` is needed twice over: without it a rejection would miss the `catch` below,
      // and the lease and the claim would be released while the terminal was still opening.
      if (surface === 'terminal' && identity !== undefined) return await goOnInTerminal(workspace, session, request.origin, runtime);
      if (surface === 'terminal') return await beginInTerminal(workspace, session, request, runtime);
      held.dispose(); // the chat takes the workspace and the Session itself
      return { ...summaryOf(session), ...(await openChat(workspace, session, request)), surface };
    } catch (error) {
      throw startFailure('spawn_failed', error, session, surface);
    }
  }

  /** Goes on in a terminal with a Session of the roster, also when its agent has not begun a conversation yet. */
  async function resumeSession(workspace: WorkspaceMeta, adapter: CliAdapter, session: SessionRecord) {
    const { id: sessionId, wsId, resumeId, agent } = session;
    // A claimed Session does not count as running even if it has a terminal, because someone else
    // is at work on it; the claim further down then refuses the request.
    const isRunning = () => !claims.has(resumeId) && needs.pool.get(sessionId) !== undefined;
    if (isRunning()) return { alreadyRunning: true };
    using held = new DisposableStack();
    await holdWorkspace(wsId, false, held);
    // Asked again, because waiting for the lease may have lasted until another request had opened
    // the terminal. Without this a second start would follow.
    if (isRunning()) return { alreadyRunning: true };
    const identity = resumeRegistry.get(resumeId);
    const obstacle = resumeObstacle(identity);
    // Other obstacles do not stop the start here, whereas `claimIdentity` refuses every one.
    if (obstacle === 'retired' || obstacle === 'deleted') throw resumeObstacleError(obstacle);
    // Before its AI access is looked up: a change meanwhile would be shown, but not used.
    if (!claims.claim(resumeId)) throw sessionInUseError(needs, session);
    held.defer(() => claims.release(resumeId));
    const runtime = await storedRuntime(adapter, workspace, identity);
    // A Session without a stored binding gets the one that was just resolved, before its terminal
    // opens. Later starts then use the same access and do not have to work it out anew.
    if (runtime !== undefined && identity?.runtimeBinding === undefined)
      await resumeRegistry.ensure({ resumeId, wsId, agent, runtimeBinding: runtime.binding });
    await prepareWorkspace(adapter, workspace);
    try {
      return await goOnInTerminal(workspace, session, { kind: 'user', entry: 'session-resume' }, runtime);
    } catch (error) {
      throw startFailure('resume_failed', error, session, 'terminal');
    }
  }

  /** Reserves an existing Session, so that no other request can start or change it, and gives its identity. */
  function claimIdentity(resumeId: string, { id: wsId }: WorkspaceMeta, held: DisposableStack): ResumeIdentityRecord {
    // Lookup, checks and claim run without an await, so the identity can't change between them.
    // The release is deferred after the claim has succeeded, so a refused request never frees the
    // claim of another.
    const identity = resumeRegistry.get(resumeId);
    if (identity === undefined) throw resumeObstacleError('not_found');
    if (identity.wsId !== wsId) throw new SessionStartError('resume_wrong_workspace');
    const obstacle = resumeObstacle(identity);
    if (obstacle !== undefined) throw resumeObstacleError(obstacle);
    if (!claims.claim(resumeId)) throw sessionBusyError();
    held.defer(() => claims.release(resumeId));
    return identity;
  }

  /** Two presses of the same button make one new Session. One that is there is claimed by the first, so it waits for other starts. */
  async function holdWorkspace(wsId: string, isNew: boolean, held: DisposableStack): Promise<void> {
    // The first press holds the lease as 'interactive-session-start'; the second finds that name
    // and is refused without waiting. For an existing Session `isNew` is false, so it goes to
    // `acquireForStart` even while another start is under way.
    const isStarting = isNew && operationGuard.current(wsId) === 'interactive-session-start';
    const lease = isStarting ? null : await operationGuard.acquireForStart(wsId, 'interactive-session-start');
    // The guard is asked once more for the message; it may have become free by then, hence the
    // fallback text.
    if (lease === null)
      throw new SessionStartError('workspace_busy', `workspace is busy with ${operationGuard.current(wsId) ?? 'another operation'}`);
    held.use(lease);
  }

  // Undefined means that neither the request, the Session nor the workspace named an agent. That
  // is told apart from a name that no adapter goes by.
  function agentNamed(agentId: string | undefined): CliAdapter {
    if (agentId === undefined) throw new SessionStartError('no_agent_runtime', 'no agent runtime is registered');
    const adapter = adapters.get(agentId);
    if (adapter === undefined) throw new SessionStartError('unknown_agent', `no adapter: ${agentId}`);
    return adapter;
  }

  /** What a new Session is to run with: chosen now, or set for the workspace. Undefined for a program that is no agent. */
  async function chosenRuntime(
    adapter: CliAdapter,
    { id: wsId }: WorkspaceMeta,
    settings: WorkspaceRuntimeSettings | undefined,
    selection: SessionRuntimeSelection = {},
  ): Promise<ResolvedSessionRuntime | undefined> {
    if (!isAgentRuntime(adapter)) return undefined;
    const isManager = wsId === MANAGER_WORKSPACE_ID;
    // The manager's workspace has no stored settings (`readStartSettings` gives undefined for it),
    // so there the choice in the request stands alone.
    const chosen = isManager ? selection : resolveWorkspaceRuntimeSelection(settings, 'interactive', adapter.id, selection);
    return asStartError(() => createSessionRuntimeBinding({ adapter, selection: chosen, home }));
  }

  /** What an existing Session runs with; undefined for a program that is no agent. */
  async function storedRuntime(
    adapter: CliAdapter,
    { dir: cwd }: WorkspaceMeta,
    identity: Pick<ResumeIdentityRecord, 'runtimeBinding'> | undefined,
  ): Promise<ResolvedSessionRuntime | undefined> {
    if (!isAgentRuntime(adapter)) return undefined;
    // An identity that is missing or has no binding passes undefined on, and the resolver decides
    // what that means.
    return asStartError(() => resolveSessionRuntimeBinding({ adapter, cwd, binding: identity?.runtimeBinding, home }));
  }

  // Takes a function and not a promise, so that an error thrown before the first await is turned
  // into a `SessionStartError` too.
  async function asStartError<T>(resolve: () => Promise<T>): Promise<T> {
    try {
      return await resolve();
    } catch (err) {
      // Binding errors keep their own code and are not logged. Anything else is logged and gets
      // the general code 'session_runtime_failed'.
      if (err instanceof SessionRuntimeBindingError) throw new SessionStartError(err.code, err.message);
      log.warn('session_runtime.resolve_failed', { err });
      throw new SessionStartError('session_runtime_failed', errorMessage(err));
    }
  }

  async function prepareWorkspace(adapter: CliAdapter, { id: wsId, dir: cwd }: WorkspaceMeta): Promise<void> {
    try {
      await prepareAgentRuntimeWorkspace(adapter, { wsId, cwd, launcherRepoRoot: config.launcherRepoRoot });
    } catch (err) {
      // The original error goes to the log; the caller gets its message alone, under the code
      // 'bootstrap_failed'.
      log.error('adapter.prepare_workspace_failed', { wsId, agent: adapter.id, err });
      throw new SessionStartError('bootstrap_failed', errorMessage(err));
    }
  }

  // Finds or makes the record of the Session. For a new one `resumeId` and `agentSessionId` are
  // undefined, and `createdBy` is passed on for a new one alone, so that going on with a Session
  // does not alter its origin.
  async function ensureSession(
    { id: wsId }: WorkspaceMeta,
    { id: agent, namePrefix }: CliAdapter,
    { surface = 'terminal', initialPrompt, title, createdBy, sourceRunId }: InteractiveSessionRequest,
    identity: ResumeIdentityRecord | undefined,
    runtime: ResolvedSessionRuntime | undefined,
  ): Promise<SessionRecord> {
    const { session, created } = await sessionCoordinator
      .ensure({
        resumeId: identity?.resumeId,
        wsId,
        agent,
        namePrefix,
        agentSessionId: identity?.agentSessionId,
        runtimeBinding: runtime?.binding,
        metadata: identity === undefined && createdBy ? { createdBy } : undefined,
        surface,
        fallbackTitle: title?.trim() || initialPrompt,
        firstPrompt: surface === 'terminal' ? initialPrompt : undefined,
        sourceRunId,
      })
      .catch((error: unknown) => {
        throw new SessionStartError('resume_registry_failed', errorMessage(error));
      });
    // Noted when the coordinator made a record, not when it found one. The start does not wait for
    // the journal.
    if (created) void recordAgentRuntime('session.born', subjectOf(session));
    return session;
  }

  async function openChat(workspace: WorkspaceMeta, session: SessionRecord, { origin, initialPrompt }: InteractiveSessionRequest) {
    const { pid, startedAt } = await interactive.openWebSession(workspace, session, origin);
    // The prompt is addressed to the record's id, so the web session has to be open first.
    if (initialPrompt !== undefined) await interactive.prompt(session.id, initialPrompt);
    // A web session may have no process of its own; its null becomes 0, so that `pid` is a number
    // for both surfaces.
    return { pid: pid ?? 0, startedAt };
  }

  async function beginInTerminal(
    workspace: WorkspaceMeta,
    session: SessionRecord,
    { origin, initialPrompt }: InteractiveSessionRequest,
    runtime: ResolvedSessionRuntime | undefined,
  ) {
    const started = await openTerminal(session, origin, { initialPrompt, resume: undefined, sessionRuntime: runtime });
    // Remembered after the terminal has opened, so a choice that could not start does not become
    // the preset for the next Session.
    if (runtime !== undefined) await rememberChoice(workspace, session.agent, runtime);
    log.info('workspace.session_spawned', { ...started, seeded: initialPrompt !== undefined });
    return started;
  }

  // Used by both entries. Expects the caller to hold the claim, and hands the terminal the
  // conversation to resume, a prompt not yet read and the earlier screen output.
  async function goOnInTerminal(
    workspace: WorkspaceMeta,
    session: SessionRecord,
    origin: ExecutionOrigin,
    runtime: ResolvedSessionRuntime | undefined,
  ) {
    const { id: sessionId, wsId, resumeId, scrollbackFile } = session;
    // These two steps are awaited first, because `resumeIntentOf` and `unreadFirstPrompt` answer
    // at once from what is known by then.
    await conversations.identifyConversation(workspace, session);
    await conversations.settleFirstPrompt(workspace, session, 'switch to terminal');
    const resume = conversations.resumeIntentOf(session);
    const initialPrompt = conversations.unreadFirstPrompt(resumeId);
    const initialReplayBytes = scrollbackFile === undefined ? undefined : await scrollbackStore.read(scrollbackFile);
    const started = await openTerminal(session, origin, { resume, initialPrompt, sessionRuntime: runtime, initialReplayBytes });
    // The stored output is dropped after the terminal has opened. If opening fails, the file and
    // its name in the record both remain, and the next attempt can replay it.
    if (scrollbackFile !== undefined) {
      await scrollbackStore.remove(scrollbackFile);
      await needs.sessionRegistry.update(wsId, sessionId, { scrollbackFile: undefined }).catch((err: unknown) => {
        log.warn('session_registry.resume_update_failed', { wsId, sessionId, err }); // the terminal runs all the same
      });
    }
    // Without a scrollback file `initialReplayBytes` is undefined and the log shows 0 bytes.
    log.info('workspace.session_resumed', { ...started, resume: resume ?? null, scrollbackBytes: initialReplayBytes?.length ?? 0 });
    return started;
  }

  async function openTerminal(
    session: SessionRecord,
    origin: ExecutionOrigin,
    what: Omit<TerminalSpawnContext, 'recordId' | 'recordName' | 'agentId'>,
  ) {
    // Renames the fields of the record to those of the spawn context; they are set after the
    // spread of `what`, so the Session always decides them.
    const { id: recordId, wsId, name: recordName, agent: agentId } = session;
    const { pid, startedAt } = await interactive.openTerminal(wsId, { ...what, recordId, recordName, agentId }, origin);
    void recordAgentRuntime('runtime.started', { ...subjectOf(session), surface: 'terminal', cause: { kind: 'ui' } });
    return { ...summaryOf(session), pid, startedAt };
  }

  /** The next new Session of the workspace begins with the same choice. */
  async function rememberChoice({ id: wsId, dir }: WorkspaceMeta, agent: string, { binding }: ResolvedSessionRuntime): Promise<void> {
    // The manager's workspace keeps no such settings, and a directory that is gone has no place
    // for them.
    if (wsId === MANAGER_WORKSPACE_ID || !existsSync(dir)) return;
    // A failed write is just logged. Thrown, it would reach the `catch` of
    // `spawnInteractiveSession` and report a running terminal as 'spawn_failed'.
    await rememberWorkspaceRuntimeBinding(dir, 'interactive', agent, binding).catch((err: unknown) => {
      log.warn('workspace.runtime_preference_write_failed', { wsId, agent, err });
    });
  }

  /** Notes a failed start, and gives the error that tells of it. */
  function startFailure(
    code: 'spawn_failed' | 'resume_failed',
    err: unknown,
    session: SessionRecord,
    surface: 'terminal' | 'webpi',
  ): SessionStartError {
    // An error that `pausedError` recognises is given back as it is, without an error in the log
    // or a failure in the activity.
    const paused = pausedError(err);
    if (paused !== undefined) return paused;
    const error = errorMessage(err);
    const subject = { ...subjectOf(session), surface };
    // The code completes the event name: 'resume_failed' is logged as
    // 'workspace.session_resume_failed'.
    log.error(`workspace.session_${code}`, { ...subject, err });
    void recordAgentRuntime('runtime.spawn_failed', { ...subject, cause: { kind: 'ui' }, error });
    return new SessionStartError(code, error);
  }

  return { spawnInteractiveSession, resumeSession };
}

/** What the owner gets to see of a Session that was started. */
const summaryOf = (session: SessionRecord) => {
  // The title is null, not undefined, when the Session has none.
  const { id: sessionId, wsId, name, agent, resumeId } = session;
  return { sessionId, wsId, name, agent, resumeId, title: sessionPreferredTitle(session) ?? null };
};

/** How the activity of a workspace names a Session. */
export const subjectOf = ({ wsId: workspaceId, resumeId, agent, id: sessionRecordId }: SessionRecord) => ({
  workspaceId,
  resumeId,
  agent,
  sessionRecordId,
});

/** Refuses what the agent can't do, and a choice of AI access for a Session that has one. */
function assertStartable(
  adapter: CliAdapter,
  { surface, selection = {} }: InteractiveSessionRequest,
  identity: ResumeIdentityRecord | undefined,
): void {
  // Needs both the declared capability and the function that composes the command. A surface left
  // out passes, as it means the terminal.
  if (surface === 'webpi' && !(adapter.capabilities.web?.freshSession && adapter.composeWebCommand)) {
    throw new SessionStartError('unsupported_surface', 'This runtime cannot start a fresh GUI session');
  }
  // When the request names no agent, the adapter comes from the identity itself, so this can fail
  // only for an `agentId` that differs from the stored one.
  if (identity !== undefined && identity.agent !== adapter.id) throw new SessionStartError('resume_wrong_agent');
  // An empty object is no choice. The keys are counted, not their values, so a key that is set to
  // undefined does count as one.
  if (Object.keys(selection).length === 0) return;
  if (identity !== undefined) {
    throw new SessionStartError('resume_binding_conflict', 'A resumed Session reuses its persisted credential, model, and effort');
  }
  // Reached by new Sessions with a choice. `chosenRuntime` would give undefined for such a program
  // and drop the choice silently.
  if (!isAgentRuntime(adapter)) throw new SessionStartError('runtime_selection_unsupported');
}

/** The AI settings of a workspace for new Sessions: set by the owner, or last used. */
export async function readStartSettings({ id, dir }: WorkspaceMeta): Promise<WorkspaceRuntimeSettings | undefined> {
  if (id === MANAGER_WORKSPACE_ID) return undefined;
  const read = await readWorkspaceRuntimeSettings(dir);
  // Settings that exist but are invalid stop the start, so that a Session does not begin with
  // other access than the owner set. Any other failed read counts as no settings and gives
  // undefined.
  if (!read.ok && read.reason === 'invalid') throw new SessionStartError('workspace_runtime_settings_invalid', read.error);
  return read.ok ? read.settings : undefined;
}
