// The window can leave this computer's own system for another one, and come back. Its own system and home are given up only once
// the other one has been checked and its page is there, so that the window always has a system behind it.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { WINDOW_ORIGIN } from '@corvask/base/caller.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { DESKTOP_LAUNCHER } from '@corvask/base/launch-profile.ts';
import { callLoopback } from '@corvask/base/loopback-client.ts';
import type { FleetInventory } from '@corvask/cli/inventory-record.ts';
import { LOCAL_MACHINE } from '@corvask/cli/machine-record.ts';
import { WebRelay, type RelayStatus, type WebRelayOptions } from '@corvask/cli/web-relay.ts';
import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { dialog, ipcMain, type BrowserWindow } from 'electron';
import type { DesktopFleet } from './renderer-bridge.ts';
import { isWindowPage } from './window-page.ts';

/** Names the window's own system to the page. No registered project can have this key. */
const INTEGRATED_PROJECT = `@${DESKTOP_LAUNCHER}-current`;

interface ConnectionSwitchingOptions {
  window: BrowserWindow;
  project: Pick<NerithProjectIdentity, 'id' | 'displayName'>;
  /** The window's own system. Suspended, it has no process and no hold on its home, and its end is no fault. */
  local: {
    suspend: () => Promise<void>;
    /** Fails when another process owns the home by now, or when the system does not start. */
    resume: () => Promise<void>;
    isRunning: () => boolean;
  };
  diagnostics: { write: (source: string, text: string) => void };
  bridgePath: string;
  uiRoot: string;
  env: WebRelayOptions['env'];
  /** For tests, which have a relay of their own. */
  openRelay?: (options: WebRelayOptions) => WebRelay;
}

export type ConnectionSwitching = ReturnType<typeof installConnectionSwitching>;

