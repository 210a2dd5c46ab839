import { Hono } from 'hono';
import * as z from 'zod';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { Credential } from '../../core/credential.ts';
import { readCredentials } from '../../core/credential-vault.ts';
import { HttpError, refusal, safeJson } from '../../core/http-error.ts';
import { isAgentRuntime, type AdapterRegistry } from '../../workspaces/adapter-registry.ts';
import type { CliAdapter } from '../../workspaces/cli-adapter.ts';
import { compatibleCredentials } from '../../workspaces/launch/credential-projection.ts';
import type { TemplateRegistry } from '../../workspaces/lifecycle/template-registry.ts';
import type { WorkspaceCreateFailure, WorkspaceCreator } from '../../workspaces/lifecycle/workspace-creator.ts';
import type { WorkspaceMeta, WorkspaceRegistry } from '../../workspaces/lifecycle/workspace-registry.ts';
import {
  replaceWorkspaceRuntimeDefaults,
  workspaceRuntimePreferenceSchema,
  type WorkspaceRuntimeMode,
} from '../../workspaces/sessions/runtime-settings.ts';
import { readWorkspaceMetadata, workspaceMetadataSchema, writeWorkspaceMetadata } from '../../workspaces/workspace-metadata.ts';
import { activeWorkspace, answerFailure, type RouteLog } from './workspace-request.ts';

interface WorkspacesService {
  registry: Pick<WorkspaceRegistry, 'get' | 'list'>;
  templates: Pick<TemplateRegistry, 'defaultName'>;
  creator: Pick<WorkspaceCreator, 'create'>;
  adapters: Pick<AdapterRegistry, 'get'>;
  publicMeta: (workspace: WorkspaceMeta) => Promise<object>;
}

const creationStatuses: Partial<Record<WorkspaceCreateFailure, number>> = {
  invalid_tag: 400,
  unknown_template: 400,
  unknown_source_version: 400,
  tag_in_use: 409,
  insufficient_storage: 507,
};
/** How many characters of a template script's output the owner sees. */
const MAX_SCRIPT_ERRORS = 4000;

const agentId = z.string().trim().min(1).max(64);
/** Both modes whole: what is left out by mistake must not be taken for a wish to have none. */
const workspaceRuntimeModeDefaultsRequestSchema = z.strictObject({
  defaultAgent: agentId.nullable(),
  agents: z.record(agentId, workspaceRuntimePreferenceSchema),
});
const workspaceRuntimeDefaultsRequestSchema = z.strictObject({
  interactive: workspaceRuntimeModeDefaultsRequestSchema,
  headless: workspaceRuntimeModeDefaultsRequestSchema,
});
type RuntimeDefaults = z.infer<typeof workspaceRuntimeDefaultsRequestSchema>;

const text = (value: unknown): string | undefined => (typeof value === 'string' && value !== '' ? value : undefined);

/** The active workspaces: listed, made, named and set up. Mounted under `/api/workspaces`. */
export function workspacesRoutes({ service, home, log }: { service: WorkspacesService; home: string; log: RouteLog }) {
  const { registry, templates, creator, adapters, publicMeta } = service;

  return new Hono()
    .get('/', async (c) => c.json({ workspaces: await Promise.all(registry.list().map(publicMeta)) }))
    .post('/', async (c) => {
      const body = await safeJson(c);
      const { tag } = body;
      if (typeof tag !== 'string') throw refusal(400, 'tag_required');
      const template = text(body['template']) ?? templates.defaultName();
      if (template === undefined) {
        throw refusal(500, 'no_templates_configured', 'no templates discovered; set VD_TEMPLATES_DIR or VD_BOOTSTRAP_SCRIPT');
      }
      const created = await creator.create({ tag, template, sourceVersion: text(body['sourceVersion']) });
      if (!created.ok) {
        const { code, message, stderr } = created;
        throw new HttpError(creationStatuses[code] ?? 500, code, { message, ...(stderr && { stderr: stderr.slice(-MAX_SCRIPT_ERRORS) }) });
      }
      return c.json({ workspace: await publicMeta(created.workspace) }, 201);
    })
    .patch('/:id/metadata', async (c) => {
      const workspace = activeWorkspace(registry, c.req.param('id'));
      const body = await safeJson(c);
      if ('defaultAgent' in body) {
        throw refusal(400, 'invalid_metadata', 'Agent preferences belong in runtime-settings, not metadata');
      }
      const current = await readWorkspaceMetadata(workspace.dir);
      const changes = ['displayName', 'description'].flatMap((name) => (name in body ? [[name, body[name] ?? undefined]] : []));
      const changed = { ...(current.ok && current.metadata), ...(Object.fromEntries(changes) as object) };
      const { data: metadata, error } = workspaceMetadataSchema.safeParse(changed);
      if (metadata === undefined) throw refusal(400, 'invalid_metadata', errorMessage(error));
      await writeWorkspaceMetadata(workspace.dir, metadata).catch(answerFailure(log, 'workspace.metadata_write_failed', 'write_failed'));
      log.info('workspace.metadata_saved', { id: workspace.id });
      return c.json({ workspace: await publicMeta(workspace) });
    })
    .put('/:id/runtime-settings', async (c) => {
      const workspace = activeWorkspace(registry, c.req.param('id'));
      const { data: defaults, error } = workspaceRuntimeDefaultsRequestSchema.safeParse(await safeJson(c));
      if (defaults === undefined) throw refusal(400, 'invalid_runtime_settings', errorMessage(error));
      checkDefaults(defaults, await readCredentials(home), adapters);
      const settings = await replaceWorkspaceRuntimeDefaults(workspace.dir, defaults).catch(
        answerFailure(log, 'workspace.runtime_defaults_write_failed', 'write_failed'),
      );
      log.info('workspace.runtime_defaults_saved', { id: workspace.id });
      return c.json({ settings, workspace: await publicMeta(workspace) });
    });
}

type Adapters = Pick<AdapterRegistry, 'get'>;

/** Refuses the first invalid choice. */
function checkDefaults(defaults: RuntimeDefaults, credentials: Readonly<Record<string, Credential>>, adapters: Adapters): void {
  for (const mode of ['interactive', 'headless'] as const) {
    const { defaultAgent, agents } = defaults[mode];
    if (defaultAgent !== null) agentFor(mode, defaultAgent, adapters);
    for (const [agent, preference] of Object.entries(agents)) {
      const adapter = agentFor(mode, agent, adapters);
      if (preference.accessMode !== 'vault') continue;
      const { credentialSlug: slug } = preference;
      if (!Object.hasOwn(credentials, slug)) throw refusal(400, 'credential_not_found', `credential not found: ${slug}`);
      if (!compatibleCredentials(credentials, adapter).some(([name]) => name === slug)) {
        throw refusal(400, 'credential_incompatible', `credential ${slug} is not compatible with ${agent}`);
      }
    }
  }
}

function agentFor(mode: WorkspaceRuntimeMode, agent: string, adapters: Adapters): CliAdapter {
  const adapter = adapters.get(agent);
  if (!isAgentRuntime(adapter)) throw refusal(400, 'invalid_agent', `unknown agent runtime: ${agent}`);
  if (mode === 'headless' && adapter.composeHeadlessCommand === undefined) {
    throw refusal(400, 'invalid_agent', `agent runtime does not support headless launches: ${agent}`);
  }
  return adapter;
}
