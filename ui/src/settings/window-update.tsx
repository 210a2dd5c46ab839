import { plain } from '@corvask/base/plain-words.ts';
import type { RendererBridge, UpdaterStatus } from '../../../apps/desktop/src/renderer-bridge.ts';
import { Action, useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { Button } from '../button.tsx';
import { confirmEndOfLocalWork } from '../local-work.tsx';
import { isOwnSystem } from '../relay.ts';
import { useWindowValue } from '../window-value.ts';

type Updater = RendererBridge['updater'];

/** The window's own application, which is another one than the system's behind a relay. */
export function WindowUpdate({ updater }: { updater: Updater }) {
  const { data: status } = useWindowValue<UpdaterStatus | null>(
    ['window-update'],
    () => updater.getStatus(),
    (listener) => updater.onStatus(listener),
  );
  const look = useAction<void, Awaited<ReturnType<Updater['checkForUpdates']>>>(() => updater.checkForUpdates(), []);
  const install = async () => {
    const title = 'Install the new version now?';
    if (!isOwnSystem() || (await confirmEndOfLocalWork(title, 'Install it'))) await updater.installAndRestart();
  };
  const isBusy = status?.phase === 'downloading' || status?.phase === 'installing';
  return (
    <>
      {status?.phase === 'error' ? (
        <Problem error={new Error(plain(status.message))} />
      ) : (
        <p role="status">{status && statusInWords(status)}</p>
      )}
      {look.data && !status && (
        <p class="quiet">
          {look.data.supported ? 'Nothing newer was found.' : 'This window was not installed, so it does not update itself.'}
        </p>
      )}
      <Problem error={look.error} />
      <footer>
        {status?.phase === 'downloaded' ? (
          <>
            <Action run={() => updater.openRelease(status.version)} refresh={[]}>
              What is new
            </Action>
            <Action run={install} refresh={[]} main>
              Install and restart
            </Action>
          </>
        ) : (
          <Button disabled={isBusy || look.isPending} onClick={() => look.mutate()}>
            Look for a new version
          </Button>
        )}
      </footer>
    </>
  );
}

function statusInWords(status: Exclude<UpdaterStatus, { phase: 'error' }>): string {
  const what = status.version === undefined ? 'A new version of this application' : `Version ${status.version} of this application`;
  const percent = status.phase === 'downloading' && status.percent !== undefined ? `: ${Math.floor(status.percent)} %` : '';
  const happening = {
    available: 'was found',
    downloading: `is being loaded${percent}`,
    downloaded: 'is ready',
    installing: 'is being installed, and Brivora comes back by itself',
  };
  return `${what} ${happening[status.phase]}.`;
}