/** Answers what the page asks about its connection and about other machines. */
export function installConnectionSwitching(options: ConnectionSwitchingOptions) {
  const { window, project, local, env, uiRoot } = options;
  const { openRelay = (relayOptions) => new WebRelay(relayOptions) } = options;
  let localRuntimeSuspended = false;
  let modeSwitching = false;
  let isClosed = false;
  /** Whether the switch under way has shown another page than that which asked for it. */
  let hasLeftPage = false;
  let desktopRelay: WebRelay | undefined;
  let relayOpening: Promise<WebRelay> | undefined;

  const log = (text: string) => options.diagnostics.write('guardian', text);

  function ensureRelay(): Promise<WebRelay> {
    relayOpening ??= (async () => {
      if (isClosed) throw new Error('Brivora is closing.');
      const opened = openRelay({ env, uiRoot });
      await opened.listen();
      desktopRelay = opened;
      return opened;
    })().catch((error: unknown) => {
      relayOpening = undefined;
      throw error;
    });
    return relayOpening;
  }

  /** An answer that is an error leaves a page as well, though not one that the owner can use. */
  async function show(address: string): Promise<void> {
    hasLeftPage = true;
    let status = 0;
    const navigated = (_event: unknown, _address: string, code: number) => void (status = code);
    window.webContents.on('did-navigate', navigated);
    try {
      await window.loadURL(address);
    } finally {
      if (!window.isDestroyed()) window.webContents.off('did-navigate', navigated);
    }
    if (status >= 400) throw new Error(`The window's page answered HTTP ${status}.`);
    window.webContents.navigationHistory.clear(); // a way back would lead to a system that is not there
  }

  /** After a failure the window goes back to the system that it still has. The first failure stays the answer. */
  async function restorePage(): Promise<void> {
    if (isClosed || window.isDestroyed()) return;
    const isOnOwnPage = window.webContents.getURL().startsWith('app://');
    if (isOnOwnPage !== localRuntimeSuspended) return;
    const origin = localRuntimeSuspended ? desktopRelay?.originUrl() : WINDOW_ORIGIN;
    await show(`${origin}/settings`).catch((error: unknown) => {
      console.error(`[guardian] could not restore ${localRuntimeSuspended ? 'separated' : 'integrated'} connection:`, error);
    });
  }

  async function runSwitch<T>(change: () => Promise<T>): Promise<T> {
    modeSwitching = true;
    hasLeftPage = false;
    try {
      return await change();
    } catch (error) {
      const message = errorMessage(error);
      log(`connection switch failed: ${message}`);
      // The page that asked for the switch is gone and can't show the error.
      if (hasLeftPage && !isClosed && !window.isDestroyed()) {
        const box = { type: 'error', title: 'Brivora', message: 'The window could not change over.', detail: message } as const;
        dialog.showMessageBox(window, box).catch(() => undefined); // it may be closed meanwhile
      }
      throw error;
    } finally {
      modeSwitching = false;
    }
  }

  function assertSwitchResources(): void {
    if (existsSync(options.bridgePath) && existsSync(join(uiRoot, 'index.html'))) return;
    throw new Error(
      'Desktop app files are unavailable. Restart from a complete, persistent Brivora installation before changing connections.',
    );
  }

  async function switchToRelay(machine: string, key: string): Promise<RelayStatus> {
    const target = await ensureRelay();
    try {
      await target.connect(machine, key);
      assertSwitchResources();
      log('remote target verified; loading relay window');
      await show(`${target.originUrl()}/settings`);
      if (target.status().target === null) throw new Error('The other system was lost while the window went over to it.');
      log('relay window loaded; retiring local runtime');
      localRuntimeSuspended = true;
      await local.suspend();
    } catch (error) {
      if (!localRuntimeSuspended) target.disconnect();
      await restorePage();
      throw error;
    }
    console.log(`[guardian] desktop connection → separated ${machine}/${key}`);
    return target.status();
  }

  async function returnToOwnSystem(): Promise<void> {
    try {
      await local.resume();
      await show(`${WINDOW_ORIGIN}/settings`);
      if (!local.isRunning()) throw new Error('Brivora ended here while the window came back to it.');
    } catch (error) {
      await local.suspend().catch((cause: unknown) => log(`local services were not stopped: ${errorMessage(cause)}`));
      await restorePage();
      throw error;
    }
    localRuntimeSuspended = false;
    desktopRelay?.disconnect();
    console.log('[guardian] desktop connection → integrated');
  }

  async function readFleet(): Promise<DesktopFleet> {
    const { status, body } = await callLoopback(`${(await ensureRelay()).originUrl()}/relay/v1/fleet`);
    if (status < 200 || status >= 300) throw new Error(`Machine discovery failed (HTTP ${status}).`);
    const fleet = body as FleetInventory;
    return localRuntimeSuspended ? fleet : withIntegrated(fleet, project);
  }

  const integratedStatus = (): RelayStatus => ({
    schemaVersion: 1,
    generation: 0,
    target: { machine: LOCAL_MACHINE, machineName: 'This computer', project: INTEGRATED_PROJECT, projectName: project.displayName },
    switching: modeSwitching,
  });

  const handlers: Record<string, (...given: unknown[]) => unknown> = {
    'desktop-connection:status': async () => (localRuntimeSuspended ? (await ensureRelay()).status() : integratedStatus()),
    'desktop-connection:fleet': readFleet,
    'desktop-connection:connect'(machine, key) {
      if (localRuntimeSuspended) throw new Error('Use the relay connection chooser while in separated mode.');
      if (modeSwitching) throw new Error('A connection switch is already in progress.');
      if (typeof machine !== 'string' || typeof key !== 'string') throw new Error('Choose a running NerithProject.');
      return runSwitch(() => switchToRelay(machine, key));
    },
    'desktop-connection:return-integrated'() {
      if (!localRuntimeSuspended) return undefined;
      if (modeSwitching) throw new Error('A connection switch is already in progress.');
      return runSwitch(returnToOwnSystem);
    },
    async 'desktop-machine:plan'(input) {
      if (!isRecord(input)) throw new Error('Machine plan input is required.');
      return (await ensureRelay()).planMachine(input);
    },
    async 'desktop-machine:apply'(planId) {
      if (typeof planId !== 'string') throw new Error('A reviewed Machine plan is required.');
      return (await ensureRelay()).applyMachine(planId);
    },
    'desktop-machine:operation': async () => (await ensureRelay()).machineOperation(),
  };
  for (const [name, answer] of Object.entries(handlers)) {
    ipcMain.handle(`brivora:${name}`, ({ sender }, ...given: unknown[]) => {
      if (window.isDestroyed() || window.webContents.isDestroyed() || sender !== window.webContents) {
        throw new Error('Connection controls are only available in the main window.');
      }
      return answer(...given);
    });
  }

  return {
    /** Whether the window shows another system. The end of its own system is then no error. */
    isSeparated: () => localRuntimeSuspended,
    /** Whether the window may open an address: a page of the system that it shows, or during a switch of either system. */
    mayShow: (address: string) =>
      ((!localRuntimeSuspended || modeSwitching) && isWindowPage(address, WINDOW_ORIGIN)) ||
      ((localRuntimeSuspended || modeSwitching) && desktopRelay !== undefined && isWindowPage(address, desktopRelay.originUrl())),
    /** Closes the connections to other machines. No new one is opened after that. */
    async close(): Promise<void> {
      isClosed = true;
      await relayOpening?.catch(() => undefined);
      await desktopRelay?.close();
      desktopRelay = undefined;
    },
  };
}

/** The system that the window itself runs has no address, so the launcher's inventory does not show it as one to go to. */
function withIntegrated(fleet: FleetInventory, { id, displayName }: ConnectionSwitchingOptions['project']): DesktopFleet {
  const runtime = { class: `${DESKTOP_LAUNCHER}-ipc`, state: 'running', webEndpoint: null } as const;
  const integrated = { key: INTEGRATED_PROJECT, id, displayName, available: true, runtime };
  const machines = fleet.machines.map((machine) =>
    machine.key === LOCAL_MACHINE
      ? { ...machine, projects: [integrated, ...machine.projects.filter((project) => project.id !== id)] }
      : machine,
  );
  return { ...fleet, machines };
}
