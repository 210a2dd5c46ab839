/**
 * What the interface's own pages say with each request: a key that only pages of the very same address know. Browsers give a login's
 * cookie to every port of its machine, and send other pages' requests without saying whose they are; none can carry a header.
 */
export const PAGE_HEADER = 'x-brivora-page';

/** For the server of a page: all cookies that the other ports of its machine can set, or they would keep the owner out. */
export const MAX_HEADERS = 1 << 20;
