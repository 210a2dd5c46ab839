// What the interface remembers for the owner. None of it is a setting: a file that cannot be used reads as the defaults.
import { resolve } from 'node:path';
import * as z from 'zod';
import { preferenceFile } from './preference-file.ts';

/**
 * Bounds the recently used agents as well as the quick-access ones: both lists pass through the
 * same function.
 */
export const AGENT_RUNTIME_QUICK_ACCESS_LIMIT = 4;

/** Trimmed, distinct agent ids in the given order, up to the limit; anything that is no list gives none. */
export function normalizeAgentRuntimeQuickAccessIds(value: unknown): string[] {
  // Returning an empty list instead of throwing keeps the damage small: `recentAgentIds: 'none'`
  // costs that list, not the whole file.
  if (!Array.isArray(value)) return [];
  // Trimming comes first, so blanks count neither as an id nor towards the 128 characters. A
  // longer id is dropped, not cut, as a cut one would name another agent.
  const ids = value.flatMap((id: unknown) => (typeof id === 'string' ? [id.trim()] : [])).filter((id) => id !== '' && id.length <= 128);
  // Duplicates go before the cut, so they take up no places. A `Set` keeps the first of equal ids,
  // which is what lets a caller move an agent by putting it in front: b, d, c, b, a becomes b, d,
  // c, a.
  return [...new Set(ids)].slice(0, AGENT_RUNTIME_QUICK_ACCESS_LIMIT);
}

/**
 * Null is the one way to say that nothing was chosen; an empty string is refused.
 */
const filled = z.string().min(1).nullable();

/**
 * The transform runs before the check, so the check sees a mode even where none was given: 'glm-1'
 * without a mode becomes 'vault' and passes, while 'native' with 'glm-1' fails. The result must
 * itself be valid input with the same meaning, because a stored launch is parsed again at each
 * read and change.
 */
export const quickChatLaunchSchema = z
  .object({
    agent: z.string().min(1),
    accessMode: z.enum(['auto', 'native', 'vault']).optional(),
    credentialSlug: filled,
    model: filled,
    reasoningEffort: z.enum(['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra']).nullable(),
  })
  .transform((launch) => ({ ...launch, accessMode: launch.accessMode ?? (launch.credentialSlug === null ? 'auto' : 'vault') }))
  .refine(
    ({ accessMode, credentialSlug }) => (accessMode === 'vault') === (credentialSlug !== null),
    'access mode and credential must agree',
  );
export type QuickChatLaunch = z.infer<typeof quickChatLaunchSchema>;

/**
 * Takes any value, so neither list can make the parse of the whole file fail.
 */
const agentIds = z.unknown().transform(normalizeAgentRuntimeQuickAccessIds).prefault([]);
const workspaceId = z.string().nullable().default(null);
/**
 * The default makes a flag optional on input, which is why a partial set of flags can be saved.
 */
const flag = z.boolean().default(false);
const harnessSchema = z.object({ showHeadlessBornSessions: flag, showIssueAttachedSessions: flag, showUnverifiedHarnessReleases: flag });

/**
 * Each part has a `prefault`, so a missing one is parsed as `{}` and gets its inner defaults. A
 * wrong value elsewhere than in the agent lists fails the whole file, as `version: 2` does. Keys
 * that are not listed here are stripped, and are gone from the file after the next change.
 */
export const preferencesSchema = z.object({
  version: z.literal(1).default(1),
  quickChat: z
    .object({
      lastCredentialByAgent: z.record(z.string(), z.string()).prefault({}),
      recentChatWorkspaceId: workspaceId,
      recentLaunch: quickChatLaunchSchema.nullable().default(null),
    })
    .prefault({}),
  verdane: z.object({ defaultWorkspaceId: workspaceId }).prefault({}),
  autoPrediction: z.object({ defaultWorkspaceId: workspaceId }).prefault({}),
  harness: harnessSchema.prefault({}),
  agentRuntimes: z.object({ quickAccessIds: agentIds, recentAgentIds: agentIds }).prefault({}),
});
export type Preferences = z.infer<typeof preferencesSchema>;
export type HarnessPreferences = Preferences['harness'];
export type AgentRuntimesPreferences = Preferences['agentRuntimes'];
/**
 * For callers, a launch that was never chosen is a missing key, not the null of the stored form.
 */
export type QuickChatPreferences = Omit<Preferences['quickChat'], 'recentLaunch'> & { recentLaunch?: QuickChatLaunch };

export const preferencesPath = (home: string): string => resolve(home, 'data/preferences.json');

/**
 * Works as long as each field has a default: a required one would make this throw, and with it
 * each read and change, which need the initial value.
 */
export const emptyPreferences = (): Preferences => preferencesSchema.parse({});

/**
 * Made anew for each call and without state of its own. Concurrent changes are kept apart by the
 * queue for the path.
 */
