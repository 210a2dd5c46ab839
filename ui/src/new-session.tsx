import { useMutation } from '@tanstack/preact-query';
import { Problem } from './answer.tsx';
import { post } from './api.ts';
import { Dialog } from './dialog.tsx';
import { refreshSessions, useAgents, workspaceName, type SessionGroup } from './session-queries.ts';

interface NewSessionProps {
  workspace: SessionGroup;
  onClose: () => void;
  onStarted: (sessionId: string) => void;
}

/** Starts an agent, or a shell, in a terminal of the workspace. */
export function NewSession({ workspace, onClose, onStarted }: NewSessionProps) {
  const agents = useAgents();
  const start = useMutation({
    mutationFn: (agent: string) => post<{ sessionId: string }>(`/workspaces/${workspace.id}/sessions/spawn`, { agent }),
    async onSuccess({ sessionId }) {
      await refreshSessions();
      onStarted(sessionId);
    },
  });
  return (
    <Dialog title={`New Session in ${workspaceName(workspace)}`} onClose={onClose}>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          const agent = new FormData(event.currentTarget).get('agent');
          if (typeof agent === 'string') start.mutate(agent);
        }}
      >
        <label>
          Agent
          <select name="agent">
            {agents.data?.map((agent) => (
              <option key={agent.id} value={agent.id} disabled={!agent.installed}>
                {agent.displayName}
                {!agent.installed && ' (not installed)'}
              </option>
            ))}
          </select>
        </label>
        <Problem error={agents.error ?? start.error} />
        <footer>
          <button type="button" onClick={onClose}>
            Cancel
          </button>
          <button class="main" disabled={agents.data === undefined || start.isPending}>
            Start
          </button>
        </footer>
      </form>
    </Dialog>
  );
}
