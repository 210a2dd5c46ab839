// What the desktop window gives its page, as the page's global `brivora`. Shell, bridge script and interface take the types from here.
import type { DirectoryListing } from '@corvask/base/inside-directory.ts';
import type { FleetInventory, ProjectInventory } from '@corvask/cli/inventory-record.ts';
import type { AppliedMachine, MachineOperation, MachinePlanInput, MachinePlanSummary } from '@corvask/cli/machine-management.ts';
import type { RelayStatus } from '@corvask/cli/web-relay.ts';
import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import type { CompanionSound } from './companion/sound.ts';

/** Calls resolve to the shell's answer or reject with its message. Adding a listener returns a function that removes it. */
export interface RendererBridge {
  runtime: { info(): Promise<RuntimeInfo> };
  /** Null where the system does not report it. */
  keyboard: { getInputSourceId(): Promise<string | null> };
  dataHome: {
    getStatus(): Promise<DataHomeStatus>;
    chooseAndRestart(): Promise<DataHomeChangeResult>;
    useRecentAndRestart(path: string): Promise<DataHomeChangeResult>;
    setAskOnStartup(ask: boolean): Promise<DataHomeStatus>;
    /** Resolves to the error's text, empty on success. */
    openCurrent(): Promise<string>;
  };
  workspace: {
    listFiles(file: WorkspacePath): Promise<DirectoryListing>;
    readFile(file: WorkspacePath): Promise<WorkspaceRead>;
  };
  updater: {
    /** The status that was last sent to listeners. */
    getStatus(): Promise<UpdaterStatus | null>;
    checkForUpdates(): Promise<UpdateCheckResult>;
    onStatus(listener: (status: UpdaterStatus) => void): () => void;
    installAndRestart(): Promise<{ ok: true }>;
    openRelease(version?: string): Promise<{ ok: true }>;
  };
  desktopConnection: {
    status(): Promise<RelayStatus>;
    fleet(): Promise<DesktopFleet>;
    connect(machine: string, project: string): Promise<RelayStatus>;
    returnIntegrated(): Promise<void>;
  };
  desktopMachine: {
    plan(input: MachinePlanInput): Promise<MachinePlanSummary>;
    apply(planId: string): Promise<AppliedMachine>;
    operation(): Promise<MachineOperation | null>;
  };
  companion: {
    getSound(): Promise<CompanionSound>;
    updateSound(change: Partial<CompanionSound>): Promise<CompanionSound>;
    resetSound(): Promise<CompanionSound>;
    onSound(listener: (sound: CompanionSound) => void): () => void;
    getVisible(): Promise<boolean>;
    /** Gives whether it is shown now. */
    toggle(): Promise<boolean>;
    onVisibility(listener: (visible: boolean) => void): () => void;
  };
  windowChrome: {
    platform: string;
    setTheme(colours: WindowColours): Promise<void>;
  };
  pty: TerminalBridge;
}

/** The bridge for pages of the relay, which show another system. It has nothing that acts on this computer's files and terminals. */
export type RelayedBridge = Pick<RendererBridge, 'desktopConnection' | 'desktopMachine' | 'windowChrome' | 'updater'>;

export interface RuntimeInfo {
  mode: string;
  transport: string;
  /** Null for a server that does not listen on a port. */
  ports: { web: number | null; mcp: number | null; uta: number | null };
  userDataHome: string;
  appHome: string;
  nerithProject: NerithProjectIdentity;
}

export interface DataHomeStatus {
  currentHome: string;
  defaultHome: string;
  source: 'environment' | 'desktop-preference' | 'default';
  recentHomes: string[];
  askOnStartup: boolean;
  selectionLocked: boolean;
  /** The variable that fixes the home. */
  selectionLock: 'brivora-home-env' | 'workspace-root-env' | null;
}

export interface DataHomeChangeResult {
  outcome: 'locked' | 'cancelled' | 'unchanged' | 'restarting';
  status: DataHomeStatus;
}

export interface WorkspacePath {
  /** Of the workspace. */
  id: string;
  /** Relative to the workspace; empty for the workspace itself. */
  path: string;
}

export type WorkspaceRead =
  | { kind: 'ok'; content: string }
  | { kind: 'invalid_path' | 'workspace_missing' | 'file_missing' }
  | { kind: 'too_large'; sizeBytes: number }
  | { kind: 'error'; message: string };

export type UpdaterStatus =
  | { phase: 'available'; version?: string; releaseUrl?: string }
  | { phase: 'downloading'; version?: string; percent?: number }
  | { phase: 'downloaded'; version: string; releaseUrl: string }
  | { phase: 'installing'; version: string; stage: 'preparing' | 'stopping-services' | 'releasing-runtime' | 'handing-off' }
  | { phase: 'error'; message: string };

export type UpdateCheckResult = { supported: true } | { supported: false; reason: 'not-packaged' | 'missing-config' };

/** The window's own system has no address and is no registered project, so less is known of it. */
type IntegratedProject = Pick<ProjectInventory, 'key' | 'id' | 'displayName' | 'available'> & {
  runtime: { class: string; state: 'running'; webEndpoint: null };
};

export type DesktopFleet = Omit<FleetInventory, 'machines'> & {
  machines: (Omit<FleetInventory['machines'][number], 'projects'> & { projects: (ProjectInventory | IntegratedProject)[] })[];
};

/** Both as "#rrggbb". */
interface WindowColours {
  color: string;
  symbolColor: string;
}

export interface TerminalRequest {
  sessionId: string;
  cols?: number;
  rows?: number;
  /** The position of the first byte that is lacking; without one, the screen is drawn anew. */
  since?: number;
  controllerId?: string;
  controllerKind?: string;
  takeover?: boolean;
}

/** Each connection has an id. Listeners that are added in the same turn as it was made miss nothing. */
export interface TerminalBridge {
  connect(request: TerminalRequest): string;
  send(connectionId: string, keys: Uint8Array | string): void;
  resize(connectionId: string, cols: number, rows: number): void;
  /** Takes the JSON text of a control message. */
  control(connectionId: string, message: string): void;
  /** Its listeners are no longer called. */
  close(connectionId: string): void;
  /** The program's output is held back until the listener's promise resolves. */
  onMessage(connectionId: string, listener: (message: TerminalMessage) => Promise<void> | void): () => void;
  onClose(connectionId: string, listener: (closing: { code: number; reason: string }) => void): () => void;
}

export type TerminalMessage = { type: 'data'; data: Uint8Array } | { type: 'control'; data: string };

/** What the window tells a page of its terminals. */
export type PtyServerEvent = { connectionId: string } & (
  | { event: 'data'; data: Uint8Array }
  | { event: 'control'; data: string }
  | { event: 'close'; code: number; reason: string }
);
