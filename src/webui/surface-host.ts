/**
 * Whether a Host header is one under which a workspace's own web application is served. Such a page is written by agents and
 * must never reach the API as its own origin.
 */
export const isSurfaceHost = (host: string | undefined): boolean => /^\s*bv-surface-[^.]*\.localhost(:\d+)?\s*$/i.test(host ?? '');
