import { post } from './api.ts';

const TELL_EVERY_MS = 60_000;

/** Tells the server while the owner does something on this page, so that his chats don't tell him what he sees here. */
export function noteOwnerAtPage(): () => void {
  let toldAt = -Infinity;
  const note = () => {
    if (performance.now() - toldAt < TELL_EVERY_MS) return;
    toldAt = performance.now();
    void post('/connectors/owner-at-page').catch(() => undefined);
  };
  note();
  const end = new AbortController();
  for (const kind of ['pointermove', 'pointerdown', 'keydown', 'wheel'])
    addEventListener(kind, note, { signal: end.signal, passive: true });
  return () => end.abort();
}
