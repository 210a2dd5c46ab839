// Which agent and which AI access new Sessions of a workspace start with: as the owner set it, else as it was last chosen.
import { resolve } from 'node:path';
import { ownValue } from '@corvask/base/is-record.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import * as z from 'zod';
import { MODEL_REASONING_EFFORTS } from '#src/ai-providers/model-semantics.ts';
import { credentialWireShapeEnum } from '#src/core/credential.ts';
import type { SessionRuntimeBinding, SessionRuntimeSelection } from '../launch/session-runtime-binding.ts';
import { excludeFromGit } from '../git-exclude.ts';
import { writeWorkspaceFile } from '../workspace-files.ts';
import { readWorkspaceRecord, type UnreadRecord } from '../workspace-record.ts';

const SETTINGS_PATH = '.nerith/settings.json';

const agentId = z.string().trim().min(1).max(64);
const choice = { model: z.string().trim().min(1).max(512).optional(), reasoningEffort: z.enum(MODEL_REASONING_EFFORTS).optional() };

export const workspaceRuntimePreferenceSchema = z.discriminatedUnion('accessMode', [
  /** The agent's own login. */
  z.strictObject({ accessMode: z.literal('native'), ...choice }),
  z.strictObject({
    accessMode: z.literal('vault'),
    credentialSlug: z.string().trim().min(1).max(128),
    wireShape: credentialWireShapeEnum.optional(),
    ...choice,
  }),
]);
export type WorkspaceRuntimePreference = z.infer<typeof workspaceRuntimePreferenceSchema>;

const preferencesByAgent = z.record(agentId, workspaceRuntimePreferenceSchema);

/** What the owner sets for one mode. */
const workspaceRuntimeDefaultsSchema = z.strictObject({
  defaultAgent: agentId.nullish(),
  agents: preferencesByAgent.prefault({}),
});
export type WorkspaceRuntimeDefaults = z.infer<typeof workspaceRuntimeDefaultsSchema>;

const modeSchema = z.strictObject({
  defaultAgent: agentId.optional(),
  agents: preferencesByAgent.prefault({}),
  /** What was launched last. */
  recent: z.strictObject({ agent: agentId.optional(), agents: preferencesByAgent.prefault({}) }).prefault({}),
});

export const workspaceRuntimeSettingsSchema = z.strictObject({
  version: z.literal(3),
  runtime: z.strictObject({ interactive: modeSchema.prefault({}), headless: modeSchema.prefault({}) }).prefault({}),
});
export type WorkspaceRuntimeSettings = z.infer<typeof workspaceRuntimeSettingsSchema>;
export type WorkspaceRuntimeMode = keyof WorkspaceRuntimeSettings['runtime'];

export const emptyWorkspaceRuntimeSettings = (): WorkspaceRuntimeSettings => workspaceRuntimeSettingsSchema.parse({ version: 3 });

export async function readWorkspaceRuntimeSettings(
  workspace: string,
): Promise<{ ok: true; settings: WorkspaceRuntimeSettings } | UnreadRecord> {
  const limits = { name: 'workspace runtime settings', maxBytes: 65_536 };
  const read = await readWorkspaceRecord(workspace, SETTINGS_PATH, workspaceRuntimeSettingsSchema, limits);
  return read.ok ? { ok: true, settings: read.value } : read;
}

/** Changes the settings in one step. Throws for a file that cannot be used, and leaves it as it is. */
export const updateWorkspaceRuntimeSettings = (
  workspace: string,
  change: (settings: WorkspaceRuntimeSettings) => WorkspaceRuntimeSettings,
): Promise<WorkspaceRuntimeSettings> =>
  inQueue(`runtime-settings:${resolve(workspace)}`, async () => {
    const read = await readWorkspaceRuntimeSettings(workspace);
    if (!read.ok && read.reason === 'invalid') throw new Error(`cannot update invalid Workspace runtime settings: ${read.error}`);
    const next = workspaceRuntimeSettingsSchema.parse(change(read.ok ? read.settings : emptyWorkspaceRuntimeSettings()));
    await excludeFromGit(workspace, [`/${SETTINGS_PATH}`]); // each launch writes it, which is no work to be committed
    await writeWorkspaceFile(workspace, SETTINGS_PATH, jsonText(next));
    return next;
  });

