// How the owner wants to see the interface. It is kept in the home, so that it is the same on all his devices.
import { useQuery } from '@tanstack/preact-query';
import type { InterfacePreferences } from '../../src/core/interface-preferences.ts';
import { get, patch } from './api.ts';
import { desktop } from './desktop-bridge.ts';
import { setLocale } from './format.ts';

async function applyInterfacePreferences(): Promise<InterfacePreferences> {
  const preferences = await get<InterfacePreferences>('/preferences/interface');
  document.documentElement.style.colorScheme = preferences.theme === 'system' ? '' : preferences.theme;
  setLocale(preferences.locale ?? undefined);
  return preferences;
}

/** The owner's choices for the interface. Each time they are read they are applied to the page. */
export const useInterfacePreferences = (isWanted = true) =>
  useQuery({ queryKey: ['look'], queryFn: applyInterfacePreferences, refetchInterval: false, enabled: isWanted });

/** From then on the first page is the owner's, also without an account. */
export const leaveGuide = (): Promise<unknown> => patch('/preferences/interface', { guideLeft: true });

/** The newest are enough: the ledger tells of no more than one for each account. */
const maxSeenCommits = 50;

/** The end of this commit needs no card any more, on none of his devices. */
export async function markCommitSeen(hash: string): Promise<void> {
  const { seenCommits } = await get<InterfacePreferences>('/preferences/interface');
  await patch('/preferences/interface', { seenCommits: [...seenCommits.slice(1 - maxSeenCommits), hash] });
}

/** Calls back whenever the page has changed its look, whether by the system's setting or by the owner's choice. */
export function onColourChange(callback: () => void): () => void {
  const dark = matchMedia('(prefers-color-scheme: dark)');
  const choice = new MutationObserver(callback);
  choice.observe(document.documentElement, { attributes: true });
  dark.addEventListener('change', callback);
  return () => {
    choice.disconnect();
    dark.removeEventListener('change', callback);
  };
}

const hex = (css: string) => `#${(css.match(/\d+/g) ?? []).map((part) => Number(part).toString(16).padStart(2, '0')).join('')}`;

/** On some systems the desktop window has no title bar of its own, and its buttons lie on the page. */
export function fitWindow(): (() => void) | undefined {
  const { windowChrome } = desktop();
  if (windowChrome === undefined) return undefined;
  document.documentElement.toggleAttribute('data-title-bar', /^(darwin|win32)$/.test(windowChrome.platform));
  const colour = () => {
    const { color, backgroundColor } = getComputedStyle(document.documentElement);
    void windowChrome.setTheme({ color: hex(backgroundColor), symbolColor: hex(color) }).catch(() => undefined);
  };
  colour();
  return onColourChange(colour);
}
