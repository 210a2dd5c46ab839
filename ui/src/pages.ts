// Every page of the interface. A new one is a line here.
import type { ComponentType } from 'preact';
import type { ActivityPageId } from '../../src/core/ui-layout.ts';
import type { IconName } from './icon.tsx';
import { loadedWhenShown } from './later.tsx';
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

/** What the owner arranges in the settings. Each is fetched when it is opened, and shows what lies below its path itself. */
export const pages: Partial<Record<ActivityPageId, Page>> = {
  chat: {
    path: '/chat',
    name: 'Chat',
    icon: 'chat',
    isMain: true,
    Content: loadedWhenShown(async () => (await import('./pages/sessions.tsx')).Chat),
  },
  verdane: {
    path: '/verdane',
    name: 'Verdane',
    icon: 'research',
    Content: loadedWhenShown(async () => (await import('./pages/research.tsx')).Verdane),
  },
  prediction: {
    path: '/prediction',
    name: 'Prediction',
    icon: 'prediction',
    Content: loadedWhenShown(async () => (await import('./pages/research.tsx')).Prediction),
  },
  inbox: { path: '/inbox', name: 'Inbox', icon: 'inbox', Content: loadedWhenShown(async () => (await import('./pages/inbox.tsx')).Inbox) },
  issue: {
    path: '/issue',
    name: 'Issues',
    icon: 'issues',
    Content: loadedWhenShown(async () => (await import('./pages/issues.tsx')).Issues),
  },
  tracked: {
    path: '/tracked',
    name: 'Tracked',
    icon: 'tracked',
    Content: loadedWhenShown(async () => (await import('./pages/tracked.tsx')).Tracked),
  },
  market: {
    path: '/market',
    name: 'Market',
    icon: 'market',
    Content: loadedWhenShown(async () => (await import('./pages/market.tsx')).Market),
  },
  connectors: {
    path: '/connectors',
    name: 'Connectors',
    icon: 'connectors',
    Content: loadedWhenShown(async () => (await import('./pages/connectors.tsx')).Connectors),
  },
  dev: {
    path: '/dev',
    name: 'Developer',
    icon: 'developer',
    Content: loadedWhenShown(async () => (await import('./pages/developer.tsx')).Developer),
  },
  office: {
    path: '/office',
    name: 'Office',
    icon: 'office',
    Content: loadedWhenShown(async () => (await import('./pages/office.tsx')).Office),
  },
  workspaces: {
    path: '/workspaces',
    name: 'Workspaces',
    icon: 'workspaces',
    Content: loadedWhenShown(async () => (await import('./pages/workspaces.tsx')).Workspaces),
  },
  settings: {
    path: '/settings',
    name: 'Settings',
    icon: 'settings',
    Content: loadedWhenShown(async () => (await import('./pages/settings.tsx')).Settings),
  },
  automation: {
    path: '/automation',
    name: 'Automation',
    icon: 'waits',
    Content: loadedWhenShown(async () => (await import('./pages/automation.tsx')).Automation),
  },
  portfolio: {
    path: '/portfolio',
    name: 'Trading',
    icon: 'trading',
    isMain: true,
    Content: loadedWhenShown(async () => (await import('./pages/trading.tsx')).Trading),
  },
};

/** Of the groups that are always there. */
export const groupNames: Record<string, string> = { primary: 'Work', beta: 'Desk', system: 'System' };
