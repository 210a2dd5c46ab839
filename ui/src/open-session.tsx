import type { ComponentType } from 'preact';
import { sessionTitle, type Session } from './session-queries.ts';

/** What shows an open Session, by its surface. */
const surfaces: Record<Session['surface'], ComponentType<{ session: Session }>> = {
  terminal: () => <p class="quiet">Its terminal.</p>,
  webpi: () => <p class="quiet">This Session is a chat.</p>,
  headless: () => <p class="quiet">This Session ran in the background.</p>,
};

export function OpenSession({ session, back }: { session: Session; back: string }) {
  const Surface = surfaces[session.surface];
  return (
    <article class="open-session" aria-labelledby="open-session">
      <a class="back" href={back}>
        All Sessions
      </a>
      <header>
        <h2 id="open-session">{sessionTitle(session)}</h2>
        <span class="quiet">{session.agent}</span>
      </header>
      <Surface session={session} />
    </article>
  );
}
