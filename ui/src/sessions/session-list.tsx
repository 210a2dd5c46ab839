import { useRef } from 'preact/hooks';
import { newChatHref, readSessions, titlesAmong, useAgentNames, type Session, type SessionGroup } from './session-queries.ts';
import { ButtonLink } from '../button.tsx';
import { workspaceName } from '../workspaces/workspace-queries.ts';
import { shortTime } from '../format.ts';
import { useLongList } from '../long-list.tsx';

interface SessionListProps {
  groups: SessionGroup[];
  openId: string;
  /** Where the page stands. The id of the open Session follows it. */
  path: string;
}

export function SessionList({ groups, openId, path }: SessionListProps) {
  // The order stays while the page is open: agents at work would else move the groups under the owner's hand.
  const places = useRef(new Map<string, number>());
  for (const group of groups) if (!places.current.has(group.id)) places.current.set(group.id, newestOf(group));
  const byNewest = groups.toSorted((a, b) => (places.current.get(b.id) ?? 0) - (places.current.get(a.id) ?? 0));
  return (
    <>
      {groups.length === 0 && <p class="quiet">Your conversations appear here, by workspace.</p>}
      {byNewest.map((group) => (
        <Group key={group.id} group={group} openId={openId} path={path} />
      ))}
    </>
  );
}

/** When something last happened in one of its conversations. */
const newestOf = ({ sessions }: SessionGroup): number => Math.max(0, ...sessions.map(({ lastActiveAt }) => Date.parse(lastActiveAt)));

interface GroupProps extends Omit<SessionListProps, 'groups'> {
  group: SessionGroup;
}

/** Called when the open conversation appears in the list: its place may be far below. */
const scrollToOpen = (link: HTMLElement | null) => link?.scrollIntoView({ block: 'nearest' });

/** A Session that ran in the background and was never opened. */
const isBackground = ({ surface, state }: Session) => surface === 'headless' && state === 'paused';

function Group({ group, openId, path }: GroupProps) {
  const { id, isManager, sessions, before } = group;
  const name = workspaceName(group);
  const { items: all, button } = useLongList({
    first: { items: sessions, before },
    idOf: (session) => session.id,
    read: (last, limit) => readSessions(id, last, limit),
    queryKey: ['sessions', id],
    more: 'Earlier ones',
  });
  const titleOf = titlesAmong(all, useAgentNames());
  const newestFirst = all.toSorted((a, b) => Date.parse(b.lastActiveAt) - Date.parse(a.lastActiveAt));
  const background = newestFirst.filter(isBackground);
  const rows = (list: Session[]) => (
    <ul class="picks">
      {list.map((session) => (
        <li key={session.id}>
          <a href={`${path}/${session.id}`} aria-current={session.id === openId} ref={session.id === openId ? scrollToOpen : null}>
            <i
              class={`dot ${session.atWork ? 'busy' : session.state === 'running' ? 'on' : 'rest'}`}
              role="img"
              aria-label={session.atWork ? 'at work' : session.state === 'running' ? 'open' : 'at rest'}
            />
            <span class="clip">{titleOf(session)}</span>
            {session.state !== 'running' && <span class="small quiet">{shortTime(Date.parse(session.lastActiveAt))}</span>}
          </a>
        </li>
      ))}
    </ul>
  );
  return (
    <section aria-labelledby={`sessions-${id}`}>
      <header>
        <h2 id={`sessions-${id}`}>{name}</h2>
        {!isManager && (
          <ButtonLink href={newChatHref(id)} aria-label={`New conversation in ${name}`}>
            New
          </ButtonLink>
        )}
      </header>
      {rows(newestFirst.filter((session) => !isBackground(session)))}
      {background.length > 0 && (
        <details open={background.some((session) => session.id === openId)}>
          <summary>{background.length} that ran in the background</summary>
          {rows(background)}
        </details>
      )}
      {button}
    </section>
  );
}
