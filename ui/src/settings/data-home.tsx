import type { NerithProjectIdentity } from '@corvask/guardian-runtime/project-identity.ts';
import { useQuery } from '@tanstack/preact-query';
import type { ComponentChildren } from 'preact';
import { Action, useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { Button } from '../button.tsx';
import { desktop, type DesktopBridge } from '../desktop-bridge.ts';
import { Check } from '../fields.tsx';
import { confirmEndOfLocalWork } from '../local-work.tsx';
import { useGet } from '../use-get.ts';

/** Where everything lies that the owner has. Only the desktop window can go over to another place. */
export function DataHome() {
  const { dataHome } = desktop();
  return (
    <section class="card">
      <h3>Data folder</h3>
      {dataHome ? <ChangeableHome dataHome={dataHome} /> : <FixedHome />}
    </section>
  );
}

const Path = ({ children }: { children: ComponentChildren }) => (
  <p>
    <code data-testid="data-home-current">{children}</code>
  </p>
);

function FixedHome() {
  const project = useGet<{ project: NerithProjectIdentity }>(['project'], '/nerith-project', { refetchInterval: false });
  return (
    <Answer of={project}>
      {({ project: { home } }) => (
        <>
          <Path>{home}</Path>
          <p class="quiet">Everything you have lies there. The variable BRIVORA_HOME starts Brivora with another data folder.</p>
        </>
      )}
    </Answer>
  );
}

const confirmEndHere = () => confirmEndOfLocalWork('Go over to another data location?', 'Go over');

function ChangeableHome({ dataHome }: { dataHome: NonNullable<DesktopBridge['dataHome']> }) {
  const status = useQuery({ queryKey: ['data-home'], queryFn: () => dataHome.getStatus(), refetchInterval: false });
  const choose = useAction<void>(async () => {
    if (await confirmEndHere()) await dataHome.chooseAndRestart();
  }, ['data-home']);
  const setAskOnStartup = useAction((isWanted: boolean) => dataHome.setAskOnStartup(isWanted), ['data-home']);
  const open = async () => {
    const problem = await dataHome.openCurrent();
    if (problem !== '') throw new Error(problem);
  };
  const goOver = async (path: string) => {
    if (await confirmEndHere()) await dataHome.useRecentAndRestart(path);
  };
  return (
    <Answer of={status}>
      {({ currentHome, recentHomes, askOnStartup, selectionLocked }) => (
        <>
          <Path>{currentHome}</Path>
          {selectionLocked && <p class="quiet">The environment that Brivora was started in fixes it.</p>}
          <ul class="list">
            {recentHomes
              .filter((path) => path !== currentHome)
              .map((path) => (
                <li key={path} class="row">
                  <code>{path}</code>
                  <Action run={() => goOver(path)} refresh={['data-home']} disabled={selectionLocked}>
                    Use it
                  </Action>
                </li>
              ))}
          </ul>
          <Check
            checked={askOnStartup}
            disabled={selectionLocked || setAskOnStartup.isPending}
            turn={setAskOnStartup.mutate}
            label="Ask at every start"
          />
          <Problem error={choose.error ?? setAskOnStartup.error} />
          <footer>
            <Action run={open} refresh={[]}>
              Open the folder
            </Action>
            <Button data-testid="data-home-choose" disabled={selectionLocked || choose.isPending} onClick={() => choose.mutate()}>
              Choose another
            </Button>
          </footer>
        </>
      )}
    </Answer>
  );
}
