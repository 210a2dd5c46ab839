import { useState } from 'preact/hooks';
import { Action } from '../action.tsx';
import { Answer } from '../answer.tsx';
import { del, get } from '../api.ts';
import { Button } from '../button.tsx';
import { askToConfirm } from '../dialog.tsx';
import { factLine } from '../format.ts';
import { credentialsInUse } from '../workspaces/missing-access.tsx';
import { workspaceName, type Workspace } from '../workspaces/workspace-queries.ts';
import { AddAccess } from './add-access.tsx';
import { AgentDefaults } from './agent-defaults.tsx';
import { AgentReadiness } from './agent-readiness.tsx';
import { CredentialDialog } from './credential-form.tsx';
import { useCredentials, type StoredCredential } from './credential-queries.ts';

/** With which models agents work, and who pays for it. */
export function AiAccess() {
  return (
    <>
      <Credentials />
      <section class="card">
        <h3>Agents</h3>
        <AgentReadiness />
      </section>
      <AgentDefaults />
    </>
  );
}

const remove = async ({ slug, label = slug }: StoredCredential) => {
  const { workspaces } = await get<{ workspaces: Workspace[] }>('/workspaces');
  const users = workspaces.filter((workspace) => credentialsInUse(workspace).some((key) => key.slug === slug)).map(workspaceName);
  const here =
    'Agents begin with it in these workspaces, where no conversation and no scheduled work can start until you choose another key';
  const text = [
    'Brivora forgets its key. Conversations that work with it cannot go on until they get another one.',
    ...(users.length > 0 ? [`${here} in their settings: ${users.join(', ')}.`] : []),
  ].join(' ');
  if (await askToConfirm({ title: `Delete ${label}?`, text, yes: 'Delete it' }))
    await del(`/config/credentials/${encodeURIComponent(slug)}`);
};

function Credentials() {
  const credentials = useCredentials();
  const [open, setOpen] = useState<StoredCredential>();
  return (
    <section class="card">
      <h3>Keys</h3>
      <Answer of={credentials}>
        {(list) => (
          <>
            {list.length === 0 && (
              <p class="quiet">Keys that you have from AI vendors appear here. Agents with a login of their own need none.</p>
            )}
            <ul class="list">
              {list.map((credential) => {
                const { slug, label = slug, vendor, apiKey, lastModel, authType } = credential;
                return (
                  <li key={slug} class="row">
                    <span>
                      {label}
                      <span class="quiet block">{factLine(vendor, lastModel, apiKey ?? 'no key')}</span>
                    </span>
                    <span class="actions">
                      {authType === 'api-key' && (
                        <Button aria-label={`Change ${label}`} onClick={() => setOpen(credential)}>
                          Change
                        </Button>
                      )}
                      <Action run={() => remove(credential)} refresh={['credentials', 'config']}>
                        Delete
                      </Action>
                    </span>
                  </li>
                );
              })}
            </ul>
          </>
        )}
      </Answer>
      <footer>
        <AddAccess />
      </footer>
      {open && <CredentialDialog stored={open} onClose={() => setOpen(undefined)} />}
    </section>
  );
}
