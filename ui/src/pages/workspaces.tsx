import { useLocation } from 'preact-iso';
import { useState } from 'preact/hooks';
import type { TemplateMeta } from '../../../src/workspaces/lifecycle/template-registry.ts';
import type { WorkspaceCatalogRecord } from '../../../src/workspaces/lifecycle/workspace-catalog.ts';
import { Action, Submit, useAction } from '../action.tsx';
import { Answer, LoadingOutline } from '../answer.tsx';
import { del, post } from '../api.ts';
import { Button } from '../button.tsx';
import { askToConfirm, Dialog } from '../dialog.tsx';
import { Field, Select } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { Line, Lines } from '../line.tsx';
import { enteredText } from '../schema-fields.tsx';
import { workspaceName, useWorkspaces, workspaceHref, type Workspace } from '../workspaces/workspace-queries.ts';
import { WorkspacePage } from '../workspaces/workspace-page.tsx';
import { useGet } from '../use-get.ts';

/** Where agents work: the list, and each workspace below it. */
export function Workspaces() {
  const [, , id = '', part = ''] = useLocation().path.split('/').map(decodeURIComponent);
  const workspaces = useWorkspaces();
  const { route } = useLocation();
  const [isCreating, setIsCreating] = useState(false);
  const templates = useTemplates();
  if (id !== '') {
    return (
      <>
        {workspaces.data === undefined && <h1>Workspaces</h1>}
        <Answer of={workspaces}>
          {(all) => {
            const workspace = all.find((candidate) => candidate.id === id);
            return workspace ? <WorkspacePage workspace={workspace} part={part} /> : <UnknownWorkspace />;
          }}
        </Answer>
      </>
    );
  }
  return (
    <>
      <header class="title">
        <h1>Workspaces</h1>
        <Button onClick={() => setIsCreating(true)}>New workspace</Button>
      </header>
      <Answer of={workspaces}>
        {(all) =>
          templates.isPending ? (
            <LoadingOutline />
          ) : all.length === 0 ? (
            <p class="quiet">Agents work in workspaces: each has its files, its conversations and its Issues. Make the first one.</p>
          ) : (
            <ul class="tiles">
              {all.map((workspace) => (
                <Row key={workspace.id} workspace={workspace} templates={templates.data?.templates} />
              ))}
            </ul>
          )
        }
      </Answer>
      <OffboardedWorkspaces />
      {isCreating && (
        <Create
          onClose={() => setIsCreating(false)}
          onCreated={(created) => {
            setIsCreating(false);
            route(workspaceHref(created));
          }}
        />
      )}
    </>
  );
}

const UnknownWorkspace = () => (
  <>
    <h1>Workspaces</h1>
    <p role="alert">This workspace is no longer there.</p>
    <a href="/workspaces">All workspaces</a>
  </>
);

function Row({ workspace, templates = [] }: { workspace: Workspace; templates: Template[] | undefined }) {
  const { id, template, upgradeAvailable, sessions, before } = workspace;
  const templateOfWorkspace = templates.find(({ name }) => name === template);
  const description = workspace.description ?? templateOfWorkspace?.description;
  const conversations = `${sessions.length} ${sessions.length === 1 ? 'conversation' : 'conversations'}${before === undefined ? '' : ' and more'}`;
  const busy = sessions.filter(({ atWork }) => atWork).length;
  return (
    <li class="card">
      <h2>
        <a href={workspaceHref(id)}>{workspaceName(workspace)}</a>
      </h2>
      {description && <p class="clipped">{description}</p>}
      <p class="small quiet">
        {busy > 0 && (
          <span class="state">
            <i class="dot busy" /> {busy} at work ·{' '}
          </span>
        )}
        {sessions.length === 0 ? 'No conversations yet' : conversations}
        {templateOfWorkspace?.displayName && ` · ${templateOfWorkspace.displayName}`}
        {upgradeAvailable && (
          <>
            {' · '}
            <a href={workspaceHref(id, 'updates')}>version {upgradeAvailable.to} is there</a>
          </>
        )}
      </p>
    </li>
  );
}

type Template = Pick<TemplateMeta, 'name' | 'displayName' | 'description' | 'groupOrder' | 'problem'>;

const useTemplates = () => useGet<{ templates: Template[] }>(['templates'], '/workspaces/templates', { refetchInterval: false });

function Create({ onClose, onCreated }: { onClose: () => void; onCreated: (id: string) => void }) {
  const templates = useTemplates();
  const offered = templates.data?.templates.toSorted((a, b) => (a.groupOrder ?? Infinity) - (b.groupOrder ?? Infinity));
  const [template, setTemplate] = useState<string>();
  const chosen = offered?.find(({ name }) => name === template) ?? offered?.[0];
  const create = useAction(
    (wish: { tag: string; template: string }) => post<{ workspace: Workspace }>('/workspaces', wish),
    ['workspaces', 'sessions'],
    ({ workspace }) => onCreated(workspace.id),
  );
  return (
    <Dialog title="New workspace" onClose={onClose}>
      <form onSubmit={formHandler((form) => create.mutate({ tag: enteredText(form, 'tag'), template: enteredText(form, 'template') }))}>
        <Field
          label="Name"
          name="tag"
          required
          pattern="[a-z0-9][a-z0-9_\-]{0,32}"
          title="Small letters, digits and dashes"
          placeholder="research"
        >
          Small letters, digits and dashes, at most 33.
        </Field>
        <Select
          label="Made for"
          name="template"
          value={template}
          choose={setTemplate}
          of={offered?.map(({ name, displayName = name }) => [name, displayName])}
        />
        <p class="quiet">{chosen?.description}</p>
        {chosen?.problem !== undefined && <p>{chosen.problem}</p>}
        <Submit of={{ ...create, error: templates.error ?? create.error }} cancel={onClose}>
          {create.isPending ? 'Being made' : 'Make it'}
        </Submit>
      </form>
    </Dialog>
  );
}

const purge = async ({ id, tag }: WorkspaceCatalogRecord) => {
  const text = 'Its files, its history and its conversations are deleted. Nothing brings them back.';
  if (await askToConfirm({ title: `Delete ${tag} for good?`, text, yes: 'Delete for good' })) await del(`/workspaces/departed/${id}`);
};

/** Those that were sent away can come back until they are deleted. */
function OffboardedWorkspaces() {
  const { data } = useGet<{ workspaces: WorkspaceCatalogRecord[] }>(['workspaces', 'departed'], '/workspaces/departed');
  const departed = data?.workspaces.filter(({ lifecycle }) => lifecycle !== 'purged') ?? [];
  if (departed.length === 0) return null;
  return (
    <div class="departed">
      <Lines title="Sent away">
        {departed.map((record) => (
          <Line
            key={record.id}
            icon="workspaces"
            title={record.tag}
            about={record.lifecycle === 'departed' ? 'Its files are kept' : record.lifecycle}
          >
            <span class="actions">
              <Action run={() => post(`/workspaces/departed/${record.id}/restore`)} refresh={['workspaces', 'sessions']}>
                Bring it back
              </Action>
              <Action run={() => purge(record)} refresh={['workspaces']}>
                Delete for good
              </Action>
            </span>
          </Line>
        ))}
      </Lines>
    </div>
  );
}
