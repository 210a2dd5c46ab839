// A Session as others may see it. The agent's own id of the conversation stays inside.
import type { HeadlessTaskRegistry } from '../headless/task-registry.ts';
import { projectPublicSessionRuntime, type SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';
import type { SessionRecord } from '../session-record.ts';
import type { SessionExecutionManager } from './execution-manager.ts';
import { isAtWork, type SessionExecutionRecord } from './execution.ts';
import { sessionPresence, type ResumeRegistry, type SessionPresence } from './resume-registry.ts';
import { projectSessionPresentationTitle, type IssueTitles, type PresentedSession } from './session-title.ts';

interface LiveProcess {
  pid: number | null;
  startedAt: number;
}

interface PublicSessionContext extends Omit<PresentedSession, 'record'> {
  /** What runs in the Session now, and the terminal or chat where it is shown. */
  execution?: Readonly<SessionExecutionRecord> | null;
  terminal?: LiveProcess | undefined;
  web?: LiveProcess | null | undefined;
  runtimeBinding?: SessionRuntimeBinding | undefined;
  displayName?: string | undefined;
  presence?: SessionPresence | undefined;
}

export type PublicSession = ReturnType<typeof projectPublicSession>;

export function projectPublicSession(record: SessionRecord, context: PublicSessionContext = {}) {
  const { execution = null, terminal, web, runtimeBinding, displayName, presence } = context;
  const live = terminal ?? web;
  const isUp = execution !== null && execution.phase !== 'starting' && (live || execution.surface === 'headless');
  const state = isUp ? ('running' as const) : ('paused' as const);
  const { id, wsId, agent, name, createdAt, lastActiveAt, resumeId } = record;
  return {
    id,
    wsId,
    agent,
    name,
    createdAt,
    lastActiveAt,
    state,
    /** It may run, and have nothing to do. */
    atWork: isAtWork(execution),
    // What a background turn took over is the owner's again afterwards.
    surface: web
      ? ('webpi' as const)
      : terminal
        ? ('terminal' as const)
        : (state === 'paused' && record.ownerSurface) || (record.surface ?? 'terminal'),
    resumeId,
    pid: live?.pid ?? null,
    startedAt: live?.startedAt ?? null,
    title: projectSessionPresentationTitle({ record, ...context }) ?? null,
    ...(displayName && { displayName }),
    sourceRunId: record.sourceRunId ?? null,
    ...(presence && { presence }),
    ...(runtimeBinding && { runtime: projectPublicSessionRuntime(runtimeBinding) }),
  };
}

interface SessionSources {
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'latestForResumeId'>;
  executions: Pick<SessionExecutionManager, 'current'>;
  /** The terminals and the chats that run, by the id of a Session's record. */
  pool: { get(recordId: string): LiveProcess | undefined };
  web: { get(recordId: string): LiveProcess | null };
  issueTitleFor: IssueTitles;
}

/** Gives a Session with all that is known of it now. */
export const createPublicSessionView =
  ({ resumeRegistry, headlessTasks, executions, pool, web, issueTitleFor }: SessionSources) =>
  (record: SessionRecord): PublicSession => {
    const { id, resumeId } = record;
    const identity = resumeRegistry.get(resumeId);
    return projectPublicSession(record, {
      terminal: pool.get(id),
      web: web.get(id),
      execution: executions.current(resumeId),
      runtimeBinding: identity?.runtimeBinding,
      displayName: identity?.displayName,
      presence: identity && sessionPresence(identity),
      createdBy: identity?.metadata?.createdBy,
      latestExecution: headlessTasks.latestForResumeId(resumeId),
      issueTitleFor,
    });
  };
