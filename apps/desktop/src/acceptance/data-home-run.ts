/*
 * Compares the data home that the runtime reports with the one in the bridge's status, then opens
 * the settings inside the page and compares the path shown there. The work happens in the page
 * through `runInPage`; the shell's side turns the result into a line of text. A disagreement is
 * thrown and so becomes the failure of the check.
 */
import { runInPage, type PageTools, type PageWindow } from '../page-script.ts';

/** Shell, runtime and settings page must name the same data home. */
export async function runRendererDataHomeSmoke(window: PageWindow): Promise<string> {
  const { currentHome, source, selectionLock } = await runInPage(window, findDataHome);
  return ` source=${source} lock=${selectionLock ?? 'none'} data=${currentHome}`;
}

async function findDataHome({ page, waitFor, byTestId }: PageTools) {
  const dataHome = await waitFor('data-home preload bridge', () => page.brivora?.dataHome, 15_000);
  // A bridge without a runtime gives undefined here and fails the comparison below like a wrong
  // path.
  const [runtime, status] = await Promise.all([page.brivora?.runtime?.info(), dataHome.getStatus()]);
  const { currentHome, source, selectionLock, selectionLocked } = status;
  if (runtime?.userDataHome !== currentHome) throw new Error('runtime and data-home status disagree');

  // `pushState` changes the address without firing `popstate`, so the event is sent by hand for
  // the page to notice the new route.
  page.history.pushState(null, '', '/settings');
  page.dispatchEvent(new page.PopStateEvent('popstate'));
  const homeCard = await waitFor('Settings data-location card', () => byTestId('data-home-current'), 15_000);
  if (homeCard.textContent.trim() !== currentHome) throw new Error('Settings rendered a different data-home path');
  const choose = byTestId('data-home-choose');
  if (choose?.tagName !== 'BUTTON') throw new Error('data-home choose button missing');
  // Checked in one direction: a locked selection needs a disabled button, while an unlocked one
  // asks nothing of it.
  if (selectionLocked && !choose.disabled) throw new Error('environment-locked data-home chooser remained enabled');
  return { currentHome, source, selectionLock, rendered: true };
}
