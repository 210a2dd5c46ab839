import type { RendererBridge } from '../../apps/desktop/src/renderer-bridge.ts';

/** What the desktop window gives the page. In a browser all of it is missing, and behind the relay parts are: look before each use. */
export type DesktopBridge = Partial<RendererBridge>;

export const desktop = (): DesktopBridge => (window as { brivora?: DesktopBridge }).brivora ?? {};
