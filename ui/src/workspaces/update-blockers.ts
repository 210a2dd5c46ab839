/** What stands in the way of an update, in the owner's words. */
const blockerTexts: Record<string, string> = {
  active_sessions: 'Pause its Sessions and background work first.',
  staged_changes: 'Commit what is staged in it first.',
  active_runtime: 'Stop its Sessions, background work and Studio first.',
  working_tree_changes: 'Commit or discard its changes first.',
  merge_conflicts: 'The release contradicts commits of this workspace: ask an agent in it to take the update over.',
  incompatible_manifest: 'The release needs a newer Brivora.',
  unverified_release: 'Nobody has verified the release: look at it, and take it yourself.',
  source_active_sessions: 'Pause the Sessions of the other workspace first.',
  target_active_sessions: 'Pause the Sessions of this workspace first.',
  target_staged_changes: 'Commit what is staged in this workspace first.',
};

export const blockerText = (blocker: string): string => blockerTexts[blocker] ?? blocker;
