/** Where the owner opens the interface: at this port, or at the next free one. */
export const DEFAULT_WEB_PORT = 47_331;
