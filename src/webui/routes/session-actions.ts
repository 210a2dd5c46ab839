// How the owner pauses, resumes and deletes one Session of the roster.
import { refusal } from '../../core/http-error.ts';
import { subjectOf } from '../../workspaces/service/session-start.ts';
import type { SessionRecord } from '../../workspaces/session-record.ts';
import { sessionPreferredTitle } from '../../workspaces/session-registry.ts';
import { workspaceBusyError } from '../../workspaces/sessions/session-start-error.ts';
import type { SessionRouteOptions } from './session-view.ts';
import type { SessionService } from './session-service.ts';
import { assertAvailable, isInTerminalOrChat, resumeInUseRefusal } from './session-refusals.ts';
import { runtimeWorkspace } from './workspace-request.ts';

/**
 * A chat needs both: no terminal in the pool and an entry in `web`. With neither, the answer is
 * 'terminal'. Ask before stopping, as it depends on what is open at that moment.
 */
const surfaceOf = ({ pool, web }: Pick<SessionService, 'pool' | 'web'>, { id }: SessionRecord) =>
  pool.get(id) === undefined && web.get(id) !== null ? 'webpi' : 'terminal';

/** Ends what runs in the Session, which can be resumed afterwards. Gives whether something ran. */
export async function pauseSession({ service, log }: SessionRouteOptions, record: SessionRecord, via: 'pause' | 'stop'): Promise<boolean> {
  const { id: recordId, wsId, resumeId, agent } = record;
  // A failed claim does not end the pause by itself. If the session is open in a terminal or chat,
  // it is stopped without the claim; otherwise it is refused as in use.
  const isHeld = service.claimResume(resumeId);
  // While a Session is being opened, its start holds it. A silent agent can draw that out for minutes.
  if (!isHeld && !isInTerminalOrChat(service, record)) throw resumeInUseRefusal(service, record);
  try {
    const terminal = service.pool.get(recordId);
    // Taken before the stop, while the terminal can still be found in the pool. Only a shell's
    // output is kept.
    const output = agent === 'shell' ? terminal?.dumpReplayBuffer() : undefined;
    // Empty output counts as none, so no empty file is written. If the dump fails, the session is
    // paused without its scrollback.
    const scrollbackFile = output?.length
      ? await service.scrollbackStore.dump(wsId, recordId, output).catch((err: unknown) => {
          log.warn('scrollback.dump_failed', { wsId, sessionId: recordId, err });
          return undefined;
        })
      : undefined;
    const surface = surfaceOf(service, record);
    const wasRunning = await service.executions.stop(resumeId, `user-${via}`);
    const lastActiveAt = new Date().toISOString();
    // By now the execution has been stopped, so a failed update is logged and the pause still
    // counts. Without a dump the `scrollbackFile` key is left out, since passing it as undefined
    // is how `startTerminal` clears it.
    await service.sessionRegistry
      .update(wsId, recordId, { lastActiveAt, ...(scrollbackFile && { scrollbackFile }) })
      .catch((err: unknown) => {
        log.warn('session_registry.pause_update_failed', { wsId, sessionId: recordId, err });
      });
    log.info('workspace.session_paused', { wsId, sessionId: recordId, wasRunning, via, scrollback: scrollbackFile ?? null });
    // Not awaited, so the answer does not wait for the event; nothing is recorded if nothing ran.
    if (wasRunning) void service.recordAgentRuntime('runtime.stopped', { ...subjectOf(record), surface, status: 'paused' });
    return wasRunning;
  } finally {
    // Only a claim taken here is given back. Releasing without the check would free a session that
    // someone else holds.
    if (isHeld) service.releaseResume(resumeId);
  }
}

/** Ends the Session for good; its history stays. Gives whether something ran. */
export async function deleteSession({ service, log }: SessionRouteOptions, record: SessionRecord): Promise<boolean> {
  const { id: recordId, wsId, resumeId, scrollbackFile } = record;
  // Looked up before the stop, for the event at the end.
  const surface = surfaceOf(service, record);
  // Claimed without a gap: a background turn that waits for the Session would start as soon as that is free.
  const isClaimed = service.claimResume(resumeId);
  let wasRunning: boolean;
  try {
    // If the stop or the removal of the file throws, the claim is still released, but the session
    // is not marked as deleted.
    wasRunning = await service.executions.stop(resumeId, 'user-session-delete');
    if (scrollbackFile !== undefined) await service.scrollbackStore.remove(scrollbackFile);
  } finally {
    if (isClaimed) service.releaseResume(resumeId);
  }
  // Unlike the update in `pauseSession`, a failure here is not caught, so the caller learns that
  // the deletion did not complete.
  await service.deleteSessionPresence({ wsId, resumeId });
  await service.recentMessages.remove(record);
  log.info('workspace.session_deleted', { wsId, sessionId: recordId, wasRunning });
  if (wasRunning) void service.recordAgentRuntime('runtime.stopped', { ...subjectOf(record), surface, status: 'interrupted' });
  return wasRunning;
}

