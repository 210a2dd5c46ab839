// Every new Session, and every one that is continued by its identity, starts here. The errors thrown here are the answers to the owner.
import { existsSync } from 'node:fs';
import { errorMessage } from '@corvask/base/error-code.ts';
import { HttpError, refusal } from '../../core/http-error.ts';
import type { StructuredLogger } from '../../core/logger.ts';
import { isAgentRuntime, prepareAgentRuntimeWorkspace } from '../../workspaces/adapter-registry.ts';
import type { CliAdapter } from '../../workspaces/cli-adapter.ts';
import {
  createNativeSessionRuntimeBinding,
  createSessionRuntimeBinding,
  resolveSessionRuntimeBinding,
  SessionRuntimeBindingError,
  type ResolvedSessionRuntime,
  type SessionRuntimeSelection,
} from '../../workspaces/launch/session-runtime-binding.ts';
import type { WorkspaceMeta } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import { sessionPreferredTitle } from '../../workspaces/session-registry.ts';
import type { ExecutionOrigin } from '../../workspaces/sessions/execution.ts';
import { projectPublicSession } from '../../workspaces/sessions/public-session.ts';
import { resumeObstacle, sessionPresence, type ResumeIdentityRecord } from '../../workspaces/sessions/resume-registry.ts';
import {
  readWorkspaceRuntimeSettings,
  rememberWorkspaceRuntimeBinding,
  resolveWorkspaceRuntimeSelection,
  type WorkspaceRuntimeSettings,
} from '../../workspaces/sessions/runtime-settings.ts';
import type { SessionCreatedBy } from '../../workspaces/sessions/session-birth.ts';
import { MANAGER_WORKSPACE_ID } from '../../workspaces/workspace-manager.ts';
import { resumeRefusal, pausedRefusal, resumeBusyRefusal, workspaceBusyRefusal } from './session-refusals.ts';
import { validIds } from './session-request.ts';
import type { SessionService } from './session-service.ts';

export interface SessionLaunchOptions {
  service: SessionService;
  home: string;
  /** Holds what ships with the system. */
  appHome: string;
  log: Pick<StructuredLogger, 'info' | 'warn' | 'error'>;
}

/** What every router of Sessions gets. */
export interface SessionRouteOptions extends SessionLaunchOptions {
  launch: SessionLaunch;
}

/**
 * Who asks, and what is to run. With a `resumeId`, the agent, if named, must be the recorded one,
 * and `selection` must be empty; `launch` refuses anything else with a 400.
 */
export interface SessionLaunchRequest {
  origin: ExecutionOrigin;
  surface?: 'terminal' | 'webpi' | undefined;
  agentId?: string | undefined;
  /** An existing Session; absent for a new one. */
  resumeId?: string | undefined;
  initialPrompt?: string | undefined;
  selection?: SessionRuntimeSelection;
  title?: string | undefined;
  /** Of a new Session. */
  createdBy?: SessionCreatedBy | undefined;
  /** The headless run that the Session goes on from. */
  sourceRunId?: string | undefined;
}

export type SessionLaunch = ReturnType<typeof createSessionLaunch>;

/**
 * The claims and leases that these functions take are held by the service, not by this closure, so
 * a caller must pass the same service everywhere for starts to exclude each other.
 */
