// Every page of the interface. A new one is a line here.
import type { ComponentType } from 'preact';
import type { ActivityPageId } from '../../src/core/ui-layout.ts';
import type { IconName } from './icon.tsx';
import { lazyComponent } from './lazy-component.tsx';
import { Orders } from './pages/orders.tsx';
import { Start } from './pages/start.tsx';

export interface Page {
  path: string;
  name: string;
  icon: IconName;
  /** On a phone it stands among the five buttons. */
  isMain?: boolean;
  Content: ComponentType;
}

/** Always there, above what the owner has arranged. */
export const fixedPages: Page[] = [
  { path: '/', name: 'Overview', icon: 'overview', isMain: true, Content: Start },
  // Agents and chat bots send the owner there by this name.
  { path: '/orders', name: 'Orders', icon: 'orders', isMain: true, Content: Orders },
];

const loadLaterPages = () => import('./pages/later-pages.ts');
const laterPage = (name: Exclude<keyof Awaited<ReturnType<typeof loadLaterPages>>, 'Guide'>) =>
  lazyComponent(async () => (await loadLaterPages())[name]);

/** When the first page should stand, also on a slow line. */
const FIRST_PAGE_MS = 4000;

/** Fetches the other pages when one of them is opened, and else once the first one stands: then each click is answered at once. */
export function prefetchPages(): void {
  const isFirst = fixedPages.some(({ path }) => path === location.pathname);
  setTimeout(() => void loadLaterPages().catch(() => undefined), isFirst ? FIRST_PAGE_MS : 0);
}

/** What the owner arranges in the settings. Each is fetched when it is opened, and shows what lies below its path itself. */
export const pages: Partial<Record<ActivityPageId, Page>> = {
  chat: { path: '/chat', name: 'Chat', icon: 'chat', isMain: true, Content: laterPage('Chat') },
  verdane: { path: '/verdane', name: 'Verdane', icon: 'research', Content: laterPage('Verdane') },
  prediction: { path: '/prediction', name: 'Prediction', icon: 'prediction', Content: laterPage('Prediction') },
  inbox: { path: '/inbox', name: 'Inbox', icon: 'inbox', Content: laterPage('Inbox') },
  issue: { path: '/issue', name: 'Issues', icon: 'issues', Content: laterPage('Issues') },
  tracked: { path: '/tracked', name: 'Tracked', icon: 'tracked', Content: laterPage('Tracked') },
  market: { path: '/market', name: 'Market', icon: 'market', Content: laterPage('Market') },
  connectors: { path: '/connectors', name: 'Connectors', icon: 'connectors', Content: laterPage('Connectors') },
  dev: { path: '/dev', name: 'Developer', icon: 'developer', Content: laterPage('Developer') },
  office: { path: '/office', name: 'Office', icon: 'office', Content: laterPage('Office') },
  workspaces: { path: '/workspaces', name: 'Workspaces', icon: 'workspaces', Content: laterPage('Workspaces') },
  settings: { path: '/settings', name: 'Settings', icon: 'settings', Content: laterPage('Settings') },
  automation: { path: '/automation', name: 'Automation', icon: 'waits', Content: laterPage('Automation') },
  portfolio: { path: '/portfolio', name: 'Trading', icon: 'trading', isMain: true, Content: laterPage('Trading') },
};

/** Of the groups that are always there. */
export const groupNames: Record<string, string> = { primary: 'Work', beta: 'Desk', system: 'System' };
