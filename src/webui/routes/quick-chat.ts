/*
 * Turns a prompt into a running session with one POST. The body is checked, the template picks a
 * workspace kind, `resolveTarget` finds or makes the workspace, and the session is spawned there
 * with the prompt as its first input. A chat may get a new workspace, and the one it used is
 * remembered in the preferences; the other kinds start only in the default that has already been
 * chosen. Each step throws its own refusal, so nothing is spawned unless the checks before it have
 * passed.
 */
import { Hono } from 'hono';
import { refusal, safeJson } from '../../core/http-error.ts';
import { preferencesPath, readPreferences } from '../../core/preferences.ts';
import {
  chosenWorkspace,
  defaultWorkspaces,
  type DefaultWorkspaceKind,
  type WorkspaceResolution,
} from '../../workspaces/lifecycle/default-workspaces.ts';
import type { WorkspaceMeta } from '../../workspaces/lifecycle/workspace-registry.ts';
import type { SessionCreatedBy } from '../../workspaces/sessions/session-birth.ts';
import type { SessionRouteOptions } from './session-service.ts';
import { launchChoiceOf, parseSeedPrompt } from './session-request.ts';

/**
 * Taken from the session type itself, so a surface that is renamed or dropped there breaks the
 * build here.
 */
type ChatSurface = Extract<SessionCreatedBy, { kind: 'interactive' }>['surface'];

/**
 * The keys double as the list of kinds that a request's template is matched against, and the
 * Record type demands an entry for each new kind. The value goes into `createdBy`: a session of
 * kind 'auto-prediction' is recorded with the surface 'prediction'.
 */
const surfaces: Record<DefaultWorkspaceKind, ChatSurface> = { chat: 'quick-chat', verdane: 'verdane', 'auto-prediction': 'prediction' };

/** How answers name the kinds with several workspaces, of which the owner chooses the default one. */
export const chosenKinds = {
  verdane: { code: 'verdane', label: 'Verdane' },
  'auto-prediction': { code: 'auto_prediction', label: 'Auto Prediction' },
};

/** How the failures to find or make a default workspace are answered; any other is an internal error. */
const creationStatuses = new Map<string, number>([
  ['tag_in_use', 409],
  ['unknown_template', 400],
  ['unknown_source_version', 400],
  ['invalid_tag', 400],
]);

/**
 * Unwraps a resolution or throws its code and message: 'tag_in_use' is answered with 409, a code
 * that the table lacks with 500.
 */
export function resolvedWorkspace(resolution: WorkspaceResolution): WorkspaceMeta {
  if (resolution.ok) return resolution.workspace;
  throw refusal(creationStatuses.get(resolution.code) ?? 500, resolution.code, resolution.message);
}

/** Starts a conversation from a prompt alone, wherever it belongs. Mounted under `/api/workspaces`. */
export function quickChatRoutes({ service, home, log }: SessionRouteOptions) {
  const preferences = preferencesPath(home);

  async function resolveTarget(kind: DefaultWorkspaceKind, targetId: string | undefined): Promise<WorkspaceMeta> {
    const { template, rememberedId, remember } = defaultWorkspaces[kind];
    const target = targetId === undefined ? undefined : service.registry.get(targetId);
    // An id that was given but is not registered is refused, rather than falling back to a default
    // workspace.
    if (targetId !== undefined && target === undefined) throw refusal(404, 'workspace_not_found');
    const stored = await readPreferences(preferences);
    // For these kinds a target can only confirm the chosen default, never replace it. The order
    // decides the answer: a wrong template comes first, then a missing default, then a target that
    // is not the default.
    if (kind !== 'chat') {
      const { code, label } = chosenKinds[kind];
      if (target !== undefined && target.template !== template) throw refusal(400, 'workspace_template_mismatch');
      const chosen = chosenWorkspace(kind, stored, service.registry);
      if (chosen === undefined) {
        const message = `${label} needs a default Workspace before research can start`;
        // The explaining message goes along only when the request named no target. For
        // 'auto-prediction' the code reads 'auto_prediction_not_initialized'.
        throw refusal(409, `${code}_not_initialized`, target === undefined ? message : undefined);
      }
      if (target !== undefined && target.id !== chosen.id) throw refusal(400, `${code}_workspace_not_default`);
      return chosen;
    }
    // A named target is used whatever its template; the remembered id is only looked up without
    // one.
    const workspace = target ?? (await chatWorkspace(rememberedId(stored)));
    // A chat in a workspace of another template leaves the remembered one as it was. A failed
    // write is logged and does not stop the conversation.
    if (workspace.template === template) {
      await remember(workspace.id, preferences).catch((err: unknown) => log.warn('quick_chat.preference_write_failed', { err }));
    }
    return workspace;
  }

  async function chatWorkspace(preferredId: string | null): Promise<WorkspaceMeta> {
    const resolved = await service.resolveOrCreateChatWorkspace(preferredId);
    if (!resolved.ok) log.error('quick_chat.create_failed', { code: resolved.code, message: resolved.message });
    return resolvedWorkspace(resolved);
  }

  return new Hono().post('/quick-chat', async (c) => {
    const body = await safeJson(c);
    // The default stands in for a missing template only; an explicit null matches no kind and ends
    // as 'unknown_template'.
    const { surface, prompt, targetWsId, template = defaultWorkspaces.chat.template } = body;
    if (surface !== undefined && surface !== 'terminal' && surface !== 'webpi') throw refusal(400, 'invalid_surface');
    const initialPrompt = parseSeedPrompt(prompt);
    if (initialPrompt === undefined) throw refusal(400, 'prompt_required');
    const kind = (Object.keys(surfaces) as DefaultWorkspaceKind[]).find((name) => defaultWorkspaces[name].template === template);
    if (kind === undefined) throw refusal(400, 'unknown_template');
    // An empty or non-string id counts as no target and is not refused.
    const workspace = await resolveTarget(kind, typeof targetWsId === 'string' && targetWsId !== '' ? targetWsId : undefined);
    const session = await service.sessionStart.spawnInteractiveSession(workspace, {
      origin: { kind: 'user', entry: 'quick-chat' },
      surface,
      ...launchChoiceOf(body),
      initialPrompt,
      createdBy: { kind: 'interactive', surface: surfaces[kind] },
    });
    return c.json({ workspace: await service.publicMeta(workspace), session }, 201);
  });
}