/** Sets what the owner chose; what was launched last stays. */
export const replaceWorkspaceRuntimeDefaults = (
  workspace: string,
  defaults: Record<WorkspaceRuntimeMode, WorkspaceRuntimeDefaults>,
): Promise<WorkspaceRuntimeSettings> =>
  updateWorkspaceRuntimeSettings(workspace, (settings) => {
    const changed = (mode: WorkspaceRuntimeMode) => {
      const { defaultAgent, agents } = defaults[mode];
      return { ...settings.runtime[mode], defaultAgent: defaultAgent || undefined, agents };
    };
    return { ...settings, runtime: { interactive: changed('interactive'), headless: changed('headless') } };
  });

/** Null for the workspace's own provider, which is no choice of the owner's. */
export function preferenceFromBinding({ credential, model, reasoningEffort }: SessionRuntimeBinding): WorkspaceRuntimePreference | null {
  if (credential.source === 'workspace') return null;
  if (credential.source === 'native') return { accessMode: 'native', model, reasoningEffort };
  return { accessMode: 'vault', credentialSlug: credential.credentialSlug, wireShape: credential.wireShape, model, reasoningEffort };
}

/** Keeps what was just launched for the next time; null when there is nothing to keep. */
export async function rememberWorkspaceRuntimeBinding(
  workspace: string,
  mode: WorkspaceRuntimeMode,
  agent: string,
  binding: SessionRuntimeBinding,
): Promise<WorkspaceRuntimeSettings | null> {
  const preference = preferenceFromBinding(binding);
  if (preference === null) return null;
  return updateWorkspaceRuntimeSettings(workspace, (settings) => {
    const current = settings.runtime[mode];
    const recent = { agent, agents: { ...current.recent.agents, [agent]: preference } };
    return { ...settings, runtime: { ...settings.runtime, [mode]: { ...current, recent } } };
  });
}

/** What a fresh launch asks for. The model and effort of a preference count only for the access that they were chosen with. */
export function resolveWorkspaceRuntimeSelection(
  settings: WorkspaceRuntimeSettings | undefined,
  mode: WorkspaceRuntimeMode,
  agent: string,
  explicit: SessionRuntimeSelection = {},
): SessionRuntimeSelection {
  const { agents = {}, recent } = settings?.runtime[mode] ?? {};
  const preference = ownValue(agents, agent) ?? ownValue(recent?.agents ?? {}, agent);
  const preferredSlug = preference?.accessMode === 'vault' ? preference.credentialSlug : undefined;
  const named = explicit.credentialSource === 'native' || Boolean(explicit.credentialSlug);
  const slug = explicit.credentialSource === 'native' ? undefined : explicit.credentialSlug || preferredSlug;
  const inherited = preference !== undefined && (!named || slug === preferredSlug) ? preference : undefined;
  const model = explicit.model || inherited?.model;
  const reasoningEffort = explicit.reasoningEffort ?? inherited?.reasoningEffort;
  return {
    ...(slug === undefined ? { credentialSource: 'native' as const } : { credentialSlug: slug }),
    ...(model && { model }),
    ...(reasoningEffort && { reasoningEffort }),
  };
}

export function resolveWorkspaceRuntimeAgent(
  settings: WorkspaceRuntimeSettings | undefined,
  mode: WorkspaceRuntimeMode,
): string | undefined {
  const { defaultAgent, recent } = settings?.runtime[mode] ?? {};
  return defaultAgent ?? recent?.agent;
}
