/*
 * Serves the choice and the creation of an owner's default Workspaces over HTTP. The choice is
 * stored in the preferences under home, while the Workspaces themselves are in the registry, so a
 * remembered id may name one that is gone. Two kinds share one set of routes, which make the owner
 * choose when there are only unchosen candidates. Chat has a route of its own that leaves the
 * finding to the service.
 */
import { Hono } from 'hono';
import { refusal, safeJson } from '../../core/http-error.ts';
import { preferencesPath, readPreferences } from '../../core/preferences.ts';
import { chosenWorkspace, defaultWorkspaces } from '../../workspaces/lifecycle/default-workspaces.ts';
import type { ProjectWorkspaces } from '../../workspaces/lifecycle/project-workspaces.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import { chosenKinds, resolvedWorkspace } from './quick-chat.ts';
import { validId } from './session-request.ts';
import { answerFailure, type RouteLog } from './workspace-request.ts';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

interface DefaultWorkspacesService extends Pick<
  WorkspaceService,
  'resolveOrCreateChatWorkspace' | 'resolveOrCreateVerdaneWorkspace' | 'resolveOrCreateAutoPredictionWorkspace'
> {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  projectWorkspaces: Pick<ProjectWorkspaces, 'readProjectWorkspaceSetup' | 'prepareProjectWorkspaces'>;
  publicMeta: (workspace: WorkspaceMeta) => Promise<object>;
}

interface DefaultWorkspaceRouteOptions {
  service: DefaultWorkspacesService;
  home: string;
  log: RouteLog;
}

/** The workspaces that every owner has, one of each kind. Mounted under `/api/workspaces`. */
export function defaultWorkspaceRoutes({ service, home, log }: DefaultWorkspaceRouteOptions) {
  // publicMeta is called apart from its service, so an implementation must not rely on `this`.
  const { registry, projectWorkspaces, publicMeta } = service;
  const preferences = preferencesPath(home);

  function routesOfKind(kind: keyof typeof chosenKinds) {
    const { template, rememberedId, remember } = defaultWorkspaces[kind];
    const { code, label } = chosenKinds[kind];
    // Any kind but 'verdane' resolves the auto-prediction Workspace, so a kind added to
    // chosenKinds needs a branch here.
    const resolveOrCreate = () =>
      kind === 'verdane' ? service.resolveOrCreateVerdaneWorkspace() : service.resolveOrCreateAutoPredictionWorkspace();
    return new Hono()
      .get('/default-workspace', async (c) => {
        const stored = await readPreferences(preferences);
        const defaultWorkspaceId = chosenWorkspace(kind, stored, registry)?.id ?? null;
        // configuredWorkspaceId is the remembered id even if its Workspace is gone;
        // defaultWorkspaceId is null then, and ready is false.
        return c.json({ defaultWorkspaceId, configuredWorkspaceId: rememberedId(stored), ready: defaultWorkspaceId !== null });
      })
      .put('/default-workspace', async (c) => {
        const { workspaceId } = await safeJson(c);
        // The checks go from the id's form to its Workspace to its template. All come before
        // remember, so a refused request leaves the stored choice as it was.
        if (!validId(workspaceId)) throw refusal(400, 'invalid_workspace_id');
        const workspace = registry.get(workspaceId);
        if (workspace === undefined) throw refusal(404, 'workspace_not_found');
        if (workspace.template !== template) throw refusal(400, 'workspace_template_mismatch');
        await remember(workspaceId, preferences).catch(answerFailure(log, `${code}.preference_write_failed`, 'preferences_write_failed'));
        return c.json({ defaultWorkspaceId: workspaceId, ready: true });
      })
      .post('/initialize', async (c) => {
        const known = chosenWorkspace(kind, await readPreferences(preferences), registry);
        if (known !== undefined) return c.json({ workspace: await publicMeta(known) });
        // No valid choice is stored, yet a Workspace of this kind exists. The owner has to pick
        // one through PUT, or each lost choice would add another Workspace. With none at all, the
        // first is made below.
        if (registry.list().some((workspace) => workspace.template === template)) {
          const message = `select an existing ${label} Workspace before continuing`;
          throw refusal(409, `${code}_workspace_selection_required`, message);
        }
        // Remembering belongs to initializing: without it the next call would find the new
        // Workspace unchosen and answer 409. A failed write is therefore answered like a failed
        // creation.
        const resolveAndRemember = async () => {
          const workspace = resolvedWorkspace(await resolveOrCreate());
          await remember(workspace.id, preferences);
          return publicMeta(workspace);
        };
        const workspace = await resolveAndRemember().catch(
          answerFailure(log, `${code}.initialize_failed`, `${code}_initialize_failed`, 'error'),
        );
        return c.json({ workspace }, 201);
      });
  }

  return new Hono()
    .route('/verdane', routesOfKind('verdane'))
    .route('/auto-prediction', routesOfKind('auto-prediction'))
    .get('/project-setup', async (c) => c.json(await projectWorkspaces.readProjectWorkspaceSetup()))
    .post('/project-setup/retry', async (c) => {
      await projectWorkspaces.prepareProjectWorkspaces();
      return c.json(await projectWorkspaces.readProjectWorkspaceSetup());
    })
    .post('/chat/initialize', async (c) => {
      const { template, rememberedId, remember } = defaultWorkspaces.chat;
      // Has to be read before find(), which may add a chat Workspace to the registry; read
      // afterwards, it would be true for a new one too and the answer would be 200.
      const existed = registry.list().some((workspace) => workspace.template === template);
      const find = async () => {
        // The remembered id is only a wish to the service. Whichever id comes back is stored as
        // the new choice.
        const preferred = rememberedId(await readPreferences(preferences));
        const workspace = resolvedWorkspace(await service.resolveOrCreateChatWorkspace(preferred));
        await remember(workspace.id, preferences);
        return publicMeta(workspace);
      };
      const workspace = await find().catch(answerFailure(log, 'chat.initialize_failed', 'chat_initialize_failed', 'error'));
      return c.json({ workspace }, existed ? 200 : 201);
    });
}
