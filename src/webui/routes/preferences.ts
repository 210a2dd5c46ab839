/*
 * Reads and saves what the owner prefers, from update switches to the shell of a workspace. A
 * write has its body checked by a Zod schema first, is then passed to the function that keeps the
 * file, and answers with what that function returns. Schemas that name an agent are built inside
 * `createPreferencesRoutes`, because they ask the adapter registry. Errors outside the checks end
 * in `preferencesFailed`, and the shell has routes of its own, mounted last.
 */
import { Hono, type Context } from 'hono';
import * as z from 'zod';
import { errorText } from '@corvask/base/error-code.ts';
import { MODEL_REASONING_EFFORTS } from '../../ai-providers/model-semantics.ts';
import { failures, readBody, refusal, type HttpError } from '../../core/http-error.ts';
import {
  AGENT_RUNTIME_QUICK_ACCESS_LIMIT,
  preferencesPath,
  quickChatLaunchSchema,
  readAgentRuntimesPreferences,
  readHarnessPreferences,
  readQuickChatPreferences,
  rememberAgentRuntimeUse,
  rememberQuickChatCredential,
  rememberQuickChatLaunch,
  rememberRecentChatWorkspace,
  saveAgentRuntimesPreferences,
  saveHarnessPreferences,
} from '../../core/preferences.ts';
import {
  changeInterfacePreferences,
  interfaceChangeSchema,
  interfacePreferencesPath,
  readInterfacePreferences,
} from '../../core/interface-preferences.ts';
import { readUpdatePreferences, saveUpdatePreferences, updatePreferencesPath } from '../../core/update-preferences.ts';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import { createWorkspaceShellRoutes, type WorkspaceShellOptions } from './workspace-shell.ts';

const flag = z.boolean();
/**
 * Trimming comes before the length checks, so a string of blanks is refused, " codex " is saved as
 * "codex", and the limit of 128 counts the trimmed text.
 */
const id = z.string().trim().min(1).max(128);
/**
 * No switch is optional: a PUT states the whole group, and a body that leaves one out is refused
 * rather than completed.
 */
const updatePreferenceSchema = z.object({ autoCheckApp: flag, autoUpdateVerdane: flag, autoUpdateAutoPrediction: flag });
const harnessPreferenceUpdateSchema = z.object({
  showHeadlessBornSessions: flag,
  showIssueAttachedSessions: flag,
  showUnverifiedHarnessReleases: flag,
});
/**
 * Null is a valid value and means no workspace, whereas an empty string is refused by `id`.
 */
const recentChatWorkspaceUpdateSchema = z.object({ workspaceId: id.nullable() });

/**
 * Apart from `adapters`, the options are handed on to the shell routes, so whatever those need has
 * to be given here.
 */
interface PreferencesRouteOptions extends WorkspaceShellOptions {
  adapters: AdapterRegistry;
}

