// Every page of the interface. A new one is a line here.
import type { ComponentType } from 'preact';
import type { ActivityPageId } from '../../src/core/ui-layout.ts';
import { later } from './later.tsx';
import { Orders } from './pages/orders.tsx';
import { Start } from './pages/start.tsx';

export interface Page {
  path: string;
  name: string;
  /** On a phone, where it stands among the five buttons. */
  short?: string;
  Content: ComponentType;
}

/** Always there, above what the owner has arranged. */
export const fixedPages: Page[] = [
  { path: '/', name: 'Waiting for you', short: 'Waiting', Content: Start },
  // Agents and chat bots send the owner there by this name.
  { path: '/orders', name: 'Orders', short: 'Orders', Content: Orders },
];

/** What the owner arranges in the settings. Each is fetched when it is opened, and shows what lies below its path itself. */
export const pages: Partial<Record<ActivityPageId, Page>> = {
  chat: { path: '/chat', name: 'Chat', short: 'Chat', Content: later(async () => (await import('./pages/sessions.tsx')).Chat) },
  verdane: { path: '/verdane', name: 'Verdane', Content: later(async () => (await import('./pages/research.tsx')).Verdane) },
  prediction: { path: '/prediction', name: 'Prediction', Content: later(async () => (await import('./pages/research.tsx')).Prediction) },
  inbox: { path: '/inbox', name: 'Inbox', Content: later(async () => (await import('./pages/inbox.tsx')).Inbox) },
  issue: { path: '/issue', name: 'Issues', Content: later(async () => (await import('./pages/issues.tsx')).Issues) },
  tracked: { path: '/tracked', name: 'Tracked', Content: later(async () => (await import('./pages/tracked.tsx')).Tracked) },
  market: { path: '/market', name: 'Market', Content: later(async () => (await import('./pages/market.tsx')).Market) },
  connectors: {
    path: '/connectors',
    name: 'Connectors',
    Content: later(async () => (await import('./pages/connectors.tsx')).Connectors),
  },
  dev: { path: '/dev', name: 'Developer', Content: later(async () => (await import('./pages/developer.tsx')).Developer) },
  office: { path: '/office', name: 'Office', Content: later(async () => (await import('./pages/office.tsx')).Office) },
  workspaces: {
    path: '/workspaces',
    name: 'Workspaces',
    Content: later(async () => (await import('./pages/workspaces.tsx')).Workspaces),
  },
  settings: {
    path: '/settings',
    name: 'Settings',
    Content: later(async () => (await import('./pages/settings.tsx')).Settings),
  },
  automation: {
    path: '/automation',
    name: 'Automation',
    Content: later(async () => (await import('./pages/automation.tsx')).Automation),
  },
  portfolio: {
    path: '/portfolio',
    name: 'Trading',
    short: 'Trading',
    Content: later(async () => (await import('./pages/trading.tsx')).Trading),
  },
};
