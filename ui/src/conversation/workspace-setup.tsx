import { type Query } from '@tanstack/preact-query';
import type { DefaultWorkspaceKind } from '../../../src/workspaces/lifecycle/default-workspaces.ts';
import type { ProjectWorkspaceSetup } from '../../../src/workspaces/lifecycle/project-workspaces.ts';
import { Action } from '../action.tsx';
import { every, LATER, post, SOON } from '../api.ts';
import { useGet } from '../use-get.ts';

const names: Record<DefaultWorkspaceKind, string> = { chat: 'Chat', verdane: 'Verdane', 'auto-prediction': 'Prediction' };

/** The workspaces that every owner gets, while they are made and when that fails. */
export function WorkspaceSetup() {
  const { data } = useGet<ProjectWorkspaceSetup>(['project-setup'], '/workspaces/project-setup', {
    refetchInterval: (query: Query<ProjectWorkspaceSetup>) => every(query.state.data?.phase === 'preparing' ? SOON : LATER)(query),
  });
  if (data === undefined) return null;
  const { phase, errors = {}, pending } = data;
  if (phase === 'preparing') {
    return <p role="status">Your workspaces are being prepared: {pending.map((kind) => names[kind]).join(', ')}.</p>;
  }
  const failed = pending.filter((kind) => errors[kind] !== undefined);
  if (failed.length === 0) return null;
  return (
    <article class="card">
      {failed.map((kind) => (
        <p key={kind}>
          The workspace for {names[kind]} could not be prepared: {errors[kind]}
        </p>
      ))}
      <footer>
        <Action run={() => post('/workspaces/project-setup/retry')} refresh={['project-setup', 'sessions']}>
          Retry
        </Action>
      </footer>
    </article>
  );
}
