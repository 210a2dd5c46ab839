/** Whether the browser runs on the computer that it has the page from. Behind a relay, that one may show another computer's system. */
export const isOnThisComputer = (): boolean =>
  'brivora' in window || /^(localhost|127(\.\d+){3}|\[::1\])$|\.localhost$/.test(location.hostname);
