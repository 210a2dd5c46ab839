/*
 * Acts on the page as a user would: one helper starts a terminal in the chat workspace, the other
 * sends a command line to the terminal that is open.
 */
import type { Page } from 'playwright-core';

/** A new Session in a terminal of the page. */
export async function openShell(page: Page, agent = 'Shell') {
  await page.goto(new URL('/workspaces', page.url()).href);
  await page.getByRole('link', { name: 'chat', exact: true }).click();
  await page.getByRole('button', { name: 'Open a terminal here' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('combobox', { name: 'Agent' }).selectOption(agent);
  await dialog.getByRole('button', { name: 'Open' }).click();
}

export async function type(page: Page, command: string) {
  const terminal = page.getByRole('textbox', { name: 'Terminal input' });
  // Attached is enough here; by default waitFor would want it visible.
  await terminal.waitFor({ state: 'attached' });
  await terminal.focus();
  await page.keyboard.type(`${command}\n`);
}
