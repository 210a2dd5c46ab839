import { protocol } from 'electron';

/**
 * The window's pages have a scheme of their own. It is known only when this runs before the toolkit is ready, and so before any `await`.
 * It stays closed to other origins: with `corsEnabled` an agent's page in a frame could read and send whatever the owner can.
 */
export const registerAppScheme = (): void =>
  protocol.registerSchemesAsPrivileged([
    { scheme: 'app', privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true } },
  ]);
