// For tests of the agents' tools: two workspaces with real files and stores, and the gateway that serves them.
import { createCallerProofs } from '#src/core/caller-proof.ts';
import { createEntityStore } from '#src/core/entity-store.ts';
import { createInboxStore } from '#src/core/inbox-store.ts';
import { ToolCenter } from '#src/core/tool-center.ts';
import { createToolGateway } from '#src/server/tool-gateway.ts';
import { createWorkspaceToolCenter } from '#src/server/workspace-tool-center.ts';
import type { ToolWorkspaceService } from '#src/tool/workspace-tool-context.ts';
import type { WorkspaceToolFactory } from '#src/tool/workspace-tool.ts';
import { SessionWaits } from '#src/workspaces/service/session-waits.ts';
import { UnheardTurns } from '#src/workspaces/service/unheard-turns.ts';
import { SessionRegistry } from '#src/workspaces/session-registry.ts';
import { createManagerWorkspaceMeta, MANAGER_WORKSPACE_ID } from '#src/workspaces/workspace-manager.ts';
import { manualAgents } from './manual-agents.ts';

/**
 * The gateway and the launch environment below both take this name, so they agree on the project.
 */
export const project = 'own';

export interface ToolWorkspacesOptions {
  /** By path, in the workspace "desk". */
  files?: Record<string, string>;
  factories?: readonly WorkspaceToolFactory[];
  /**
   * Members given here win over the defaults below.
   */
  service?: Partial<ToolWorkspaceService>;
}

/**
 * Stands in for service functions that a test isn't expected to reach. A call rejects, so that it
 * shows instead of passing with a made-up result.
 */
const refused = async () => Promise.reject(new Error('not part of this test'));

/** The workspaces "desk", in which the Session "resume-ada" works in a terminal, and "lab". */
export async function toolWorkspaces({ files = {}, factories = [], service: replaced = {} }: ToolWorkspacesOptions = {}) {
  // Paths are put under the workspace: `notes.md` becomes `desk/notes.md`.
  const agents = await manualAgents(Object.fromEntries(Object.entries(files).map(([path, text]) => [`desk/${path}`, text])));
  const { home, log, logged, registry, clock } = agents;
  const sessionRegistry = await SessionRegistry.load(home.path('state'), log);
  const at = '2026-01-02T03:04:05.000Z';
  // `call` and `launch` below act as this Session by its id, `sess-1`, while `resume-ada` is its
  // `resumeId`. The fixed times keep results that contain them the same in every run.
  await sessionRegistry.create({
    id: 'sess-1',
    resumeId: 'resume-ada',
    wsId: 'desk',
    agent: 'claude',
    name: 'c1',
    createdAt: at,
    lastActiveAt: at,
    state: 'running',
  });

  // The order of the spreads decides: the members here replace those of `agents`, and the test's
  // own replace both. The stores and the clock handed over separately below are not affected by a
  // replacement.
  const service: ToolWorkspaceService = {
    ...agents,
    resolveRuntimeWorkspace: (id) => (id === MANAGER_WORKSPACE_ID ? createManagerWorkspaceMeta(home.root) : registry.get(id)),
    sessionRegistry,
    sessionWaits: new SessionWaits(),
    unheardTurns: new UnheardTurns(),
    templateUpgrades: { plan: refused, apply: refused },
    sourceUpgrades: { plan: refused },
    nerithHarnessUpgrades: { plan: refused, apply: refused, upgradeNotice: refused },
    // Reports no activity, although the Session above is stored as running. A test that needs a
    // busy workspace has to replace it.
    workspaceRuntimeActivity: () => ({ busy: false, sessions: [], headless: [] }),
    refreshSessionTitles: refused,
    resolveHeadlessDefaultAgentId: async () => 'claude',
    sessionDirectory: refused,
    setSessionDisplayName: refused,
    startIssueRun: refused,
    ...replaced,
  };
  // One instance serves the tool center, the launch environment and the headers of each call, so
  // that the proofs presented come from the same source that the tool center was given.
  const proofs = createCallerProofs();
  const inboxStore = await createInboxStore({ home: home.root, log });
  const entityStore = createEntityStore({ home: home.root, log });
  const workspaceToolCenter = createWorkspaceToolCenter({ service, factories, proofs, log, inboxStore, entityStore, clock });
  const toolCenter = new ToolCenter(async () => ['searchContracts']);
  const gateway = createToolGateway({ project, toolCenter, workspaceToolCenter });
  const session = proofs.environment('session', 'sess-1');
  /** Calls a tool of a workspace. Gives its result, or the text of the refusal. */
  const callAs =
    (kind: 'session' | 'run', id: string) =>
    async (tool: string, args: object = {}, workspace = 'desk', signal: AbortSignal | null = null): Promise<Answer> => {
      // The kind picks the header that carries the id: for `session` and `sess-1` it is
      // `x-brivora-session: sess-1`. The proof is drawn anew for each call, for that same kind and
      // id.
      const headers = { [`x-brivora-${kind}`]: id, 'x-brivora-caller': proofs.environment(kind, id)['BRIVORA_CALLER'] ?? '' };
      const body = JSON.stringify({ tool, args });
      // Handed to the gateway directly, with no port opened here. A test that wants to give up a
      // call passes its own `signal`.
      const response = await gateway.cli.request(`/${workspace}/workspace/invoke`, { method: 'POST', headers, body, signal });
      const { content, error, details } = (await response.json()) as Answer;
      // An answer without `content` is a refusal and becomes text such as `error: details`.
      // Otherwise only the first block is read, and its text must be JSON or the call rejects.
      return content === undefined ? `${error}: ${details}` : JSON.parse(content[0].text);
    };
  return {
    home,
    agents,
    service,
    inboxStore,
    logged,
    toolCenter,
    gateway,
    /** What the launch of the Session "resume-ada" gives its programs. */
    launch: { VD_WS_ID: 'desk', BRIVORA_PROJECT_ID: project, ...session } as Record<string, string>,
    /** In "desk" as "resume-ada". */
    call: callAs('session', 'sess-1'),
    // Takes the run's id first and gives a function used like `call`, so one run can make several
    // calls.
    callInRun: (taskId: string) => callAs('run', taskId),
    // Disposes of the home and nothing else, so whatever a test starts on top of it must be ended
    // by the test.
    [Symbol.asyncDispose]: () => home[Symbol.asyncDispose](),
  };
}

// What the tests look at is compared as a whole.
// oxlint-disable-next-line typescript/no-explicit-any
type Answer = any;
