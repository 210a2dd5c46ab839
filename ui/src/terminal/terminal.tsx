import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Action } from '../action.tsx';
import { post, put, queryClient } from '../api.ts';
import { Button } from '../button.tsx';
import { SessionAiAccess } from '../conversation/ai-access.tsx';
import { Ended } from '../sessions/ended.tsx';
import { sessionPath, type Session } from '../sessions/session-queries.ts';
import { TerminalKeys } from './keys.tsx';
import { TerminalLink, type LinkState } from './link.ts';
import { TerminalScreen } from './screen.ts';

/** The terminal of a Session, or what it showed last. */
export function Terminal({ session }: { session: Session }) {
  const { id, pid } = session;
  const box = useRef<HTMLDivElement>(null);
  const screenRef = useRef<TerminalScreen>(null);
  const link = useRef<TerminalLink>(null);
  const [state, setState] = useState<LinkState>('ended');

  useLayoutEffect(() => {
    if (box.current === null) return undefined;
    const screen: TerminalScreen = new TerminalScreen(box.current, {
      onInput: (data) => link.current?.send(data),
      onResize: (cols, rows) => link.current?.resize(cols, rows),
    });
    screenRef.current = screen;
    link.current = new TerminalLink({
      sessionId: id,
      screen,
      onState(next) {
        setState(next);
        if (next === 'ended') void queryClient.invalidateQueries({ queryKey: ['sessions'] });
      },
    });
    return () => {
      link.current?.close();
      screen.close();
    };
  }, [id]);
  // Each start of the Session is another process.
  useLayoutEffect(() => {
    if (pid !== null) link.current?.open();
  }, [id, pid]);

  return (
    <div class="terminal">
      {state === 'lost' && <Notice text="The connection is lost. It is tried again." />}
      {state === 'elsewhere' && (
        <Notice text="This terminal is open elsewhere.">
          <Button class="main" onClick={() => link.current?.open({ takeover: true })}>
            Take over
          </Button>
        </Notice>
      )}
      {state === 'ended' && pid === null && <AtRest session={session} />}
      <div class="screen" ref={box} />
      {state === 'open' && <TerminalKeys screen={screenRef} />}
    </div>
  );
}

const Notice = ({ text, children }: { text: string; children?: ComponentChildren }) => (
  <div class="notice" role="status">
    <span>{text}</span>
    {children}
  </div>
);

/** What is to be done about a terminal in which nothing runs. */
function AtRest({ session }: { session: Session }) {
  const { wsId, resumeId, surface } = session;
  const resume = () => post(surface === 'headless' ? `/workspaces/${wsId}/resumes/${resumeId}/session` : `${sessionPath(session)}/resume`);
  return (
    <Ended session={session}>
      {session.runtime && <SessionAiAccess session={session} change={(choice) => put(`${sessionPath(session)}/runtime`, choice)} />}
      <Action run={resume} refresh={['sessions']} main>
        Resume
      </Action>
    </Ended>
  );
}
