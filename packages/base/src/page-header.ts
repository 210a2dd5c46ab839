/**
 * What the interface's own pages say with each request: a key that only pages of the very same address know. Browsers give a login's
 * cookie to every port of its machine, and send other pages' requests without saying whose they are; none can carry a header.
 */
export const PAGE_HEADER = 'x-brivora-page';
