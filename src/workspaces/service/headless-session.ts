import type { CliAdapter, ResumeIntent } from '../cli-adapter.ts';
import {
  createSessionRuntimeBinding,
  mergeSessionRuntimeSelection,
  nativeLogin,
  resolveSessionRuntimeBinding,
  type ResolvedSessionRuntime,
  type SessionRuntimeSelection,
} from '../launch/session-runtime-binding.ts';
import type { WorkspaceMeta } from '../lifecycle/workspace-registry.ts';
import { resumeObstacle, type ResumeIdentityRecord, type ResumeObstacle, type ResumeRegistry } from '../sessions/resume-registry.ts';
import type { SessionCreatedBy } from '../sessions/session-birth.ts';
import type { ProductSessionCoordinator } from '../sessions/session-coordinator.ts';
import type { FirstPrompts } from '../conversations/first-prompt.ts';
import { HeadlessResumeError } from '../sessions/resume-claims.ts';
import type { ReplaceSessionRuntime } from './session-runtime.ts';
import { workspaceRuntime } from './workspace-runtime.ts';

/** A Session as a headless run takes place in it. */
export interface HeadlessSession {
  resumeId: string;
  /** Its row in the roster. */
  recordId: string;
  runtime: ResolvedSessionRuntime;
  /** What the agent goes on with; nothing in a new Session. */
  conversation?: Extract<ResumeIntent, object> | undefined;
  isNew: boolean;
}

interface SessionRequest {
  workspace: WorkspaceMeta;
  adapter: CliAdapter;
  /** The title of a Session that has none. */
  prompt: string;
  selection?: SessionRuntimeSelection | undefined;
}

/** A turn of a Session that is there. Only `mayChangeAccess` lets a selection change the Session's AI access. */
type TurnRequest = SessionRequest & { mayChangeAccess: boolean };

const obstacleWords: Readonly<Record<ResumeObstacle, string>> = {
  not_found: 'resume conversation not found',
  retired: 'resume conversation is retired',
  deleted: 'resume conversation is deleted',
  not_ready: 'runtime session id has not been captured yet',
};
const cannotResume = (obstacle: ResumeObstacle) => new HeadlessResumeError(obstacle, obstacleWords[obstacle]);

export type HeadlessSessions = ReturnType<typeof createHeadlessSessions>;

/** The Sessions of headless runs: new ones, and ones that go on. */
export function createHeadlessSessions({
  home,
  resumeRegistry,
  firstPrompts,
  coordinator,
  replaceRuntime,
}: {
  home: string;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  firstPrompts: Pick<FirstPrompts, 'unreadFirstPrompt'>;
  coordinator: Pick<ProductSessionCoordinator, 'ensure'>;
  replaceRuntime: ReplaceSessionRuntime;
}) {
  async function ensureSession(
    { workspace, adapter, prompt }: SessionRequest,
    runtime: ResolvedSessionRuntime,
    more: { resumeId: string } | { metadata?: { createdBy: SessionCreatedBy } },
  ): Promise<Pick<HeadlessSession, 'resumeId' | 'recordId' | 'runtime'>> {
    const { identity, session } = await coordinator.ensure({
      wsId: workspace.id,
      agent: adapter.id,
      namePrefix: adapter.namePrefix,
      runtimeBinding: runtime.binding,
      surface: 'headless',
      fallbackTitle: prompt,
      ...more,
    });
    return { resumeId: identity.resumeId, recordId: session.id, runtime };
  }

  /** The Session's identity, when it can go on in this workspace with this agent. Throws why not. */
  function requireResumable(
    resumeId: string,
    { workspace, adapter }: Pick<SessionRequest, 'workspace' | 'adapter'>,
  ): ResumeIdentityRecord & { agentSessionId: string } {
    const identity = resumeRegistry.get(resumeId);
    const obstacle = resumeObstacle(identity);
    if (identity === undefined || (obstacle !== undefined && obstacle !== 'not_ready')) throw cannotResume(obstacle ?? 'not_found');
    const { wsId, agent, agentSessionId } = identity;
    if (wsId !== workspace.id) throw new HeadlessResumeError('wrong_workspace', 'resume conversation belongs to another workspace');
    if (agent !== adapter.id) throw new HeadlessResumeError('wrong_agent', `resume conversation belongs to ${agent}`);
    if (!agentSessionId) throw cannotResume('not_ready');
    if (firstPrompts.unreadFirstPrompt(resumeId) !== undefined)
      throw new HeadlessResumeError('not_ready', 'the agent has not begun yet with what the owner told it first');
    return { ...identity, agentSessionId };
  }

  /** The access of the Session's next turn; `isChosen` when the request chooses it. Changes nothing; throws why there can be no such turn. */
  async function resolveAccess(resumeId: string, { mayChangeAccess: mayChoose, ...request }: TurnRequest) {
    const { workspace, adapter, selection = {} } = request;
    const binding = requireResumable(resumeId, request).runtimeBinding;
    const isChosen = Object.values(selection).some(Boolean);
    if (isChosen && !mayChoose) {
      throw new HeadlessResumeError(
        'not_ready',
        'a resumed Session reuses its persisted credential, model, and effort; edit it through Session settings or conversation ask',
      );
    }
    const runtime = isChosen
      ? await createSessionRuntimeBinding({ adapter, home, selection: mergeSessionRuntimeSelection(binding ?? nativeLogin, selection) })
      : await resolveSessionRuntimeBinding({ adapter, cwd: workspace.dir, binding, home });
    return { runtime, isChosen };
  }

  return {
    resolveAccess,
    requireResumable,

    async create({ createdBy, ...request }: SessionRequest & { createdBy?: SessionCreatedBy | undefined }): Promise<HeadlessSession> {
      const runtime = await workspaceRuntime({ home, mode: 'headless', ...request });
      return { ...(await ensureSession(request, runtime, createdBy ? { metadata: { createdBy } } : {})), isNew: true };
    },

    /** Goes on with a Session that its caller holds. */
    async resume(resumeId: string, request: TurnRequest): Promise<HeadlessSession> {
      const { runtime, isChosen } = await resolveAccess(resumeId, request);
      if (isChosen) await replaceRuntime(request.workspace, request.adapter, resumeId, runtime);
      const { agentSessionId } = requireResumable(resumeId, request); // another access may have given it another id
      return { ...(await ensureSession(request, runtime, { resumeId })), conversation: { agentSessionId }, isNew: false };
    },
  };
}
