import type { projectOffice } from '../../src/workspaces/office/rooms.ts';
import { get } from './api.ts';
import { confirmed } from './dialog.tsx';
import { readPending } from './trading-queries.ts';

type Floor = NonNullable<Awaited<ReturnType<typeof projectOffice>>>;

/** What is lost when the system behind this page ends now: a sentence for commits that wait, and one for agents at work. */
export async function lostWork(): Promise<string[]> {
  // A part that does not answer has nothing more to lose.
  const [pending, offices] = await Promise.all([
    readPending().catch(() => []),
    get<Floor>('/office/floor').then(
      (floor) => floor.offices,
      () => [],
    ),
  ]);
  const commits = pending.map(({ account, wallet }) => `“${wallet.pendingMessage}” for ${account.label}`);
  const agents = offices
    .flatMap(({ employees }) => employees)
    .filter(({ mood }) => mood === 'working' || mood === 'talking')
    .map(({ displayName, title, name }) => `“${displayName ?? title ?? name}”`);
  return [
    ...(commits.length > 0 ? [`What waits for your word is dropped, and nothing of it was sent: ${commits.join(', ')}.`] : []),
    ...(agents.length > 0 ? [`Agents at work are cut off: ${agents.join(', ')}.`] : []),
  ];
}

/** To be asked before the system behind this page ends. Says whether to go on, and asks only when something would be lost. */
export async function mayEndWork(): Promise<boolean> {
  const lost = await lostWork();
  return lost.length === 0 || confirmed({ title: 'This ends work that is not done', text: lost.join(' '), yes: 'Go on without it' });
}