/** Goes on with the Session in a terminal. */
export async function resumeSession(options: SessionRouteOptions, record: SessionRecord) {
  const { service } = options;
  const { operationGuard } = service;
  const isRunning = () => !service.isResumeActive(record.resumeId) && service.pool.get(record.id) !== undefined;
  if (isRunning()) return { alreadyRunning: true };
  // The lease lasts until the function returns or throws, so it outlives the claim that is taken
  // inside it.
  using lease = await operationGuard.acquireForStart(record.wsId, 'interactive-session-start');
  if (lease === null) throw workspaceBusyError(operationGuard.current(record.wsId));
  // Asked again because another request may have opened the terminal while this one waited for the
  // lease.
  if (isRunning()) return { alreadyRunning: true };
  assertAvailable(service.resumeRegistry.get(record.resumeId));
  // Before its AI access is looked up: a change meanwhile would be shown, but not used.
  if (!service.claimResume(record.resumeId)) throw resumeInUseRefusal(service, record);
  try {
    // The `await` matters: without it, the `finally` would release the claim while the terminal is
    // still being opened.
    return await startTerminal(options, record);
  } finally {
    service.releaseResume(record.resumeId);
  }
}

async function startTerminal({ service, log }: SessionRouteOptions, record: SessionRecord) {
  const { id: recordId, wsId, resumeId, agent, name, scrollbackFile } = record;
  const identity = service.resumeRegistry.get(resumeId);
  const workspace = runtimeWorkspace(service, wsId, 'workspace_not_found');
  const adapter = service.adapters.get(agent);
  // A 500, since the unknown agent comes from the stored record and not from the request.
  if (adapter === undefined) throw refusal(500, 'unknown_agent', `record references unknown adapter: ${agent}`);
  const sessionRuntime = await service.sessionStart.storedRuntime(adapter, workspace, identity);
  // A session without a binding gets the one just found; an existing binding is not written again.
  if (sessionRuntime !== undefined && identity?.runtimeBinding === undefined) {
    await service.resumeRegistry.ensure({ resumeId, wsId, agent, runtimeBinding: sessionRuntime.binding });
  }
  // Both calls are awaited before the intent and the unread prompt are read, so that these follow
  // from the state they leave behind.
  await service.conversations.identifyConversation(workspace, record);
  await service.conversations.settleFirstPrompt(workspace, record, 'switch to terminal');
  const resume = service.conversations.resumeIntentOf(record);
  const initialPrompt = service.conversations.unreadFirstPrompt(resumeId);
  await service.sessionStart.prepareWorkspace(adapter, workspace);
  // Read ahead of the start, because the terminal gets these bytes as its replay when it opens.
  const initialReplayBytes = scrollbackFile === undefined ? undefined : await service.scrollbackStore.read(scrollbackFile);
  try {
    const context = { resume, initialPrompt, agentId: agent, recordId, recordName: name, sessionRuntime, initialReplayBytes };
    const { pid, startedAt } = await service.executions.openTerminal(wsId, context, { kind: 'user', entry: 'session-resume' });
    // The file goes only after the terminal has opened. A start that fails before leaves it in
    // place, and the next try can replay it.
    if (scrollbackFile !== undefined) {
      await service.scrollbackStore.remove(scrollbackFile);
      await service.sessionRegistry.update(wsId, recordId, { scrollbackFile: undefined }).catch((err: unknown) => {
        log.warn('session_registry.resume_update_failed', { wsId, sessionId: recordId, err }); // the terminal runs all the same
      });
    }
    const scrollbackBytes = initialReplayBytes?.length ?? 0;
    log.info('workspace.session_resumed', { wsId, sessionId: recordId, name, pid, agent, resume: resume ?? null, scrollbackBytes });
    void service.recordAgentRuntime('runtime.started', { ...subjectOf(record), surface: 'terminal', cause: { kind: 'ui' } });
    // A missing title becomes null, as JSON would drop an undefined one.
    return { sessionId: recordId, resumeId, wsId, name, pid, agent, startedAt, title: sessionPreferredTitle(record) ?? null };
  } catch (err) {
    throw service.sessionStart.startFailure('resume_failed', err, record, 'terminal');
  }
}