export function createSessionLaunch({ service, home, log }: SessionLaunchOptions) {
  const { operationGuard, resumeRegistry, sessionRegistry, executions } = service;

  /** Reserves an existing Session for the caller, so that no other request can start or change it, and gives its identity. */
  function claimForResume(resumeId: string, { id: wsId }: WorkspaceMeta): ResumeIdentityRecord {
    const identity = resumeRegistry.get(resumeId);
    if (identity === undefined) throw resumeRefusal('not_found');
    if (identity.wsId !== wsId) throw refusal(400, 'resume_wrong_workspace');
    const obstacle = resumeObstacle(identity);
    if (obstacle !== undefined) throw resumeRefusal(obstacle);
    // The claim comes last and nothing is awaited since the identity was read. A refusal above
    // therefore leaves nothing to release; after a successful claim, releasing is up to the
    // caller.
    if (!service.claimResume(resumeId)) throw resumeBusyRefusal();
    return identity;
  }

  async function adapterFor(agentId: string | undefined): Promise<CliAdapter> {
    if (agentId === undefined) throw refusal(400, 'no_agent_runtime', 'no agent runtime is registered');
    const adapter = service.adapters.get(agentId);
    if (adapter === undefined) throw refusal(400, 'unknown_agent', `no adapter: ${agentId}`);
    return adapter;
  }

  /** What an existing Session runs with; undefined for a program that is no agent. */
  async function resolveStoredRuntime(
    adapter: CliAdapter,
    { dir: cwd }: WorkspaceMeta,
    identity: Pick<ResumeIdentityRecord, 'runtimeBinding'> | undefined,
  ): Promise<ResolvedSessionRuntime | undefined> {
    // This early exit lets `launch` call here for a new program that is no agent, too, with
    // `identity` undefined.
    if (!isAgentRuntime(adapter)) return undefined;
    const binding = identity?.runtimeBinding;
    // A Session without a stored binding gets a native one; `cwd` and `home` matter only for
    // resolving a stored one.
    return refuseOnBindingError('session_runtime_failed', () =>
      binding === undefined
        ? createNativeSessionRuntimeBinding({ adapter })
        : resolveSessionRuntimeBinding({ adapter, cwd, binding, home }),
    );
  }

  // Runs `make` and turns its failure into an answer. A binding error keeps its own code as a 400;
  // anything else is logged and becomes a 500 with the code in `error`.
  async function refuseOnBindingError<T>(error: string, make: () => T | Promise<T>): Promise<T> {
    try {
      // The `await` is needed: without it a rejected promise would leave this function past the
      // `catch`.
      return await make();
    } catch (err) {
      if (err instanceof SessionRuntimeBindingError) throw refusal(400, err.code, err.message);
      log.warn('session_runtime.resolve_failed', { err });
      throw refusal(500, error, errorMessage(err));
    }
  }

  async function prepareWorkspace(adapter: CliAdapter, { id: wsId, dir: cwd }: WorkspaceMeta): Promise<void> {
    try {
      await prepareAgentRuntimeWorkspace(adapter, { wsId, cwd, launcherRepoRoot: service.config.launcherRepoRoot });
    } catch (err) {
      log.error('adapter.prepare_workspace_failed', { wsId, agent: adapter.id, err });
      throw refusal(500, 'bootstrap_failed', errorMessage(err));
    }
  }

  /** Starts a Session and gives what the owner gets to see of it. */
  async function launch(workspace: WorkspaceMeta, request: SessionLaunchRequest) {
    const { origin, surface = 'terminal', resumeId, initialPrompt, selection = {}, createdBy, sourceRunId } = request;
    const { id: wsId, dir } = workspace;
    // Stands before the `try` on purpose: if the claim is refused because another request holds
    // it, the `finally` below must not release it.
    const identity = resumeId === undefined ? undefined : claimForResume(resumeId, workspace);
    const releases: (() => void)[] = resumeId === undefined ? [] : [() => service.releaseResume(resumeId)];
    // Gives back what was taken so far. `splice(0)` empties the list first, so a second call does
    // nothing: the web branch releases early, and the `finally` then finds an empty list.
    const release = () => {
      for (const releaseOne of releases.splice(0)) releaseOne();
    };
    try {
      // Two presses of the same button make one new Session. One that is there is claimed by the first, so it waits for other starts.
      const isStarting = resumeId === undefined && operationGuard.current(wsId) === 'interactive-session-start';
      const lease = isStarting ? null : await operationGuard.acquireForStart(wsId, 'interactive-session-start');
      // No lease means that a new Session is already being started here, or that the guard granted
      // none. The holder is read again, as it may have changed during the wait.
      if (lease === null) throw workspaceBusyRefusal(operationGuard.current(wsId));
      releases.push(lease.release);
      // A new Session of the manager workspace is not fresh in this sense: the saved settings are
      // neither read for it nor updated by it.
      const isFresh = identity === undefined && wsId !== MANAGER_WORKSPACE_ID;
      const settings = isFresh ? await settingsOf(workspace) : undefined;
      // The agent named in the request goes first, then the recorded one, then the default of the
      // workspace, which is looked up only if both others are absent.
      const adapter = await adapterFor(request.agentId ?? identity?.agent ?? (await service.resolveDefaultAgentId(workspace)));
      const agent = adapter.id;
      // Holds for a resumed Session as well, since `identity` is not consulted here.
      if (surface === 'webpi' && !(adapter.capabilities.web?.freshSession && adapter.composeWebCommand)) {
        throw refusal(400, 'unsupported_surface', 'This runtime cannot start a fresh GUI session');
      }
      // Counts keys, not values: `{ model: undefined }` would pass for a choice and get a resume
      // refused. Callers must leave out what was not chosen.
      const isChosen = Object.keys(selection).length > 0;
      if (identity !== undefined) {
        // Comes into play when a request names an agent other than the recorded one.
        if (identity.agent !== agent) throw refusal(400, 'resume_wrong_agent');
        const message = 'A resumed Session reuses its persisted credential, model, and effort';
        if (isChosen) throw refusal(400, 'resume_binding_conflict', message);
      }
      if (isChosen && !isAgentRuntime(adapter)) throw refusal(400, 'runtime_selection_unsupported');
      // Saved settings are combined with the choice for fresh Sessions only. For a resumed one the
      // selection is empty by now, and what it runs with comes from its stored binding.
      const chosen = isFresh ? resolveWorkspaceRuntimeSelection(settings, 'interactive', agent, selection) : selection;
      // Three outcomes: a new agent Session gets a new binding, a resumed one its stored or a
      // native one, and a program that is no agent gets undefined.
      const sessionRuntime =
        identity === undefined && isAgentRuntime(adapter)
          ? await refuseOnBindingError('session_runtime_failed', () => createSessionRuntimeBinding({ adapter, selection: chosen, home }))
          : await resolveStoredRuntime(adapter, workspace, identity);
      // Done before the Session is registered, so that a failed preparation leaves no new row
      // behind.
      await prepareWorkspace(adapter, workspace);
      // Gives the row to start, with `created` telling whether it is new. The name prefix falls
      // back to the first letter of the agent, so `claude` gives `c`. A blank title gives way to
      // the prompt. `firstPrompt` is stored for terminals only, because a web Session is sent its
      // prompt after it has opened.
      const { session, created } = await service.sessionCoordinator
        .ensure({
          resumeId,
          wsId,
          agent,
          namePrefix: adapter.namePrefix ?? (agent.slice(0, 1) || 's'),
          agentSessionId: identity?.agentSessionId,
          runtimeBinding: sessionRuntime?.binding,
          metadata: resumeId === undefined && createdBy ? { createdBy } : undefined,
          surface,
          fallbackTitle: request.title?.trim() || initialPrompt,
          firstPrompt: surface === 'terminal' ? initialPrompt : undefined,
          sourceRunId,
        })
        .catch((error: unknown) => {
          throw refusal(500, 'resume_registry_failed', errorMessage(error));
        });
      const subject = { workspaceId: wsId, resumeId: session.resumeId, agent, sessionRecordId: session.id };
      const summary = { sessionId: session.id, wsId, name: session.name, agent, resumeId: session.resumeId };
      const title = sessionPreferredTitle(session) ?? null;
      // Not awaited, so the start doesn't wait for the record. It comes before the start, and a
      // Session whose start then fails has still been reported as born.
      if (created) void service.recordAgentRuntime('session.born', subject);
      // From here on a failure is logged and recorded as a failed start. The refusals above skip
      // that and go to the owner as they are.
      try {
        if (surface === 'webpi') {
          release(); // the start takes the workspace and the Session itself
          const { pid, startedAt } = await executions.openWebSession(workspace, session, origin);
          if (initialPrompt !== undefined) await service.web.prompt(session.id, initialPrompt);
          // A web Session for which no pid is given is reported with 0, so `pid` is a number on
          // both surfaces.
          return { ...summary, pid: pid ?? 0, startedAt, title, surface };
        }
        // Must precede the two reads below: the unread prompt and the resume intent are to be
        // asked of a conversation that has been identified and settled.
        if (identity !== undefined) {
          await service.conversations.identifyConversation(workspace, session);
          await service.conversations.settleFirstPrompt(workspace, session, 'switch to terminal');
        }
        // A resumed terminal is not handed the prompt of this request, but the first prompt that
        // its conversation has not read yet, if there is one.
        const firstPrompt = identity === undefined ? initialPrompt : service.conversations.unreadFirstPrompt(identity.resumeId);
        const resume = identity && service.conversations.resumeIntentOf(session);
        const context = {
          resume,
          agentId: agent,
          initialPrompt: firstPrompt,
          recordId: session.id,
          recordName: session.name,
          sessionRuntime,
        };
        const { pid, startedAt } = await executions.openTerminal(wsId, context, origin);
        // Remembered only once the terminal is open, so a choice that fails to start never becomes
        // the preference. The folder may have gone in the meantime, hence the check. A failed
        // write is only logged, because the Session already runs.
        if (isFresh && sessionRuntime !== undefined && existsSync(dir)) {
          await rememberWorkspaceRuntimeBinding(dir, 'interactive', agent, sessionRuntime.binding).catch((err: unknown) => {
            log.warn('workspace.runtime_preference_write_failed', { wsId, agent, err });
          });
        }
        log.info('workspace.session_spawned', {
          wsId,
          sessionId: session.id,
          name: session.name,
          pid,
          agent,
          resume: identity?.agentSessionId ?? null,
          seeded: identity === undefined && initialPrompt !== undefined,
        });
        void service.recordAgentRuntime('runtime.started', { ...subject, surface, cause: { kind: 'ui' } });
        return { ...summary, pid, startedAt, title };
      } catch (err) {
        throw startFailure('spawn_failed', err, { ...subject, surface });
      }
    } finally {
      release();
    }
  }

  /** Logs a failed start, and gives the answer for it. */
  function startFailure(code: 'spawn_failed' | 'resume_failed', err: unknown, subject: Record<string, unknown>): HttpError {
    // A pause is answered before anything is logged or recorded, so it does not count as a failed
    // start.
    const paused = pausedRefusal(err);
    if (paused !== undefined) return paused;
    const error = errorMessage(err);
    // The code is part of the event name: `spawn_failed` is logged as
    // `workspace.session_spawn_failed`.
    log.error(`workspace.session_${code}`, { ...subject, err });
    void service.recordAgentRuntime('runtime.spawn_failed', { ...subject, cause: { kind: 'ui' }, error });
    return refusal(500, code, error);
  }

  // Joins the stored row with what is live at this moment, so the result is a snapshot. Without an
  // identity, the members taken from it are undefined.
  function publicSession(record: SessionRecord) {
    const { id, resumeId } = record;
    const identity = resumeRegistry.get(resumeId);
    return projectPublicSession(record, {
      terminal: service.pool.get(id),
      web: service.web.get(id),
      execution: executions.current(resumeId),
      runtimeBinding: identity?.runtimeBinding,
      displayName: identity?.displayName,
      presence: identity && sessionPresence(identity),
      createdBy: identity?.metadata?.createdBy,
      latestExecution: service.headlessTasks.latestForResumeId(resumeId),
      issueTitleFor: service.issueTracker.titleOf,
    });
  }

  /** The row of a Session that has just been started. */
  function startedRecord(wsId: string, recordId: string, missing: string): SessionRecord {
    const record = sessionRegistry.get(wsId, recordId);
    if (record === undefined) throw refusal(500, 'registry_failed', missing);
    return record;
  }

  /** The Session that a path names. */
  function recordOf(path: Record<'id' | 'sid', string>): SessionRecord {
    const { id, sid: recordId } = validIds(path);
    const record = sessionRegistry.get(id, recordId);
    if (record === undefined) throw refusal(404, 'not_found');
    return record;
  }

  return { launch, recordOf, publicSession, startedRecord, resolveStoredRuntime, prepareWorkspace, startFailed: startFailure };
}

/** The AI settings of a workspace for new Sessions: set by the owner, or last used. */
export async function settingsOf({ dir }: WorkspaceMeta): Promise<WorkspaceRuntimeSettings | undefined> {
  // Settings that can't be read for a reason other than being invalid count as none. Invalid ones
  // stop the start with a 400 rather than being passed over.
  const read = await readWorkspaceRuntimeSettings(dir);
  if (!read.ok && read.reason === 'invalid') throw refusal(400, 'workspace_runtime_settings_invalid', read.error);
  return read.ok ? read.settings : undefined;
}
