import { useEffect, useState } from 'preact/hooks';
import { useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { Button } from '../button.tsx';
import { AgentReadiness, probeAgents } from '../settings/agent-readiness.tsx';
import { CredentialDialog } from '../settings/credential-form.tsx';
import { useCredentials, useReadiness } from '../settings/credential-queries.ts';
import { chooseAgent, applyFirstCredential } from './first-access.ts';
import { Next } from './next.tsx';

/** An agent may have a login of its own on this computer. Otherwise it needs a key. */
export function AiStep({ next }: { next: () => void }) {
  const readiness = useReadiness();
  const credentials = useCredentials();
  const [isAdding, setIsAdding] = useState(false);
  const tryAll = useAction<void>(() => probeAgents(), ['readiness']);
  const use = useAction(applyFirstCredential, ['readiness', 'config', 'workspaces']);
  const rows = Object.values(readiness.data?.agents ?? {});
  const isUntried = rows.some(({ status }) => status === 'unknown');
  useEffect(() => {
    if (isUntried) tryAll.mutate();
  }, [isUntried]);

  const ready = rows.find((row) => row.ready);
  const goOn = useAction<void>(async () => ready && chooseAgent(ready.agent), ['config'], next);
  const isBusy = rows.length === 0 || isUntried || use.isPending || rows.some(({ status }) => status === 'checking');
  const needsKey = !ready && !isBusy && rows.some(({ installed }) => installed) && credentials.data?.length === 0;
  const add = () => setIsAdding(true);
  return (
    <>
      <h1>Who works for you</h1>
      <p>Agents need a login of their own, or a key that you have from an AI vendor.</p>
      <div class="card">
        <AgentReadiness />
      </div>
      {credentials.data?.map(({ slug, label = slug, lastModel }) => (
        <p key={slug} role="status">
          Your key is stored: {[label, lastModel].filter(Boolean).join(', ')}.
        </p>
      ))}
      <Problem error={tryAll.error ?? use.error ?? goOn.error} />
      {needsKey ? (
        <Next onClick={add} action="add-credential" beside={<Button onClick={next}>Go on without</Button>}>
          Add an AI key
        </Next>
      ) : (
        <Next
          onClick={() => goOn.mutate()}
          disabled={(isBusy && !ready) || goOn.isPending}
          beside={
            <>
              {isBusy && !ready && <Button onClick={next}>Go on without</Button>}
              <Button data-testid="first-run-guide-add-provider" onClick={add}>
                Add an AI key
              </Button>
            </>
          }
        />
      )}
      {isAdding && <CredentialDialog onClose={() => setIsAdding(false)} onSaved={(slug) => use.mutate(slug)} />}
    </>
  );
}
