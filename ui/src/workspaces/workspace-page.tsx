/*
 * Draws the page of one workspace: its title and actions, the links to its parts, and the content
 * of the part that is open. The part comes in as a string and is looked up in a table, which also
 * supplies the links, so a new part needs one entry there. The terminal dialog is mounted only
 * while it is open, and a started session leads to its chat.
 */
import type { ComponentType } from 'preact';
import { useLocation } from 'preact-iso';
import { useState } from 'preact/hooks';
import { Button } from '../button.tsx';
import { NewSession } from '../sessions/new-session.tsx';
import { newChatHref } from '../sessions/session-queries.ts';
import { Changes } from './changes.tsx';
import { Files } from './files.tsx';
import { WorkspaceSettings } from './settings.tsx';
import { Skills } from './skills.tsx';
import { Surfaces, useSurfaces } from './surfaces.tsx';
import { Updates } from './updates.tsx';
import { workspaceName, workspaceHref, type Workspace } from './workspace-queries.ts';

/**
 * The keys are the last piece of each part's address, and their order is that of the links. The
 * empty key is the workspace's plain address.
 */
const parts: Record<string, { name: string; Content: ComponentType<{ workspace: Workspace }> }> = {
  '': { name: 'Files', Content: Files },
  studio: { name: 'Studio', Content: Surfaces },
  history: { name: 'History', Content: Changes },
  skills: { name: 'Skills', Content: Skills },
  updates: { name: 'Updates', Content: Updates },
  settings: { name: 'Settings', Content: WorkspaceSettings },
};

export function WorkspacePage({ workspace, part }: { workspace: Workspace; part: string }) {
  // A part that the table doesn't know shows the files, and the name makes the link to Files the
  // current one.
  const { name, Content } = parts[part] ?? { name: 'Files', Content: Files };
  const { route } = useLocation();
  const [isOpening, setOpening] = useState(false);
  const { data: surfaces, error } = useSurfaces(workspace.id);
  // A declaration that can't be used says there what is wrong with it.
  const hasSurfaces = error !== null || (surfaces?.capabilities.length ?? 0) > 0;
  // Studio is hidden while the surfaces load and when there are none. If the page was opened at
  // studio, its link stays, so the open part still has a link marked as current.
  const shown = Object.entries(parts).filter(([path]) => path !== 'studio' || hasSurfaces || part === 'studio');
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
        <Button onClick={() => setOpening(true)}>Open a terminal here</Button>
      </header>
      {workspace.description !== undefined && <p class="quiet">{workspace.description}</p>}
      <nav class="parts" aria-label="Parts of this workspace">
        {shown.map(([path, { name: title }]) => (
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
