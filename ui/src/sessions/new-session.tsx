import { useState } from 'preact/hooks';
import { Submit, useAction } from '../action.tsx';
import { post } from '../api.ts';
import { Dialog } from '../dialog.tsx';
import { Select } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { LacksAccess } from '../settings/add-access.tsx';
import { useAgents, type SessionGroup } from './session-queries.ts';
import { workspaceName } from '../workspaces/workspace-queries.ts';

interface NewSessionProps {
  workspace: SessionGroup;
  onClose: () => void;
  onStarted: (sessionId: string) => void;
}

/** Starts an agent, or a shell, in a terminal of the workspace. */
export function NewSession({ workspace, onClose, onStarted }: NewSessionProps) {
  const agents = useAgents();
  const start = useAction(
    (agent: string) => post<{ sessionId: string }>(`/workspaces/${workspace.id}/sessions/spawn`, { agent }),
    ['sessions'],
    ({ sessionId }) => onStarted(sessionId),
  );
  const [agentChoice, setChosen] = useState<string>();
  const installed = agents.data?.filter((agent) => agent.installed) ?? [];
  const missing = agents.data?.filter((agent) => !agent.installed && agent.kind === 'agent') ?? [];
  const usual = installed.find(({ id }) => id === workspace.defaultAgent) ?? installed[0];
  const agent = agentChoice ?? usual?.id ?? '';
  return (
    <Dialog title={`Open a terminal in ${workspaceName(workspace)}`} onClose={onClose}>
      <form onSubmit={formHandler(() => start.mutate(agent))}>
        <Select label="Agent" value={agent} choose={setChosen} of={installed.map(({ id, displayName }) => [id, displayName])} />
        <LacksAccess agent={agent} />
        {missing.length > 0 && <p class="quiet">Not installed: {missing.map(({ displayName }) => displayName).join(', ')}.</p>}
        <Submit of={{ ...start, error: agents.error ?? start.error }} cancel={onClose} disabled={installed.length === 0}>
          Open
        </Submit>
      </form>
    </Dialog>
  );
}
