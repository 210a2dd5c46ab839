import { useLocation } from 'preact-iso';
import type { ComponentType } from 'preact';
import { useState } from 'preact/hooks';
import { Action, useAction } from './action.tsx';
import { Problem } from './answer.tsx';
import { del, patch, post } from './api.ts';
import { confirmed, Dialog } from './dialog.tsx';
import { later } from './later.tsx';
import { entered } from './schema-fields.tsx';
import { sessionPath, sessionTitle, useAgents, type Session } from './session-queries.ts';

const Terminal = later(async () => (await import('./terminal.tsx')).Terminal);

/** What shows an open Session, by its surface, also while nothing runs in it. */
const surfaces: Record<Session['surface'], ComponentType<{ session: Session }>> = {
  terminal: Terminal,
  webpi: () => <p class="quiet">This Session is a chat.</p>,
  headless: Terminal,
};

interface OpenSessionProps {
  session: Session;
  /** Where the list is. */
  back: string;
  canRename: boolean;
}

export function OpenSession({ session, back, canRename }: OpenSessionProps) {
  const Surface = surfaces[session.surface];
  const { route } = useLocation();
  const [isRenaming, setIsRenaming] = useState(false);
  const agent = useAgents().data?.find(({ id }) => id === session.agent);
  const title = sessionTitle(session);
  const path = sessionPath(session);
  const remove = async () => {
    const text = 'What runs in it ends, and it leaves the list.';
    if (!(await confirmed({ title: `Delete “${title}”?`, text, yes: 'Delete' }))) return;
    await del(path);
    route(back);
  };
  return (
    <article class="open-session" aria-labelledby="open-session">
      <a class="back" href={back}>
        All Sessions
      </a>
      <header>
        <h2 id="open-session">{title}</h2>
        <span class="quiet">{agent?.displayName ?? session.agent}</span>
        <span class="actions">
          {canRename && (
            <button type="button" onClick={() => setIsRenaming(true)}>
              Rename
            </button>
          )}
          {session.pid !== null && (
            <Action run={() => post(`${path}/pause`)} refresh={['sessions']}>
              Pause
            </Action>
          )}
          <Action run={remove} refresh={['sessions']}>
            Delete
          </Action>
        </span>
      </header>
      <Surface session={session} />
      {isRenaming && <Rename session={session} onClose={() => setIsRenaming(false)} />}
    </article>
  );
}

function Rename({ session, onClose }: { session: Session; onClose: () => void }) {
  const { wsId, resumeId, displayName = '' } = session;
  const rename = useAction(
    (name: string) => patch(`/workspaces/${wsId}/resumes/${resumeId}/metadata`, { displayName: name || null }),
    ['sessions'],
    onClose,
  );
  return (
    <Dialog title="Rename this Session" onClose={onClose}>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          rename.mutate(entered(event.currentTarget, 'name'));
        }}
      >
        <label>
          Name
          <input name="name" autocomplete="off" maxLength={200} defaultValue={displayName} />
          <span class="quiet">Without one, it is called after what it is about.</span>
        </label>
        <Problem error={rename.error} />
        <footer>
          <button type="button" onClick={onClose}>
            Cancel
          </button>
          <button class="main" disabled={rename.isPending}>
            Rename
          </button>
        </footer>
      </form>
    </Dialog>
  );
}
