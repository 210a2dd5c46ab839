// The owner chooses the folder that Brivora works on: when the shell starts, and later from the settings.
import { homedir } from 'node:os';
import { setAside } from '@corvask/base/atomic-file.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { physicalPath } from '@corvask/base/path-overlap.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { dialog, shell } from 'electron';
import { relaunch } from './app-image.ts';
import {
  assertSeparateDataHomes,
  defaultDataHomePreferences,
  hasExistingBrivoraHome,
  prepareDataHome,
  readDataHomePreferences,
  rememberDataHome,
  resolveDataHomeSelectionLock,
  shouldAskForDataHomeAtStartup,
  writeDataHomePreferences,
  type DataHomePreferences,
  type DataHomeSelectionLock,
  type DataHomeSource,
  type PreparedDataHome,
} from './data-home.ts';
import type { DataHomeChangeResult, DataHomeStatus, RendererBridge } from './renderer-bridge.ts';

interface Question<Button extends string> {
  type: 'question' | 'warning';
  title: string;
  message: string;
  detail: string;
  buttons: readonly [Button, ...Button[]];
  /** The first one, unless said otherwise. */
  preferred?: Button;
  /** What closing the box means. */
  cancel: Button;
}

/** Waits for one of the buttons. */
export async function askOwner<Button extends string>({ buttons, preferred, cancel, ...box }: Question<Button>): Promise<Button> {
  const { response } = await dialog.showMessageBox({
    ...box,
    buttons: [...buttons],
    defaultId: preferred === undefined ? 0 : buttons.indexOf(preferred),
    cancelId: buttons.indexOf(cancel),
    noLink: true,
  });
  return buttons[response] ?? buttons[0];
}

/** Null when the owner cancels, or picks a folder that can't be used, which a message has then explained. */
export async function chooseDataHomeDirectory(currentHome?: string): Promise<PreparedDataHome | null> {
  const { canceled, filePaths } = await dialog.showOpenDialog({
    title: 'Choose an Brivora data location',
    buttonLabel: 'Use this folder',
    defaultPath: currentHome ?? homedir(),
    properties: ['openDirectory', 'createDirectory'],
    message: 'Brivora keeps data, Workspaces, runtime locks, credentials, and optional Broker Packs together.',
  });
  const [picked] = filePaths;
  if (canceled || picked === undefined) return null;
  try {
    const prepared = await prepareDataHome(picked);
    if (currentHome !== undefined) await assertSeparateDataHomes(currentHome, prepared.path);
    if (prepared.contents !== 'nonempty') return prepared;
    const answer = await askOwner({
      type: 'warning',
      title: 'Use a non-empty folder?',
      message: 'This folder contains files that do not look like an Brivora data location.',
      detail: `${prepared.path}\n\nBrivora will keep those files and create its own data beside them. A dedicated empty folder is safer.`,
      buttons: ['Choose another folder', 'Use this folder'],
      cancel: 'Choose another folder',
    });
    return answer === 'Use this folder' ? prepared : null;
  } catch (error) {
    const advice = 'Choose an existing local folder that Brivora can read and write.';
    dialog.showErrorBox('Brivora — data location unavailable', `${errorMessage(error)}\n\n${advice}`);
    return null;
  }
}

interface Selection {
  home: string;
  source: DataHomeSource;
  /** It is the default home, where data of an older installation belongs. */
  selectedDefault: boolean;
}

async function chooseHome(currentHome?: string): Promise<Selection | null> {
  const newHome = await chooseDataHomeDirectory(currentHome);
  return newHome && { home: newHome.path, source: 'desktop-preference', selectedDefault: false };
}

export interface ResolvedDataHome extends Selection {
  selectionLock: DataHomeSelectionLock;
  preferences: DataHomePreferences;
}

interface DataHomeOptions {
  defaultHome: string;
  /** The home that the environment names. The owner's stored choice is then neither read nor changed. */
  explicitHome?: string | undefined;
  legacyDataPresent: boolean;
  preferencePath: string;
  env: NodeJS.ProcessEnv;
}

