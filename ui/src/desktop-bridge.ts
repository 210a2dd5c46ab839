// What the desktop window gives the page. In a browser all of it is missing, and behind the relay parts are: look before each use.

export interface DesktopBridge {
  dataHome?: DesktopDataHome;
  windowChrome?: DesktopWindowChrome;
  pty?: DesktopTerminals;
}

export const desktop = (): DesktopBridge => (window as { brivora?: DesktopBridge }).brivora ?? {};

export interface DataHomeStatus {
  currentHome: string;
  recentHomes: string[];
  askOnStartup: boolean;
  /** The environment fixes the home. */
  selectionLocked: boolean;
}

interface DataHomeChange {
  outcome: 'locked' | 'cancelled' | 'unchanged' | 'restarting';
  status: DataHomeStatus;
}

interface DesktopDataHome {
  getStatus(): Promise<DataHomeStatus>;
  chooseAndRestart(): Promise<DataHomeChange>;
  useRecentAndRestart(path: string): Promise<DataHomeChange>;
  setAskOnStartup(ask: boolean): Promise<DataHomeStatus>;
  /** Gives what went wrong, or an empty text. */
  openCurrent(): Promise<string>;
}

interface DesktopWindowChrome {
  platform: string;
  /** Both as "#rrggbb". */
  setTheme(colours: { color: string; symbolColor: string }): Promise<void>;
}

export interface DesktopTerminals {
  /** Gives the connection's id. */
  connect(request: { sessionId: string; cols: number; rows: number; since?: number; controllerId: string; takeover: boolean }): string;
  send(connectionId: string, data: Uint8Array): void;
  resize(connectionId: string, cols: number, rows: number): void;
  close(connectionId: string): void;
  onMessage(connectionId: string, listener: (message: { type: 'data' | 'control'; data: unknown }) => void): void;
  onClose(connectionId: string, listener: (closing: { code: number }) => void): void;
}
