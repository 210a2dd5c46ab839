import type { Roots } from '#src/core/paths.ts';

/** The roots of a process whose user has this one home and nothing else. */
export const rootsIn = (home: string, appHome: string = process.cwd()): Roots => ({
  home,
  sharedHome: home,
  appHome,
  launcherRoot: `${home}/workspaces`,
});
