/*
 * Turns the codes of what blocks an upgrade or a takeover into sentences for the owner. The type
 * gathers the codes of three kinds of plans and two more, the table gives each a text, and
 * blockerText looks one up.
 */
import type { WorkspaceAbsorbPlan } from '../../../src/workspaces/upgrades/absorb-plan.ts';
import type { HarnessSourceUpgradePlan } from '../../../src/workspaces/upgrades/source-upgrades.ts';
import type { TemplateUpgradePlan } from '../../../src/workspaces/upgrades/upgrade-plan.ts';

type Blocker =
  | (TemplateUpgradePlan | HarnessSourceUpgradePlan | WorkspaceAbsorbPlan)['blockers'][number]
  | 'unverified_release'
  | 'taken_back';

/** What stands in the way of an update, in the owner's words. */
const uncommittedFilesText =
  'Some files here are not kept yet. Ask an agent in Chat: “Commit your changes, also where git hides them.” Then come back.';
/**
 * The annotation allows a lookup by any string, while satisfies still checks the keys against
 * Blocker. A code added to one of the plans therefore fails the type check until it has a text
 * here.
 */
const blockerTexts: Record<string, string> = {
  active_sessions: 'Agents are at work here. Pause their conversations first, or wait until they are done.',
  staged_changes: uncommittedFilesText,
  active_runtime: 'Agents or the Studio are at work here. Pause the conversations and stop the Studio first.',
  working_tree_changes: uncommittedFilesText,
  merge_conflicts: 'The new version changes what was changed here too. Ask an agent in Chat: “Bring this workspace to the new release.”',
  incompatible_manifest: 'The new version needs a newer Brivora. Update that first, in Settings.',
  unverified_release: 'Nobody has verified the new version: look at it, and take it yourself.',
  taken_back: 'It was here before and was taken back: take it yourself if you want it again.',
  source_active_sessions: 'Agents are at work in the other workspace. Pause their conversations first.',
  target_active_sessions: 'Agents are at work in this workspace. Pause their conversations first.',
  target_staged_changes: uncommittedFilesText,
} satisfies Record<Blocker, string>;

/**
 * A code without a text is shown as it is, so the owner still sees that something blocks.
 */
export const blockerText = (blocker: string): string => blockerTexts[blocker] ?? blocker;
