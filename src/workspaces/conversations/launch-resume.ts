import { randomUUID } from 'node:crypto';
import type { AdapterCapabilities, ResumeIntent } from '../cli-adapter.ts';

/** An adapter, as far as it matters here. */
interface AssigningAdapter {
  capabilities: Pick<AdapterCapabilities, 'assignsSessionId'>;
}

/** An id for a new conversation of an agent that lets its caller choose it. */
export const mintAssignedSessionId = ({ capabilities }: AssigningAdapter): string | undefined =>
  capabilities.assignsSessionId ? randomUUID() : undefined;

export interface WebLaunchResume {
  resume: Extract<ResumeIntent, object> | undefined;
  /** The agent's own id of the conversation, where it is known before the launch. */
  agentSessionId: string | undefined;
  /** The id was made for this launch and is still to be stored. */
  assigned: boolean;
}

/** Which conversation of the agent a Web launch goes on with or begins. */
export function resolveWebLaunchResume(adapter: AssigningAdapter, recorded: string | undefined): WebLaunchResume {
  const agentSessionId = recorded || mintAssignedSessionId(adapter);
  return {
    resume: agentSessionId === undefined ? undefined : { agentSessionId },
    agentSessionId,
    assigned: !recorded && agentSessionId !== undefined,
  };
}
