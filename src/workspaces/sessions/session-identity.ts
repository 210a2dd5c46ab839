import type { SessionRuntimeBinding } from '../launch/session-runtime-binding.ts';
import type { SessionMetadata } from './session-birth.ts';

/** What a Session is known by for good, whatever runs in it. */
export interface SessionIdentity {
  resumeId: string;
  wsId: string;
  agent: string;
  createdAt: number;
  updatedAt: number;
  /** Retired together with its workspace. */
  lifecycle: 'active' | 'retired';
  /** Absent while the Session is shown. */
  presence?: 'archived' | 'deleted' | undefined;
  /** The agent's own id of the conversation, which never leaves the system. */
  agentSessionId?: string | undefined;
  latestTaskId?: string | undefined;
  runtimeBinding?: SessionRuntimeBinding | undefined;
  displayName?: string | undefined;
  /** Who goes on with its work. */
  successorResumeId?: string | undefined;
  metadata?: SessionMetadata | undefined;
}
