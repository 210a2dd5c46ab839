/** Where the owner opens the interface: at this port, or at the next free one. */
export const DEFAULT_WEB_PORT = 47_331;

export const isPort = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65_535;

/** Names the open file by which the supervisor hands the runtime the listener of that port. */
export const PAGE_LISTENER_VARIABLE = 'BRIVORA_WEB_LISTENER';