const preferencesIn = (file: string) => preferenceFile(file, (content) => preferencesSchema.parse(content), emptyPreferences());

export const readPreferences = (file: string): Promise<Preferences> => preferencesIn(file).read();

export const readQuickChatPreferences = async (file: string): Promise<QuickChatPreferences> =>
  quickChatOf((await readPreferences(file)).quickChat);
export const readVerdanePreferences = async (file: string): Promise<Preferences['verdane']> => (await readPreferences(file)).verdane;
export const readAutoPredictionPreferences = async (file: string): Promise<Preferences['autoPrediction']> =>
  (await readPreferences(file)).autoPrediction;
export const readHarnessPreferences = async (file: string): Promise<HarnessPreferences> => (await readPreferences(file)).harness;
export const readAgentRuntimesPreferences = async (file: string): Promise<AgentRuntimesPreferences> =>
  (await readPreferences(file)).agentRuntimes;

/**
 * What an edit may return: fields with defaults can be left out, since the result is parsed again.
 */
type StoredPreferences = z.input<typeof preferencesSchema>;

/** Changes one part of the preferences, and gives it as it is stored. */
const changePart = async <Part extends Exclude<keyof Preferences, 'version'>>(
  file: string,
  part: Part,
  edit: (stored: Preferences[Part]) => StoredPreferences[Part],
): Promise<Preferences[Part]> => {
  // Runs inside the file's queue on what was read just then, so an edit should build on `stored`,
  // not on an earlier read. Parsing the whole fills in defaults and shortens the lists, and it
  // throws before the write if the edit is invalid.
  const change = (stored: Preferences) => preferencesSchema.parse({ ...stored, [part]: edit(stored[part]) });
  return (await preferencesIn(file).change(change))[part];
};

const changeQuickChat = async (
  file: string,
  edit: (stored: Preferences['quickChat']) => StoredPreferences['quickChat'],
): Promise<QuickChatPreferences> => quickChatOf(await changePart(file, 'quickChat', edit));

/** The launch last chosen in the quick-start composer, and with it the credential last chosen for its agent. */
export const rememberQuickChatLaunch = (launch: z.input<typeof quickChatLaunchSchema>, file: string): Promise<QuickChatPreferences> =>
  changeQuickChat(file, (stored) => ({ ...withCredential(stored, launch.agent, launch.credentialSlug), recentLaunch: launch }));

/**
 * Leaves `recentLaunch` alone, so that may still name the credential used before.
 */
export const rememberQuickChatCredential = (agent: string, slug: string | null, file: string): Promise<QuickChatPreferences> =>
  changeQuickChat(file, (stored) => withCredential(stored, agent, slug));

export const rememberRecentChatWorkspace = (id: string | null, file: string): Promise<QuickChatPreferences> =>
  changeQuickChat(file, (stored) => ({ ...stored, recentChatWorkspaceId: id }));

export const rememberVerdaneDefaultWorkspace = (id: string | null, file: string): Promise<Preferences['verdane']> =>
  changePart(file, 'verdane', () => ({ defaultWorkspaceId: id }));

export const rememberAutoPredictionDefaultWorkspace = (id: string | null, file: string): Promise<Preferences['autoPrediction']> =>
  changePart(file, 'autoPrediction', () => ({ defaultWorkspaceId: id }));

/** Replaces the flags whole: one that is left out becomes false. */
export const saveHarnessPreferences = (flags: Partial<HarnessPreferences>, file: string): Promise<HarnessPreferences> =>
  changePart(file, 'harness', () => flags);

/**
 * The ids may come untrimmed, repeated or too many: the parse in `changePart` puts them right, and
 * the result shows what was kept.
 */
export const saveAgentRuntimesPreferences = (
  { quickAccessIds }: Pick<AgentRuntimesPreferences, 'quickAccessIds'>,
  file: string,
): Promise<AgentRuntimesPreferences> => changePart(file, 'agentRuntimes', (stored) => ({ ...stored, quickAccessIds }));

/** Puts an agent first among those last used. */
export const rememberAgentRuntimeUse = (agent: string, file: string): Promise<AgentRuntimesPreferences> =>
  changePart(file, 'agentRuntimes', (stored) => ({ ...stored, recentAgentIds: [agent, ...stored.recentAgentIds] }));

/**
 * Null deletes the agent's entry, because the record holds strings and a stored null would fail
 * the parse. The given object is left unchanged.
 */
function withCredential(stored: Preferences['quickChat'], agent: string, slug: string | null): Preferences['quickChat'] {
  const { [agent]: _former, ...others } = stored.lastCredentialByAgent;
  return { ...stored, lastCredentialByAgent: slug === null ? others : { ...others, [agent]: slug } };
}

const quickChatOf = ({ recentLaunch, ...rest }: Preferences['quickChat']): QuickChatPreferences =>
  recentLaunch === null ? rest : { ...rest, recentLaunch };
