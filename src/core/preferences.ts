// What the interface remembers for the owner. None of it is a setting: a file that cannot be used reads as the defaults.
import { resolve } from 'node:path';
import * as z from 'zod';
import { preferenceFile } from './preference-file.ts';

export const AGENT_RUNTIME_QUICK_ACCESS_LIMIT = 4;

/** Trimmed, distinct agent ids in the given order, up to the limit; anything that is no list gives none. */
export function normalizeAgentRuntimeQuickAccessIds(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const ids = value.flatMap((id: unknown) => (typeof id === 'string' ? [id.trim()] : [])).filter((id) => id !== '' && id.length <= 128);
  return [...new Set(ids)].slice(0, AGENT_RUNTIME_QUICK_ACCESS_LIMIT);
}

const filled = z.string().min(1).nullable();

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

const agentIds = z.unknown().transform(normalizeAgentRuntimeQuickAccessIds).prefault([]);
const workspaceId = z.string().nullable().default(null);
const flag = z.boolean().default(false);
const harnessSchema = z.object({ showHeadlessBornSessions: flag, showIssueAttachedSessions: flag, showUnverifiedHarnessReleases: flag });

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
export type QuickChatPreferences = Omit<Preferences['quickChat'], 'recentLaunch'> & { recentLaunch?: QuickChatLaunch };

export const preferencesPath = (home: string): string => resolve(home, 'data/preferences.json');

export const emptyPreferences = (): Preferences => preferencesSchema.parse({});

const preferencesIn = (file: string) => preferenceFile(file, (content) => preferencesSchema.parse(content));

export const readPreferences = async (file: string): Promise<Preferences> => (await preferencesIn(file).read()) ?? emptyPreferences();

export const readQuickChatPreferences = async (file: string): Promise<QuickChatPreferences> => quickChatOf(await readPreferences(file));
export const readVerdanePreferences = async (file: string): Promise<Preferences['verdane']> => (await readPreferences(file)).verdane;
export const readAutoPredictionPreferences = async (file: string): Promise<Preferences['autoPrediction']> =>
  (await readPreferences(file)).autoPrediction;
export const readHarnessPreferences = async (file: string): Promise<HarnessPreferences> => (await readPreferences(file)).harness;
export const readAgentRuntimesPreferences = async (file: string): Promise<AgentRuntimesPreferences> =>
  (await readPreferences(file)).agentRuntimes;

/** The launch last chosen in the quick-start composer, and with it the credential last chosen for its agent. */
export const rememberQuickChatLaunch = async (launch: z.input<typeof quickChatLaunchSchema>, file: string): Promise<QuickChatPreferences> =>
  quickChatOf(
    await change(file, (current) => ({
      ...current,
      quickChat: {
        ...current.quickChat,
        lastCredentialByAgent: withCredential(current, launch.agent, launch.credentialSlug),
        recentLaunch: launch,
      },
    })),
  );

export const rememberQuickChatCredential = async (agent: string, slug: string | null, file: string): Promise<QuickChatPreferences> =>
  quickChatOf(
    await change(file, (current) => ({
      ...current,
      quickChat: { ...current.quickChat, lastCredentialByAgent: withCredential(current, agent, slug) },
    })),
  );

export const rememberRecentChatWorkspace = async (id: string | null, file: string): Promise<QuickChatPreferences> =>
  quickChatOf(await change(file, (current) => ({ ...current, quickChat: { ...current.quickChat, recentChatWorkspaceId: id } })));

export const rememberVerdaneDefaultWorkspace = async (id: string | null, file: string): Promise<Preferences['verdane']> =>
  (await change(file, (current) => ({ ...current, verdane: { defaultWorkspaceId: id } }))).verdane;

export const rememberAutoPredictionDefaultWorkspace = async (id: string | null, file: string): Promise<Preferences['autoPrediction']> =>
  (await change(file, (current) => ({ ...current, autoPrediction: { defaultWorkspaceId: id } }))).autoPrediction;

/** Replaces the flags whole: one that is left out becomes false. */
export const saveHarnessPreferences = async (flags: Partial<HarnessPreferences>, file: string): Promise<HarnessPreferences> =>
  (await change(file, (current) => ({ ...current, harness: flags }))).harness;

export const saveAgentRuntimesPreferences = async (
  { quickAccessIds }: Pick<AgentRuntimesPreferences, 'quickAccessIds'>,
  file: string,
): Promise<AgentRuntimesPreferences> =>
  (await change(file, (current) => ({ ...current, agentRuntimes: { ...current.agentRuntimes, quickAccessIds } }))).agentRuntimes;

/** Puts an agent first among those last used. */
export const rememberAgentRuntimeUse = async (agent: string, file: string): Promise<AgentRuntimesPreferences> =>
  (
    await change(file, (current) => ({
      ...current,
      agentRuntimes: { ...current.agentRuntimes, recentAgentIds: [agent, ...current.agentRuntimes.recentAgentIds] },
    }))
  ).agentRuntimes;

const change = (file: string, edit: (current: Preferences) => z.input<typeof preferencesSchema>): Promise<Preferences> =>
  preferencesIn(file).change((stored = emptyPreferences()) => preferencesSchema.parse(edit(stored)));

function withCredential({ quickChat }: Preferences, agent: string, slug: string | null): Record<string, string> {
  const { [agent]: _former, ...others } = quickChat.lastCredentialByAgent;
  return slug === null ? others : { ...others, [agent]: slug };
}

function quickChatOf({ quickChat: { recentLaunch, ...rest } }: Preferences): QuickChatPreferences {
  return recentLaunch === null ? rest : { ...rest, recentLaunch };
}
