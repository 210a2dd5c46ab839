import type { GitStatus } from '../git-views.ts';
import type { WorkspaceCatalogRecord } from './workspace-catalog.ts';

/** What runs in a workspace now. */
export interface WorkspaceRuntimeActivity {
  /** Also true while its web pages are being served. */
  busy: boolean;
  sessions: { sessionId: string; resumeId: string; name: string; agent: string; surface: 'terminal' | 'webpi'; startedAt: number | null }[];
  headless: { taskId: string | null; agent: string; startedAt: number }[];
}

/** Whether a workspace can be offboarded now, and what it leaves behind. */
export interface OffboardingAssessment {
  workspace: { id: string; tag: string; dir: string };
  /** True exactly when there are no blockers. */
  canOffboard: boolean;
  /** Sentences for the owner. */
  blockers: string[];
  runningHeadless: { taskId: string; resumeId: string; agent: string }[];
  /** A run that has no record of its own. */
  untrackedHeadlessActive: boolean;
  runningSessions: number;
  sessionRecords: number;
  /** The last changed first; also of retired Sessions. */
  resumeIds: string[];
  openIssueIds: string[];
  scheduledIssueIds: string[];
  /** Null when git did not tell. */
  git: GitStatus | null;
}

export interface OffboardRequest {
  id: string;
  reason?: string | undefined;
  notes?: string | undefined;
  /** From a Session of this workspace to the one that succeeds it, by resume id. */
  successors?: Record<string, string> | undefined;
}

export type WorkspaceLifecycleResult =
  | { ok: true; workspace: WorkspaceCatalogRecord; assessment: OffboardingAssessment }
  | { ok: false; code: 'not_found' | 'blocked' | 'conflict' | 'already_purged'; message: string; assessment?: OffboardingAssessment };

export function assessmentFromRecord({ id, tag, activeDir, lifecycle, handoff }: WorkspaceCatalogRecord): OffboardingAssessment {
  const departed = lifecycle === 'departed';
  return {
    workspace: { id, tag, dir: activeDir },
    canOffboard: departed,
    blockers: departed ? [] : [`workspace is ${lifecycle}`],
    runningHeadless: [],
    untrackedHeadlessActive: false,
    runningSessions: 0,
    sessionRecords: handoff?.sessionRecords ?? 0,
    resumeIds: handoff?.resumeIds ?? [],
    openIssueIds: handoff?.openIssueIds ?? [],
    scheduledIssueIds: handoff?.scheduledIssueIds ?? [],
    git: handoff
      ? { branch: null, clean: handoff.dirtyFiles.length === 0, files: handoff.dirtyFiles.map((path) => ({ status: '??', path })) }
      : null,
  };
}
