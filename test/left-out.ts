// Says once, after all tests, which of them this machine could not run and what they need: each of them says nothing by itself.
import { hasBrowser, hasCurl, hasPs } from '@corvask/testing/machine-tools.ts';
import { hasOtherShells, hasSshServer } from '@corvask/testing/ssh-host.ts';

const needs = [
  [hasBrowser, 'tests in a browser need Chromium, at /usr/bin/chromium or CHROMIUM_PATH'],
  [hasSshServer, 'tests of other machines need Linux, root and an SSH server'],
  [hasOtherShells, 'tests of other login shells need fish and tcsh'],
  [hasCurl, 'tests of the installer need curl'],
  [hasPs, 'tests as on a Mac need `ps`'],
] as const;

export default () => () => {
  const missing = needs.filter(([isThere]) => !isThere).map(([, need]) => need);
  if (missing.length > 0) process.stderr.write(`\nLeft out: ${missing.join('; ')}.\n`);
};
