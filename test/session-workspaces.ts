// For tests of the Session routes: workspaces with real files, stores and executions, whose agents are stand-ins.
import { mkdir } from 'node:fs/promises';
import { systemClock } from '@corvask/base/clock.ts';
import { tempHome } from '@corvask/testing/temp-home.ts';
import type { SessionService } from '#src/webui/routes/session-service.ts';
import { createWorkspaceSessionRoutes } from '#src/webui/routes/workspace-sessions.ts';
import { createBuiltinAdapterRegistry } from '#src/workspaces/adapters/builtin.ts';
import { HeadlessTaskRegistry } from '#src/workspaces/headless/task-registry.ts';
import { WorkspaceOperationGuard } from '#src/workspaces/lifecycle/operation-guard.ts';
import type { WorkspaceMeta } from '#src/workspaces/lifecycle/workspace-registry.ts';
import type { WebLaunchOptions } from '#src/workspaces/service/interactive-sessions.ts';
import type { SpawnInputs } from '#src/workspaces/service/launch.ts';
import { createConversationIds } from '#src/workspaces/conversations/conversation-ids.ts';
import { createFirstPrompts } from '#src/workspaces/conversations/first-prompt.ts';
import { createSessionConversations } from '#src/workspaces/conversations/session-conversations.ts';
import { HeadlessResumeError } from '#src/workspaces/sessions/resume-claims.ts';
import { createSessionEnd, type SessionEndNeeds } from '#src/workspaces/service/session-end.ts';
import { createSessionPresence } from '#src/workspaces/service/session-presence.ts';
import { createSessionStart, type SessionStartNeeds } from '#src/workspaces/service/session-start.ts';
import { createRuntimeReplacement } from '#src/workspaces/service/session-runtime.ts';
import { SessionRegistry } from '#src/workspaces/session-registry.ts';
import { SessionExecutionManager } from '#src/workspaces/sessions/execution-manager.ts';
import { executionConfiguration, type ExecutionOrigin } from '#src/workspaces/sessions/execution.ts';
import { titleFromId } from '#src/workspaces/issues/issue-title.ts';
import { createPublicSessionView } from '#src/workspaces/sessions/public-session.ts';
import { ResumeRegistry } from '#src/workspaces/sessions/resume-registry.ts';
import { ProductSessionCoordinator } from '#src/workspaces/sessions/session-coordinator.ts';
import { WorkspaceSessionRuntimeStore } from '#src/workspaces/sessions/session-dossiers.ts';
import type { WebSessionSnapshot } from '#src/workspaces/web-session/web-transport.ts';
import { MANAGER_WORKSPACE_ID, MANAGER_WORKSPACE_TAG } from '#src/workspaces/workspace-manager.ts';
import { recordedLogger } from './recorded-logger.ts';
import { routeClient } from './route-client.ts';
import type { TerminalSpawnContext } from '#src/workspaces/terminal/session-pool.ts';

/** How a start that worked is answered. */
export type StartAnswer = [status: number, session: { sessionId: string; resumeId: string }];

/**
 * What run notes down for one start: the surface, the origin's entry as plain text, and whatever
 * came along with it, which is a terminal's spawn context or the launch options of a web session.
 */
type Start = { surface: 'terminal' | 'webpi'; origin: string } & Partial<TerminalSpawnContext> & WebLaunchOptions;

const refreshSessionTitles = async () => undefined;

