import type { EntityStore } from '../core/entity-store.ts';
import type { InboxOrigin } from '../core/inbox-origin.ts';
import type { InboxStore } from '../core/inbox-store.ts';
import type { StructuredLogger } from '../core/logger.ts';
import type { ArtifactProvenanceStore } from '../core/provenance-store.ts';
import type { Backlinks } from '../workspaces/backlinks.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../workspaces/lifecycle/workspace-registry.ts';
import type { WorkspaceService } from '../workspaces/service/workspace-service.ts';
import type { ResumeIdentityRecord, ResumeRegistry } from '../workspaces/sessions/resume-registry.ts';
import type { HarnessUpgrades } from '../workspaces/upgrades/harness-upgrades.ts';
import type { HarnessSourceUpgradeManager } from '../workspaces/upgrades/source-upgrades.ts';

export type TemplateUpgradeManager = Pick<HarnessUpgrades, 'plan' | 'apply'>;

export interface ToolWorkspaceService extends Pick<
  WorkspaceService,
  | 'conversation'
  | 'earlierIssueRuns'
  | 'headlessTasks'
  | 'issueDetail'
  | 'issueDiscussion'
  | 'issueTracker'
  | 'issuesSnapshot'
  | 'refreshSessionTitles'
  | 'resolveHeadlessDefaultAgentId'
  | 'resolveIssuesByName'
  | 'resolveRuntimeWorkspace'
  | 'sessionDirectory'
  | 'sessionRegistry'
  | 'sessionWaits'
  | 'startIssueRun'
  | 'unheardTurns'
  | 'workspaceRuntimeActivity'
> {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  resumeRegistry: Pick<ResumeRegistry, 'get'>;
  provenanceStore: Pick<ArtifactProvenanceStore, 'append' | 'list'>;
  setSessionDisplayName(change: { wsId: string; resumeId: string; displayName: string }): Promise<ResumeIdentityRecord>;
  templateUpgrades: TemplateUpgradeManager;
  nerithHarnessUpgrades: TemplateUpgradeManager & {
    /** What to tell agents that work with older skills. */
    upgradeNotice(workspaceId: string): Promise<string | undefined>;
  };
  /** For workspaces that come from releases. */
  sourceUpgrades: Pick<HarnessSourceUpgradeManager, 'plan'>;
}

/** Whom the tools of one request serve, and what they may use. */
export interface WorkspaceToolContext {
  workspaceId: string;
  workspaceLabel: string;
  /** The caller as the server knows it, never as the arguments say. Absent where it cannot tell, and while tools are only listed. */
  origin?: InboxOrigin | undefined;
  log: Pick<StructuredLogger, 'warn'>;
  inboxStore: Pick<InboxStore, 'append' | 'read' | 'get'>;
  entityStore: Pick<EntityStore, 'get' | 'upsert' | 'search'>;
  /** The Markdown files of all workspaces that link to these names. */
  backlinksTo: (names: readonly string[]) => Promise<Backlinks>;
  service: ToolWorkspaceService;
  /** An active one, by its id or by the name that the owner sees. */
  resolveWorkspace: (id: string) => WorkspaceMeta | undefined;
}
