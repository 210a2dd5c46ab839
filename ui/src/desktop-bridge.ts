import type { RendererBridge } from '../../apps/desktop/src/renderer-bridge.ts';

/** What the desktop window gives the page. In a browser all of it is missing, and behind a relay some parts are: check each before use. */
export type DesktopBridge = Partial<RendererBridge>;

export const desktop = (): DesktopBridge => (window as { brivora?: DesktopBridge }).brivora ?? {};