/** The workspaces "desk" and "lab"; `templates` says what they were made from. */
export async function sessionWorkspaces({
  files = {},
  templates = {},
}: { files?: Record<string, unknown>; templates?: Record<string, string> } = {}) {
  // The given files come first, before the stores below load from the same home, so a test can
  // seed saved state, for example under `state/resume-identities.json`.
  const home = await tempHome(files);
  const { logger: log, taken: logged } = recordedLogger();
  const workspaces: WorkspaceMeta[] = ['desk', 'lab'].map((id) => ({
    id,
    tag: id,
    dir: home.path('workspaces', id),
    createdAt: new Date(0).toISOString(),
    template: templates[id],
  }));
  // Making these directories also makes their parent, which is the directory of the manager
  // workspace below.
  for (const { dir } of workspaces) await mkdir(dir, { recursive: true });
  const managerWorkspace = { id: MANAGER_WORKSPACE_ID, tag: MANAGER_WORKSPACE_TAG, dir: home.path('workspaces'), createdAt: '' };
  // Looks in the list anew at each call. A test that takes a workspace out of the returned array,
  // in place, thereby makes it unknown to everything that asks here or through the registry.
  const active = (id: string) => workspaces.find((workspace) => workspace.id === id);

  const dossiers = new WorkspaceSessionRuntimeStore((wsId) => [{ root: home.root, directory: `dossiers/${wsId}` }]);
  const resumeRegistry = await ResumeRegistry.load({ path: home.path('state/resume-identities.json'), dossiers, log });
  const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
  const headlessTasks = await HeadlessTaskRegistry.load(home.path('state/headless-tasks.json'), log);
  // Read once, so the manager's clock stands still from here on; its other functions remain those
  // of the system clock.
  const openedAt = Date.now();
  const manager = await SessionExecutionManager.open({
    // A start and the stop after it are as one moment, however long this machine takes.
    clock: { ...systemClock, now: () => openedAt },
    path: home.path('state/session-executions.json'),
    home: home.root,
    // Ties the two stores together: the manager passes an execution record on, and the session
    // registry projects it onto its own records.
    project: (record) => sessionRegistry.projectExecution(record),
    log,
  });
  // The adapters get this environment in place of the test process's own, with the temporary
  // directory as home.
  const adapters = createBuiltinAdapterRegistry({ env: { HOME: home.root, PATH: '' }, appHome: home.root });
  const operationGuard = new WorkspaceOperationGuard();
  // The manager's own claims, shared with the routes, the presence and isFree. A claim that one of
  // them takes therefore counts for all the others.
  const { claims } = manager;

  // Starts, activity and prompts are only added to, in the order in which things happen, so a test
  // can compare whole lists.
  const starts: Start[] = [];
  const activity: string[] = [];
  const prompts: string[] = [];
  // What runs now, by record ID. Claims and executions go by resume ID instead, so run needs both
  // from the record.
  const terminals = new Map<string, { pid: number; startedAt: number; dumpReplayBuffer: () => Uint8Array }>();
  const conversations = new Map<string, WebSessionSnapshot>();
  const scrollback = new Map<string, Buffer>();
  /** Runs before each start; what it throws is why the start fails. */
  const faults = { start: async () => undefined as unknown };

  /** Runs a stand-in in the Session, in place of whatever ran there. */
  async function run(wsId: string, recordId: string, start: Start, from: ExecutionOrigin, up: () => void): Promise<void> {
    // The Session must be in the registry before it can start here: its resume ID and agent are
    // taken from the record, not from the caller.
    const record = sessionRegistry.get(wsId, recordId)!;
    const { resumeId, agent } = record;
    await manager.stop(resumeId, 'switch');
    // Noted before anything can fail, so a start that is made to fail through `faults` is in the
    // list too.
    starts.push(start);
    const request = {
      workspaceId: wsId,
      resumeId,
      recordId,
      agent,
      surface: start.surface,
      intent: 'fresh' as const,
      origin: from,
      configuration: executionConfiguration(resumeRegistry.get(resumeId)?.runtimeBinding),
    };
    await manager.start(request, {
      async start() {
        // A fault is thrown before up runs, so a failed start leaves neither a terminal nor a
        // conversation behind.
        await faults.start();
        up();
        return { value: undefined, completed: new Promise(() => undefined) };
      },
      // Clears both maps, since it doesn't know on which surface the Session ran; deleting an
      // absent key does nothing.
      async stop() {
        terminals.delete(recordId);
        conversations.delete(recordId);
      },
    });
  }

  // Shared by prompt, respond and abort. For a Session that isn't running it rejects before act is
  // called, so nothing is added to the prompts. Otherwise the caller gets the stored snapshot,
  // which act may use but here never changes.
  async function conversation(recordId: string, act: (snapshot: WebSessionSnapshot) => void): Promise<WebSessionSnapshot> {
    const snapshot = conversations.get(recordId);
    if (snapshot === undefined) throw new Error(`Web session is not running: ${recordId}`);
    act(snapshot);
    return snapshot;
  }

  // The list is the live array and not a copy, so a departed workspace is missing here at once as
  // well.
  const registry = { get: active, list: () => workspaces };
  const conversationIds = createConversationIds({ sessionRegistry, resumeRegistry, log });

  // Everything that doesn't itself have to be built from other parts. The omitted members, such as
  // sessionStart and pauseSession, are added further down, from this same object; `executions`
  // lacks its prompt until then, because that comes from `web`.
  const parts: Omit<SessionService, 'sessionStart' | 'pauseSession' | 'deleteSession' | 'publicSession'> &
    Omit<SessionStartNeeds, 'home' | 'sessionCoordinator' | 'interactive'> &
    SessionEndNeeds & { executions: Omit<SessionStartNeeds['interactive'], 'prompt'> } = {
    claims,
    log,
    headlessLogsDir: home.path('headless-logs'),
    recentMessages: { read: async () => undefined, remove: async () => undefined },
    conversations: createSessionConversations({
      firstPrompts: createFirstPrompts({
        resolveRuntimeWorkspace: active,
        adapters,
        sessionRegistry,
        resumeRegistry,
        programFit: { adviceOn: async () => undefined },
      }),
      unclearSessions: new Map(),
      sessionRegistry,
      adapters,
      executions: manager,
      resumeRegistry,
      conversationIds,
      // Fixed answers: in these workspaces no conversation counts as a trial and no terminal as
      // unused.
      isTrialConversation: () => false,
      isUnusedTerminal: () => false,
    }),
    config: { launcherRepoRoot: home.root },
    registry,
    managerWorkspace,
    // The registry lists only the ordinary workspaces, so the manager's has to be recognised by
    // its ID here.
    resolveRuntimeWorkspace: (id) => (id === MANAGER_WORKSPACE_ID ? managerWorkspace : active(id)),
    operationGuard,
    sessionRegistry,
    resumeRegistry,
    replaceSessionRuntime: createRuntimeReplacement({
      launch: { composeSpawnInputs: () => ({ cwd: home.root, env: {} }) as SpawnInputs },
      resumeRegistry,
      sessionRegistry,
      conversationIds,
    }),
    headlessTasks,
    adapters,
    scrollbackStore: {
      // The key doubles as the file name that a caller keeps and later gives to read or remove,
      // for example `desk/r1`. The bytes are copied, so a buffer that is reused afterwards doesn't
      // change what was saved.
      async dump(wsId, recordId, bytes) {
        scrollback.set(`${wsId}/${recordId}`, Buffer.from(bytes));
        return `${wsId}/${recordId}`;
      },
      read: async (file) => scrollback.get(file),
      remove: async (file) => void scrollback.delete(file),
    },
    pool: { get: (recordId) => terminals.get(recordId) },
    web: {
      // Without `since` the answer is the whole snapshot; with it, a copy that also says from
      // which message it counts, always 1 here. A Session that isn't running gives null either
      // way.
      get(recordId: string, since?: number) {
        const snapshot = conversations.get(recordId) ?? null;
        return since === undefined ? snapshot : snapshot && { ...snapshot, from: 1 };
      },
      requests: () => [],
      prompt: (recordId, message) => conversation(recordId, () => prompts.push(message)),
      // The parts of an answer become one text: `q1` and `yes` are noted as `q1 yes`. Prompts,
      // answers and aborts share one list, which keeps their order.
      respond: (recordId, ...answer) => conversation(recordId, () => prompts.push(answer.join(' '))),
      abort: (recordId) => conversation(recordId, () => prompts.push('abort')),
    },
    executions: {
      // The terminal is made up: its pid and start time are constants, and its replay is always `$
      // ls`. It gets into the map only through the callback, after the fault had its chance. The
      // origin's entry is spread last and so wins over a field of that name in the context.
      async openTerminal(wsId, context, origin) {
        const terminal = { pid: 7, startedAt: 1, dumpReplayBuffer: () => Buffer.from('$ ls') };
        await run(wsId, context.recordId, { surface: 'terminal', ...context, origin: origin.entry }, origin, () => {
          terminals.set(context.recordId, terminal);
        });
        return terminal;
      },
      async openWebSession(_workspace, record, origin, options: WebLaunchOptions = {}) {
        const { id: recordId, wsId, resumeId, agent } = record;
        // Claimed outside the try block on purpose: if another turn holds the conversation, the
        // finally below must not release that other claim.
        if (!claims.claim(resumeId)) throw new HeadlessResumeError('busy', 'this conversation already has a running turn');
        const lease = operationGuard.acquire(wsId, 'web-session-start');
        try {
          // Thrown inside the try block, so the claim just taken is given back when the workspace
          // is busy. There is no lease then, hence the optional call in the finally.
          if (lease === null) throw new Error('workspace is busy');
          const about = { recordId, wsId, resumeId, agent, wire: 'acp', nativeSessionId: null, pid: null, startedAt: 2 } as const;
          const snapshot = { ...about, messages: [], streamingMessage: null, requests: [], error: null, stderrTail: '', revision: 12 };
          // Claim and lease are both held until the start is over, whether it works or not, so a
          // second start meanwhile is refused as busy.
          await run(wsId, recordId, { surface: 'webpi', ...options, origin: origin.entry }, origin, () => {
            conversations.set(recordId, { ...snapshot, phase: 'idle' });
          });
          return { ...snapshot, phase: 'idle' };
        } finally {
          lease?.release();
          claims.release(resumeId);
        }
      },
      current: (resumeId: string) => manager.current(resumeId),
      stop: (resumeId, reason) => manager.stop(resumeId, reason),
      resumeIdsAtWork: () => manager.resumeIdsAtWork(),
      takeovers: manager.takeovers,
    },
    isResumeActive: (resumeId) => claims.has(resumeId),
    claimUnusedSession: (resumeId) => claims.claimUnused(resumeId),
    releaseResume: (resumeId) => claims.release(resumeId),
    ...createSessionPresence({ registry, sessionRegistry, resumeRegistry, headlessTasks, claims, refreshSessionTitles }),
    resolveDefaultAgentId: async () => 'claude',
    // Without a preference the chat goes to "lab". A test gets the refusal by naming a workspace
    // that isn't there, or by taking "lab" out.
    resolveOrCreateChatWorkspace: async (preferredId) => {
      const workspace = active(preferredId ?? 'lab');
      return workspace ? { ok: true, workspace } : { ok: false, code: 'tag_in_use', message: 'tag in use: chat' };
    },
    publicMeta: async ({ id }) => ({ id }),
    refreshSessionTitles,
    // Becomes one line of text with the missing parts left out: a type `opened` on surface `webpi`
    // without a status gives `opened webpi`.
    recordAgentRuntime: async (type, { surface, status }) => void activity.push([type, surface, status].filter(Boolean).join(' ')),
  };

  // Start, end and public view are built from the same parts, so what one of them changes in a
  // registry, the others see. The parts must be complete before this.
  const service = {
    ...parts,
    ...createSessionEnd(parts),
    publicSession: createPublicSessionView({ ...parts, issueTitleFor: (_, issueId) => titleFromId(issueId) }),
    sessionStart: createSessionStart({
      ...parts,
      home: home.root,
      sessionCoordinator: new ProductSessionCoordinator({ resumeRegistry, sessionRegistry, log }),
      interactive: { ...parts.executions, prompt: parts.web.prompt },
    }),
  };

  // Gives the stores and lists along with the client for the routes, so a test can send a request
  // and then look at what it left behind.
  return {
    home,
    /** Those that are there; one that is taken out has departed. */
    workspaces,
    service,
    sessionRegistry,
    resumeRegistry,
    headlessTasks,
    claims,
    takeovers: manager.takeovers,
    operationGuard,
    starts,
    activity,
    prompts,
    scrollback,
    faults,
    logged,
    call: routeClient(createWorkspaceSessionRoutes({ service, home: home.root, appHome: home.root, log })),
    /** Whether nothing is held that a request has taken. */
    isFree: (resumeId?: string) =>
      workspaces.every(({ id }) => operationGuard.current(id) === null) && (resumeId === undefined || !claims.has(resumeId)),
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}
