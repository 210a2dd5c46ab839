import { quoted } from '@corvask/uta-protocol/one-line.ts';
import { useLocation } from 'preact-iso';
import { useState } from 'preact/hooks';
import { Submit, useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { del, patch, post } from '../api.ts';
import { Button } from '../button.tsx';
import { callConversation } from '../conversation/conversation-queries.ts';
import { Conversation } from '../conversation/conversation.tsx';
import { askToConfirm, Dialog } from '../dialog.tsx';
import { Field } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { lazyComponent } from '../lazy-component.tsx';
import { Menu } from '../menu.tsx';
import { enteredText } from '../schema-fields.tsx';
import { Interrupt, SessionBlocks } from './session-blocks.tsx';
import { isChat, sessionPath, sessionTitle, useAgents, type Session } from './session-queries.ts';
import { TakeoverCard } from './takeover-card.tsx';
import { useTakeovers } from './takeover-queries.ts';

const Terminal = lazyComponent(async () => (await import('../terminal/terminal.tsx')).Terminal);

interface OpenSessionProps {
  session: Session;
  /** Where the list is. */
  back: string;
  canRename: boolean;
}

export function OpenSession({ session, back, canRename }: OpenSessionProps) {
  const { route } = useLocation();
  const [isRenaming, setIsRenaming] = useState(false);
  const { data: agents } = useAgents();
  const agent = agents?.find(({ id }) => id === session.agent);
  const takeovers = useTakeovers().data?.filter(({ recordId }) => recordId === session.id) ?? [];
  const title = sessionTitle(session);
  const path = sessionPath(session);
  const pause = useAction<void>(() => post(`${path}/pause`), ['sessions']);
  const isOpenAsChat = isChat(session, agents);
  const reopen = useAction<void>(() => (isOpenAsChat ? post(`${path}/resume`) : callConversation(session, 'open')), ['sessions']);
  const askToReopen = async () => {
    const text = 'What the agent does at this moment is cut off. The conversation goes on.';
    if (session.pid === null || (await askToConfirm({ title: 'Open it anew?', text, yes: 'Open it' }))) reopen.mutate();
  };
  const remove = useAction<void>(async () => {
    await del(path);
    route(back); // before the list is read anew, which no longer has it
  }, ['sessions']);
  const askToRemove = async () => {
    const text = 'What runs in it ends, and it leaves the list.';
    if (await askToConfirm({ title: `Delete ${quoted(title)}?`, text, yes: 'Delete' })) remove.mutate();
  };
  return (
    <article class="open-session" aria-labelledby="open-session">
      <header>
        <a class="back" href={back} aria-label="All conversations">
          ‹
        </a>
        <div>
          <h1 id="open-session" class="clip">
            {title}
          </h1>
          <span class="block small quiet">{agent?.displayName ?? session.agent}</span>
        </div>
        <Menu label="Options">
          {canRename && <Button onClick={() => setIsRenaming(true)}>Rename</Button>}
          {session.pid !== null && (
            <Button disabled={pause.isPending} onClick={() => pause.mutate()}>
              Pause
            </Button>
          )}
          <Interrupt session={session} />
          {agent?.capabilities.web && (
            <Button disabled={reopen.isPending} onClick={() => void askToReopen()}>
              {isOpenAsChat ? 'Open in a terminal' : 'Open as a chat'}
            </Button>
          )}
          <Button disabled={remove.isPending} onClick={() => void askToRemove()}>
            Delete
          </Button>
        </Menu>
      </header>
      <Problem error={pause.error ?? reopen.error ?? remove.error} />
      {takeovers.map((request) => (
        <TakeoverCard key={request.id} request={request} />
      ))}
      <SessionBlocks session={session} />
      {isOpenAsChat ? (
        <Conversation session={session} />
      ) : (
        (session.surface === 'terminal' || agents !== undefined) && <Terminal session={session} />
      )}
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
    <Dialog title="Rename this conversation" onClose={onClose}>
      <form onSubmit={formHandler((form) => rename.mutate(enteredText(form, 'name')))}>
        <Field label="Name" name="name" maxLength={200} defaultValue={displayName}>
          Without one, it is called after what it is about.
        </Field>
        <Submit of={rename} cancel={onClose}>
          Rename
        </Submit>
      </form>
    </Dialog>
  );
}
