import { useQuery } from '@tanstack/preact-query';
import type { ComponentChildren } from 'preact';
import { useLocation } from 'preact-iso';
import { useEffect } from 'preact/hooks';
import { Answer, LoadingOutline } from '../answer.tsx';
import { QuickStart } from '../conversation/quick-start.tsx';
import { OpenSession } from '../sessions/open-session.tsx';
import { SessionList } from '../sessions/session-list.tsx';
import { sessionQuery, useSessionGroups } from '../sessions/session-queries.ts';
import { reportTerminalColours } from '../terminal/colours.ts';

interface SessionsProps {
  /** Where the page stands. The id of the open Session follows it. */
  path: string;
  name: string;
  /** Leaves out the workspaces that were not made from it. */
  template?: string;
  /** Stands in the place of the open Session while there is none. */
  children?: ComponentChildren;
}

/** The owner's Sessions by workspace, and the open one beside them. */
export function Sessions({ path, name, template, children }: SessionsProps) {
  const location = useLocation();
  const openId = location.path.slice(path.length + 1);
  const groups = useSessionGroups();
  useEffect(reportTerminalColours, []);
  useEffect(followKeyboard, []);
  return (
    <div class="split sessions" data-open={openId !== ''}>
      <section>
        <h1>{name}</h1>
        <Answer of={groups}>
          {(all) => (
            <SessionList
              groups={all.filter((group) => template === undefined || group.template === template)}
              openId={openId}
              path={path}
            />
          )}
        </Answer>
      </section>
      {openId === '' ? (
        <div>{children}</div>
      ) : (
        <Answer of={groups}>
          {(all) => {
            const group = all.find(({ sessions }) => sessions.some(({ id }) => id === openId));
            const session = group?.sessions.find(({ id }) => id === openId);
            return session ? (
              <OpenSession key={openId} session={session} back={path} canRename={!group?.isManager} />
            ) : (
              <UnlistedSession key={openId} id={openId} back={path} />
            );
          }}
        </Answer>
      )}
    </div>
  );
}

/** A Session that has rested for so long that the lists leave it out. */
function UnlistedSession({ id, back }: { id: string; back: string }) {
  const { data, isError } = useQuery(sessionQuery(id));
  if (data !== undefined) return <OpenSession session={data.session} back={back} canRename />;
  return isError ? <UnknownSession back={back} /> : <LoadingOutline />;
}

/** The keyboard of a phone lies over the page. What is typed into has to stay above it. */
function followKeyboard() {
  const { visualViewport: viewport } = window;
  const end = new AbortController();
  const adapt = () => viewport && document.body.style.setProperty('--seen-height', `${viewport.height * viewport.scale}px`);
  viewport?.addEventListener('resize', adapt, end);
  return () => {
    end.abort();
    document.body.style.removeProperty('--seen-height');
  };
}

const UnknownSession = ({ back }: { back: string }) => (
  <div>
    <p>This conversation is no longer there.</p>
    <a href={back}>See the others</a>
  </div>
);

export const Chat = () => (
  <Sessions path="/chat" name="Chat">
    <QuickStart path="/chat" />
  </Sessions>
);