/** What the interface remembers for the owner. */
export function createPreferencesRoutes({ adapters, home, ...shell }: PreferencesRouteOptions) {
  // Quick chat, harness and agent runtimes share this one file, while updates and interface have
  // their own. A file that cannot be read therefore affects only its own group.
  const file = preferencesPath(home);
  const updatesFile = updatePreferencesPath(home);
  const interfaceFile = interfacePreferencesPath(home);

  // An id without an adapter gives undefined and is refused like an adapter without the
  // `aiProvider` capability. The refusal does not tell the two apart.
  const aiAgent = id.refine((agent) => adapters.get(agent)?.capabilities.aiProvider !== undefined);
  // A different test from `aiAgent`: it guards the quick access list and the recent runtimes, not
  // the quick chat.
  const agentRuntime = id.refine((agent) => isAgentRuntime(adapters.get(agent)));
  const quickChatPreferenceUpdateSchema = z.object({ agent: aiAgent, credentialSlug: id.nullable() });
  // Checks the fields one by one first, then lets `quickChatLaunchSchema` judge them together.
  // That second step fills in a missing `accessMode` and refuses contradictions such as "native"
  // with a credential.
  const recentQuickChatLaunchUpdateSchema = z
    .object({
      agent: aiAgent,
      accessMode: z.enum(['auto', 'native', 'vault']).optional(),
      credentialSlug: id.nullable(),
      model: z.string().trim().min(1).max(256).nullable(),
      reasoningEffort: z.enum(MODEL_REASONING_EFFORTS).nullable(),
    })
    .pipe(quickChatLaunchSchema);
  // Duplicates are looked for after each id was trimmed: "codex" and " codex" give a set of one
  // for a list of two, so the list is refused.
  const agentRuntimesPreferenceUpdateSchema = z.object({
    quickAccessIds: z
      .array(agentRuntime)
      .max(AGENT_RUNTIME_QUICK_ACCESS_LIMIT)
      .refine((ids) => new Set(ids).size === ids.length),
  });
  const recentAgentBody = z.object({ agentId: agentRuntime });

  return new Hono()
    .onError(failures({}, preferencesFailed))
    .get('/updates', async (c) => c.json(await readUpdatePreferences(updatesFile)))
    .put('/updates', async (c) => {
      const switches = await readBody(c, updatePreferenceSchema, 'invalid_update_preferences');
      return c.json(await saveUpdatePreferences(switches, updatesFile));
    })
    .get('/interface', async (c) => c.json(await readInterfacePreferences(interfaceFile)))
    .patch('/interface', async (c) => {
      // Unlike the PUT routes this takes only what changes. The rest is kept from the file, so two
      // windows can each change one choice without undoing the other's.
      const change = await readBody(c, interfaceChangeSchema, 'invalid_interface_preferences');
      return c.json(await changeInterfacePreferences(change, interfaceFile));
    })
    .get('/quick-chat', async (c) => c.json(await readQuickChatPreferences(file)))
    .put('/quick-chat', async (c) => {
      const { agent, credentialSlug } = await readBody(c, quickChatPreferenceUpdateSchema, 'invalid_quick_chat_preference');
      return c.json(await rememberQuickChatCredential(agent, credentialSlug, file));
    })
    .put('/quick-chat/recent-workspace', async (c) => {
      const { workspaceId } = await readBody(c, recentChatWorkspaceUpdateSchema, 'invalid_quick_chat_workspace_preference');
      return c.json(await rememberRecentChatWorkspace(workspaceId, file));
    })
    .put('/quick-chat/recent-launch', async (c) => {
      // This is the output of the piped schema, so `accessMode` is set here even if the body left
      // it out.
      const launch = await readBody(c, recentQuickChatLaunchUpdateSchema, 'invalid_quick_chat_launch_preference');
      return c.json(await rememberQuickChatLaunch(launch, file));
    })
    .get('/harness', async (c) => c.json(await readHarnessPreferences(file)))
    .put('/harness', async (c) => {
      const flags = await readBody(c, harnessPreferenceUpdateSchema, 'invalid_harness_preference');
      return c.json(await saveHarnessPreferences(flags, file));
    })
    .get('/agent-runtimes', async (c) => c.json(await readAgentRuntimesPreferences(file)))
    .put('/agent-runtimes', async (c) => {
      const quickAccess = await readBody(c, agentRuntimesPreferenceUpdateSchema, 'invalid_agent_runtime_preference');
      return c.json(await saveAgentRuntimesPreferences(quickAccess, file));
    })
    .put('/agent-runtimes/recent', async (c) => {
      // Shares its error code with the quick access list, so a client cannot tell from the code
      // which of the two was refused.
      const { agentId } = await readBody(c, recentAgentBody, 'invalid_agent_runtime_preference');
      return c.json(await rememberAgentRuntimeUse(agentId, file));
    })
    .route('/workspace-shell', createWorkspaceShellRoutes({ home, ...shell }));
}

/**
 * Only GET counts as a read; PUT and PATCH alike are reported as failed writes. The text of the
 * error goes into the answer.
 */
const preferencesFailed = (error: Error, c: Context): HttpError =>
  refusal(500, c.req.method === 'GET' ? 'preferences_read_failed' : 'preferences_write_failed', errorText(error));
