import type { ComponentType } from 'preact';
import { useLocation } from 'preact-iso';
import { useState } from 'preact/hooks';
import { NewSession } from '../sessions/new-session.tsx';
import { newChatHref } from '../sessions/session-queries.ts';
import { Changes } from './changes.tsx';
import { Files } from './files.tsx';
import { WorkspaceSettings } from './settings.tsx';
import { Skills } from './skills.tsx';
import { Updates } from './updates.tsx';
import { workspaceName, workspaceHref, type Workspace } from './workspace-queries.ts';

const parts: Record<string, { name: string; Content: ComponentType<{ workspace: Workspace }> }> = {
  '': { name: 'Files', Content: Files },
  history: { name: 'History', Content: Changes },
  skills: { name: 'Skills', Content: Skills },
  updates: { name: 'Updates', Content: Updates },
  settings: { name: 'Settings', Content: WorkspaceSettings },
};

export function WorkspacePage({ workspace, part }: { workspace: Workspace; part: string }) {
  const { name, Content } = parts[part] ?? { name: 'Files', Content: Files };
  const { route } = useLocation();
  const [isOpening, setOpening] = useState(false);
  return (
    <>
      <a class="small quiet" href="/workspaces">
        All workspaces
      </a>
      <header class="title">
        <h1>{workspaceName(workspace)}</h1>
        <a class="button main" href={newChatHref(workspace.id)}>
          Start work here
        </a>
        <button type="button" onClick={() => setOpening(true)}>
          Open a terminal here
        </button>
      </header>
      {workspace.description !== undefined && <p class="quiet">{workspace.description}</p>}
      <nav class="parts" aria-label="Parts of this workspace">
        {Object.entries(parts).map(([path, { name: title }]) => (
          <a key={path} href={workspaceHref(workspace.id, path)} aria-current={title === name ? 'page' : undefined}>
            {title}
          </a>
        ))}
      </nav>
      <Content workspace={workspace} />
      {isOpening && <NewSession workspace={workspace} onClose={() => setOpening(false)} onStarted={(id) => route(`/chat/${id}`)} />}
    </>
  );
}
