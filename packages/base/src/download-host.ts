/**
 * Where releases, their manifests and broker packs are published. The name is a reserved one until that host exists: no server can answer
 * there.
 */
export const DOWNLOAD_HOST = 'https://download.corvask.example';
export const OFFICIAL_INSTALLER_URL = `${DOWNLOAD_HOST}/install.sh`;
/** A page about every release; that of one release lies below it. */
export const RELEASES_PAGE = `${DOWNLOAD_HOST}/releases`;
/** Where installed desktop applications look for newer ones. */
export const DESKTOP_FEED_URL = `${DOWNLOAD_HOST}/desktop`;
