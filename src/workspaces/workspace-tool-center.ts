import type { WorkspaceConversationControl } from './conversation-control.ts';
import type { HeadlessTaskRecord, HeadlessTaskRegistry } from './headless/task-registry.ts';
import type { IssueBoardSnapshot, IssueNameMatch } from './issues/issue-board.ts';
import type { IssueChangeTracker } from './issues/issue-change-tracker.ts';
import type { IssueDetail } from './issues/issue-detail.ts';
import type { IssueRunRecord } from './issues/issue-runs.ts';
import type { IssueDiscussion } from './issues/issue-discussion.ts';
import type { WorkspaceMeta } from './lifecycle/workspace-registry.ts';
import type { Backlinks } from './backlinks.ts';
import type { ResumeObstacle } from './sessions/resume-registry.ts';
import type { SessionDirectory } from './sessions/session-directory.ts';
import type { HarnessUpgrades } from './upgrades/harness-upgrades.ts';
import type { SourceUpgrades } from './upgrades/source-upgrades.ts';
import type { EntityStore } from '../core/entity-store.ts';
import type { InboxOrigin } from '../core/inbox-origin.ts';
import type { InboxEntry, InboxStore } from '../core/inbox-store.ts';
import type { StructuredLogger } from '../core/logger.ts';
import type { ArtifactProvenanceStore } from '../core/provenance-store.ts';
import type { ListPage } from '../core/record-log.ts';
import type { Tool } from '../core/tool-center.ts';

/** Whom the tools of one request serve, and what they may use. A subsystem adds the members that its tools need. */
export interface WorkspaceToolContext {
  workspaceId: string;
  workspaceLabel: string;
  /** The caller as the server knows it, never as the arguments say. Absent where it cannot tell, and while tools are only listed. */
  origin?: InboxOrigin | undefined;
  /** The caller's run, when it is one. */
  callerRun?: HeadlessTaskRecord | undefined;

  log: Pick<StructuredLogger, 'warn'>;
  inboxStore: Pick<InboxStore, 'append' | 'read' | 'get'>;
  entityStore: Pick<EntityStore, 'get' | 'upsert' | 'search'>;
  /** The Markdown files of all workspaces that link to these names. */
  backlinksTo: (names: readonly string[]) => Promise<Backlinks>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'append' | 'list'>;

  /** An active one, by its id or by the name that the owner sees. */
  resolveWorkspace: (id: string) => Pick<WorkspaceMeta, 'id' | 'tag' | 'dir'> | undefined;
  workspaceInventory: () => Promise<WorkspaceInventoryRow[]>;
  templateUpgrades: WorkspaceUpgrades;
  nerithHarnessUpgrades: WorkspaceUpgrades;
  /** For workspaces that come from releases. */
  sourceUpgrades: Pick<SourceUpgrades, 'plan'>;

  /** With the Session of the run or record that it names. */
  resolveInboxOrigin: (entry: InboxEntry) => InboxOrigin | undefined;
  /** Why a Session can't go on; undefined when it can. */
  resumeObstacle: (resumeId: string) => ResumeObstacle | undefined;
  /** The newest Sessions of a workspace, undefined when it is not active. */
  sessionDirectory: (workspaceId: string, limit: number) => Promise<SessionDirectory | undefined>;
  /** Of a Session of this workspace. An empty name takes it away; gives what it is then. */
  setSessionDisplayName: (change: {
    resumeId: string;
    displayName: string;
  }) => Promise<{ resumeId: string; displayName?: string | undefined }>;

  conversation: Pick<WorkspaceConversationControl, 'ask' | 'read' | 'wait'>;
  headlessTasks: Pick<HeadlessTaskRegistry, 'get'>;
  /**
   * To be called before the caller waits for a Session, or for the Session of a turn. Each gives the way to end the wait, and throws
   * when two Sessions would wait for each other.
   */
  beginWait: {
    forSession(resumeId: string): () => void;
    forTurn(taskId: string): () => void;
  };

  /** The Issues of all workspaces. */
  board: {
    snapshot(): Promise<IssueBoardSnapshot>;
    detail(workspaceId: string, issueId: string): Promise<IssueDetail | undefined>;
    /** The runs before this one, the newest first. */
    earlierRuns(workspaceId: string, issueId: string, before: string): ListPage<IssueRunRecord>;
    /** By id or title, in any letter case. */
    resolveByName(name: string): Promise<IssueNameMatch[]>;
    /** The failed runs of Issues since then, the newest first, each with the later run that succeeded, if there was one. */
    failedRuns(since: number): { run: HeadlessTaskRecord; madeGoodBy?: string | undefined }[];
  };
  issueTracker: Pick<IssueChangeTracker, 'change'>;
  issueDiscussion: Pick<IssueDiscussion, 'post'>;
  issueRuns: {
    /** Runs a scheduled Issue now, or its failed run `retryRunId` once more. */
    start(workspaceId: string, issueId: string, retryRunId?: string): Promise<{ taskId: string }>;
  };
}

export type WorkspaceUpgrades = Pick<HarnessUpgrades, 'plan' | 'apply'>;

/** One active workspace and what goes on in it. */
export interface WorkspaceInventoryRow {
  id: string;
  tag: string;
  template?: string | undefined;
  createdAt: string;
  sessions: {
    total: number;
    running: number;
    /** Those last at work. */
    recent: { resumeId: string; agent: string; title: string; state: 'running' | 'paused'; lastActiveAt: string }[];
  };
  headlessRunning: number;
}

export interface WorkspaceToolFactory {
  name: string;
  build: (context: WorkspaceToolContext) => Tool;
}

/** The tools that belong to a workspace. They are built anew for each request. */
export class WorkspaceToolCenter {
  readonly #factories = new Map<string, WorkspaceToolFactory>();

  /** A factory registered again goes to the end. */
  register(factory: WorkspaceToolFactory): void {
    this.#factories.delete(factory.name);
    this.#factories.set(factory.name, factory);
  }

  build = (context: WorkspaceToolContext): Map<string, Tool> =>
    new Map(Array.from(this.#factories.values(), (factory) => [factory.name, factory.build(context)]));

  list = (): string[] => [...this.#factories.keys()];
}
