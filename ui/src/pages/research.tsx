// The pages of the workspaces that bring an application of their own.
import { useQuery } from '@tanstack/preact-query';
import type { JSX } from 'preact';
import { Action, Submit, useAction } from '../action.tsx';
import { Answer } from '../answer.tsx';
import { post, put } from '../api.ts';
import { QuickStart } from '../conversation/quick-start.tsx';
import { StudioFrame } from '../conversation/studio.tsx';
import { WorkspaceSetup } from '../conversation/workspace-setup.tsx';
import { Select } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { moment } from '../format.ts';
import { Line, Lines } from '../line.tsx';
import { reportHref, titleOf } from '../report-title.ts';
import { readReports } from '../waiting-queries.ts';
import { enteredText } from '../schema-fields.tsx';
import { useSessionGroups, type SessionGroup } from '../sessions/session-queries.ts';
import { workspaceName } from '../workspaces/workspace-queries.ts';
import { Sessions } from './sessions.tsx';
import { useGet } from '../use-get.ts';

interface Kind {
  path: string;
  name: string;
  /** Says what the page is for, which its name alone doesn't. */
  about: string;
  template: string;
  /** Below the workspaces of the web API. */
  route: string;
}

const verdane: Kind = {
  path: '/verdane',
  name: 'Verdane',
  about: 'Trades by written rules, which are tested and followed without money first.',
  template: 'verdane-v2',
  route: '/workspaces/verdane',
};
const prediction: Kind = {
  path: '/prediction',
  name: 'Prediction',
  about: 'Makes forecasts with a deadline, and counts how often they come true.',
  template: 'auto-prediction',
  route: '/workspaces/auto-prediction',
};

export const Verdane = (): JSX.Element => <Research kind={verdane} />;
export const Prediction = (): JSX.Element => <Research kind={prediction} />;

function Research({ kind }: { kind: Kind }) {
  const { path, name, about, template, route } = kind;
  const workspace = useGet<{ defaultWorkspaceId: string | null }>(['default-workspace', template], `${route}/default-workspace`);
  return (
    <Sessions path={path} name={name} template={template}>
      <p class="lead">{about}</p>
      <Answer of={workspace}>
        {({ defaultWorkspaceId }) =>
          defaultWorkspaceId === null ? (
            <Choice kind={kind} />
          ) : (
            <div class="research">
              <QuickStart template={template} path={path} />
              <div>
                <StudioFrame workspaceId={defaultWorkspaceId} />
                <Reports workspace={defaultWorkspaceId} />
              </div>
            </div>
          )
        }
      </Answer>
    </Sessions>
  );
}

const MAX_REPORTS = 6;

function Reports({ workspace }: { workspace: string }) {
  const { data } = useQuery({
    queryKey: ['inbox', 'workspace', workspace],
    queryFn: () => readReports({ workspaceId: workspace, limit: MAX_REPORTS }),
  });
  if (data === undefined || data.items.length === 0) return null;
  return (
    <Lines title="Last reports">
      {data.items.map(({ id, body, ts }) => (
        <Line key={id} icon="inbox" title={titleOf(body)} href={reportHref(id)} about={moment(ts)} />
      ))}
    </Lines>
  );
}

/** Shown while no workspace is chosen for the page, or the chosen one is gone. */
function Choice({ kind: { name, template, route } }: { kind: Kind }) {
  const groups = useSessionGroups();
  const refresh = ['default-workspace', 'sessions'];
  return (
    <Answer of={groups}>
      {(all) => {
        const candidates = all.filter((group) => group.template === template);
        if (candidates.length > 0) return <Candidates name={name} route={route} candidates={candidates} />;
        return (
          <div class="card">
            <WorkspaceSetup />
            <p>{name} works in a workspace of its own, with a Studio that shows the results.</p>
            <footer>
              <Action run={() => post(`${route}/initialize`)} refresh={refresh} main>
                Prepare it
              </Action>
            </footer>
          </div>
        );
      }}
    </Answer>
  );
}

function Candidates({ name, route, candidates }: { name: string; route: string; candidates: SessionGroup[] }) {
  const choose = useAction((workspaceId: string) => put(`${route}/default-workspace`, { workspaceId }), ['default-workspace']);
  return (
    <form onSubmit={formHandler((form) => choose.mutate(enteredText(form, 'workspace')))}>
      <Select label={`The workspace of ${name}`} name="workspace" of={candidates.map((group) => [group.id, workspaceName(group)])} />
      <Submit of={choose}>Use it</Submit>
    </form>
  );
}