/** Null when the owner would rather quit. */
export async function resolveDesktopDataHome(options: DataHomeOptions): Promise<ResolvedDataHome | null> {
  const { defaultHome, explicitHome, legacyDataPresent, preferencePath, env } = options;
  const selectionLock = resolveDataHomeSelectionLock(env);
  if (explicitHome !== undefined) {
    const { path: home } = await prepareDataHome(explicitHome, { create: true });
    return { home, source: 'environment', selectedDefault: false, selectionLock, preferences: defaultDataHomePreferences() };
  }

  const useDefault = async (): Promise<Selection> => {
    const { path: home } = await prepareDataHome(defaultHome, { create: true });
    return { home, source: 'default', selectedDefault: true };
  };

  const { preferences, damage } = await readDataHomePreferences(preferencePath);
  let selection: Selection | null = null;
  let isAnswered = false;
  if (preferences.selectedHome !== null) {
    try {
      const { path: home, contents } = await prepareDataHome(preferences.selectedHome);
      // An unmounted drive leaves an empty folder, and a system that was just ending some of its last files.
      if (contents !== 'brivora-home')
        throw new Error('Nothing of Brivora lies there any more: it was moved, or its drive is not connected.');
      // The default home may be the stored choice although the older data could not be moved there yet.
      selection = { home, source: 'desktop-preference', selectedDefault: home === (await physicalPath(defaultHome)) };
    } catch (error) {
      const promise =
        'Brivora will not create an empty replacement at a missing saved path. The default location is used for this start alone; the next one looks here again.';
      const answer = await askOwner({
        type: 'warning',
        title: 'Brivora data location is unavailable',
        message: 'The previously selected data location cannot be opened.',
        detail: [preferences.selectedHome, errorMessage(error), promise].join('\n\n'),
        buttons: ['Choose another folder', 'Use default location', 'Quit'],
        cancel: 'Quit',
      });
      if (answer !== 'Quit') selection = answer === 'Use default location' ? await useDefault() : await chooseHome();
      if (selection === null) return null;
      isAnswered = true;
    }
  }

  const facts = { preferences, damage, selectionLock, legacyDataPresent, defaultHomeHasState: hasExistingBrivoraHome(defaultHome) };
  if (!isAnswered && shouldAskForDataHomeAtStartup(facts)) {
    const keep = selection === null ? 'Use default location' : 'Use current location';
    const what = 'Each location owns its data, Workspaces, credentials, Broker Packs, and runtime locks.';
    const lost = damage === undefined ? [] : [`The choice that was saved before cannot be used: ${damage}`];
    const answer = await askOwner({
      type: 'question',
      title: 'Choose where Brivora works',
      message: preferences.askOnStartup
        ? 'Which data location should this NerithProject use?'
        : 'Choose an Brivora data location before the first Workspace opens.',
      detail: [selection?.home ?? defaultHome, ...lost, `${what} Separate locations can run concurrently.`].join('\n\n'),
      buttons: [keep, 'Choose another folder', 'Quit'],
      cancel: 'Quit',
    });
    if (answer === 'Quit') return null;
    if (answer === 'Choose another folder') {
      selection = await chooseHome(selection?.home);
      if (selection === null) return null;
    }
  }

  selection ??= await useDefault();
  // In the place of a drive that is not there now. Were it remembered, the owner's accounts would stay away when the drive is back.
  if (isAnswered && selection.selectedDefault) return { ...selection, selectionLock, preferences };
  const remembered = rememberDataHome(preferences, selection.home);
  if (damage !== undefined) await setAside(preferencePath);
  await writeDataHomePreferences(preferencePath, remembered);
  return { ...selection, selectionLock, preferences: remembered };
}

export type DesktopDataHomeController = RendererBridge['dataHome'];

interface DataHomeControllerOptions {
  currentHome: string;
  defaultHome: string;
  source: DataHomeSource;
  selectionLock: DataHomeSelectionLock;
  preferencePath: string;
  initialPreferences: DataHomePreferences;
  /** Starts the shell anew, which then finds the home in the preferences. */
  requestRelaunch: () => void;
}

const relaunchDelayMs = 150;

/** Starts the application anew once its answer has reached the page. Asking twice does no more. */
export function scheduleDataHomeRelaunch({
  isQuitting,
  shutdown,
  appImage,
}: {
  isQuitting: () => boolean;
  shutdown: () => unknown;
  appImage?: string | undefined;
}): () => void {
  let isAsked = false;
  return () => {
    if (isAsked) return;
    isAsked = true;
    setTimeout(() => {
      if (isQuitting()) return;
      relaunch(appImage);
      void shutdown();
    }, relaunchDelayMs);
  };
}

/** What the settings page can do with data locations. A call that fails has changed nothing. */
export function createDesktopDataHomeController(options: DataHomeControllerOptions): DesktopDataHomeController {
  const { currentHome, defaultHome, source, selectionLock, preferencePath, requestRelaunch } = options;
  let preferences = options.initialPreferences;
  const writes = new WriteQueue();
  const changePreferences = (next: (now: DataHomePreferences) => DataHomePreferences) =>
    writes.run(async () => {
      const changed = next(preferences);
      await writeDataHomePreferences(preferencePath, changed);
      preferences = changed;
    });

  const status = (): DataHomeStatus => {
    const { recentHomes, askOnStartup } = preferences;
    return { currentHome, defaultHome, source, recentHomes, askOnStartup, selectionLocked: selectionLock !== null, selectionLock };
  };
  const result = (outcome: DataHomeChangeResult['outcome']): DataHomeChangeResult => ({ outcome, status: status() });
  const relaunchWith = async ({ path }: PreparedDataHome): Promise<DataHomeChangeResult> => {
    await assertSeparateDataHomes(currentHome, path);
    if (path === currentHome) return result('unchanged');
    await changePreferences((now) => rememberDataHome(now, path));
    requestRelaunch();
    return result('restarting');
  };

  return {
    getStatus: async () => status(),
    async chooseAndRestart() {
      if (selectionLock !== null) return result('locked');
      const newHome = await chooseDataHomeDirectory(currentHome);
      return newHome === null ? result('cancelled') : relaunchWith(newHome);
    },
    async useRecentAndRestart(path) {
      if (selectionLock !== null) return result('locked');
      if (!preferences.recentHomes.includes(path)) throw new Error('That data location is not in the recent list.');
      return relaunchWith(await prepareDataHome(path));
    },
    async setAskOnStartup(askOnStartup) {
      if (selectionLock === null) await changePreferences((now) => ({ ...now, askOnStartup }));
      return status();
    },
    openCurrent: () => shell.openPath(currentHome),
  };
}
