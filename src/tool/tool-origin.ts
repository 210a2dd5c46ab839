import { sessionOriginFromInboxOrigin, type ProvenanceOrigin, type SessionOrigin } from '../core/provenance.ts';
import type { WorkspaceToolContext } from './workspace-tool-context.ts';

type CallerContext = Pick<WorkspaceToolContext, 'workspaceId' | 'origin'>;

/** The Session that calls a tool, null when it cannot be told. */
export const callingSession = ({ workspaceId, origin }: CallerContext): SessionOrigin | null =>
  sessionOriginFromInboxOrigin(workspaceId, origin);

/** The author of what a tool makes. */
export const provenanceOriginOf = (called: CallerContext): ProvenanceOrigin =>
  callingSession(called) ?? { kind: 'unknown', reason: 'missing-session-origin' };
