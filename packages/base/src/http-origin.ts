/** Where a listener is reached. An IPv6 address stands in brackets there. */
export const httpOrigin = (host: string, port: number): string => `http://${host.includes(':') ? `[${host}]` : host}:${port}`;
