import { type Query } from '@tanstack/preact-query';
import type { HarnessSurfaceSnapshot } from '../../../src/workspaces/harness/harness-surfaces.ts';
import { Action } from '../action.tsx';
import { Answer } from '../answer.tsx';
import { every, LATER, post } from '../api.ts';
import { isOnThisComputer } from '../on-this-computer.ts';
import { readableName } from '../readable-name.ts';
import { useGet } from '../use-get.ts';

interface Studio {
  surface: HarnessSurfaceSnapshot;
  /** Set in the desktop window, whose page has no port of its own. */
  gatewayPort?: number;
}

const STARTING_MS = 1000;

/** Safari does not resolve names below ".localhost". */
const isSafari = (): boolean => /^((?!chrome|chromium|android).)*safari/i.test(navigator.userAgent);

/** A web application that a workspace brings along. */
export function StudioFrame({ workspaceId, capability = 'studio' }: { workspaceId: string; capability?: string }) {
  const path = `/harness-surfaces/${workspaceId}/${capability}`;
  const name = readableName(capability);
  const studio = useGet<Studio>(['studio', workspaceId, capability], path, {
    refetchInterval: (query: Query<Studio>) => every(query.state.data?.surface.phase === 'starting' ? STARTING_MS : LATER)(query),
    enabled: isOnThisComputer(), // names below ".localhost" lead every browser to its own computer
  });
  const verb = (operation: string, label: string) => (
    <Action key={operation} run={() => post(`${path}/${operation}`)} refresh={['studio']}>
      {label}
    </Action>
  );
  return (
    <section class="studio" aria-labelledby={`surface-${capability}`}>
      <header>
        <h2 id={`surface-${capability}`}>{name}</h2>
        {studio.data?.surface.phase === 'ready' && verb('stop', 'Stop')}
      </header>
      {isOnThisComputer() ? (
        <Answer of={studio}>
          {({ surface: { phase, routeHost, error, logs }, gatewayPort }) => {
            if (phase === 'ready') {
              if (isSafari()) return <p>Safari cannot show this. Open this page in another browser on this computer.</p>;
              return (
                <iframe
                  title={name}
                  src={`http://${routeHost}:${gatewayPort ?? (location.port || 80)}/`}
                  sandbox="allow-scripts allow-same-origin allow-forms allow-modals allow-downloads allow-popups allow-popups-to-escape-sandbox"
                />
              );
            }
            if (phase === 'starting' || phase === 'stopping')
              return (
                <p role="status">
                  {name} is {phase}.
                </p>
              );
            return (
              <div class="card">
                <p>It shows what the agents have found out, with charts and results.</p>
                {error !== undefined && <p role="alert">{error}</p>}
                {error !== undefined && logs !== '' && (
                  <details>
                    <summary>What it printed</summary>
                    <pre>{logs}</pre>
                  </details>
                )}
                <footer>
                  {verb('start', phase === 'failed' ? 'Start again' : `Start ${capability === 'studio' ? 'the Studio' : name}`)}
                </footer>
              </div>
            );
          }}
        </Answer>
      ) : (
        <p>This can only be opened on the computer that Brivora runs on.</p>
      )}
    </section>
  );
}
