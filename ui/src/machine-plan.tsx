// Another computer is added or brought up to date in two steps: the owner reads what would be done there, and then has it done.
import type { MachineOperation as Operation, MachinePlanInput, MachinePlanSummary } from '@corvask/cli/machine-management.ts';
import { compareVersions } from '@corvask/base/version-order.ts';
import { useQuery } from '@tanstack/preact-query';
import { useEffect } from 'preact/hooks';
import { Submit, useAction } from './action.tsx';
import { LoadingOutline, Problem } from './answer.tsx';
import { every, SOON } from './api.ts';
import { Button } from './button.tsx';
import { Dialog } from './dialog.tsx';
import { Field } from './fields.tsx';
import { ForeignWords } from './foreign-words.tsx';
import { formHandler } from './form-handler.ts';
import { dateAndTime } from './format.ts';
import { plain } from '@corvask/base/plain-words.ts';
import { computers } from './relay.ts';
import { enteredText } from './schema-fields.tsx';

export interface MachineToUpdate {
  key: string;
  displayName: string;
  /** The one that starts anew with the new release. */
  project: string | undefined;
}

/** Adds a computer when none is given. */
export function MachinePlan({ machine, onClose }: { machine: MachineToUpdate | undefined; onClose: () => void }) {
  const plan = useAction((input: MachinePlanInput) => computers().plan(input), []);
  useEffect(() => {
    if (machine === undefined) return;
    const { key: machineKey, project } = machine;
    plan.mutate({ mode: 'upgrade', machineKey, ...(project !== undefined && { projectKey: project }) });
  }, []);
  const lastInput = plan.variables?.mode === 'add' ? plan.variables : undefined;
  return (
    <Dialog title={machine ? `Update ${machine.displayName}` : 'Add a computer'} onClose={onClose}>
      {plan.data ? (
        <Review plan={plan.data} onClose={onClose} planAgain={() => plan.mutate(plan.variables)} />
      ) : machine ? (
        plan.error ? (
          <Problem error={plan.error} />
        ) : (
          <LoadingOutline />
        )
      ) : (
        <form
          onSubmit={formHandler((form) => {
            const [sshPort, identityFile] = [enteredText(form, 'sshPort'), enteredText(form, 'identityFile')];
            plan.mutate({
              mode: 'add',
              label: enteredText(form, 'label'),
              sshTarget: enteredText(form, 'sshTarget'),
              ...(sshPort && { sshPort: Number(sshPort) }),
              ...(identityFile && { identityFile }),
            });
          })}
        >
          <Field label="Name" name="label" defaultValue={lastInput?.label} required maxLength={80} />
          <Field label="Address for SSH, such as “me@office”" name="sshTarget" defaultValue={lastInput?.sshTarget} required>
            This computer has to get in there with a key, without a password.
          </Field>
          <Field
            label="Port, if it is not the usual one"
            name="sshPort"
            defaultValue={lastInput?.sshPort}
            inputMode="numeric"
            pattern="[0-9]+"
          />
          <Field label="File with the key, if it is not the usual one" name="identityFile" defaultValue={lastInput?.identityFile} />
          <Submit of={plan} cancel={onClose}>
            Look what it needs
          </Submit>
        </form>
      )}
    </Dialog>
  );
}

interface ReviewProps {
  plan: MachinePlanSummary;
  onClose: () => void;
  planAgain: () => void;
}

function Review({ plan, onClose, planAgain }: ReviewProps) {
  const { id, mode, machine, project, platform, installedVersion, targetVersion, actions, blocker, deferredUpdate } = plan;
  const apply = useAction<void>(() => computers().apply(id), ['fleet', 'machine-operation'], onClose);
  const isDone = mode === 'upgrade' && actions.length === 0;
  return (
    <form
      onSubmit={formHandler(() => {
        if (apply.error) planAgain();
        else apply.mutate();
      })}
    >
      <p>
        {machine.label} ({machine.sshTarget}, {platform}) has{' '}
        {installedVersion === 'unknown' ? 'no Brivora' : `Brivora ${installedVersion}`}; this computer has {targetVersion}.
      </p>
      {project && <p>It is done for “{project.displayName}”.</p>}
      {deferredUpdate && <p class="quiet">Brivora was started there by other means, so it keeps its version.</p>}
      {actions.length === 0 ? (
        <p>Nothing has to be changed there.</p>
      ) : (
        <>
          <p>What would be done:</p>
          <ul>
            {actions.map((action) => (
              <li key={action}>{plain(action)}</li>
            ))}
          </ul>
        </>
      )}
      {blocker !== null && (
        <div role="alert">
          <ForeignWords text={blocker} of="the other computer">
            This cannot be done from here at the moment. Nothing was changed there.
          </ForeignWords>
        </div>
      )}
      {apply.isPending && <MachineOperation planId={id} />}
      {blocker !== null || isDone ? (
        <footer>
          {blocker !== null && (
            <Button class="right" onClick={planAgain}>
              Look again
            </Button>
          )}
          <Button onClick={onClose}>Close</Button>
        </footer>
      ) : (
        <Submit of={apply} cancel={onClose}>
          {apply.error
            ? 'Look again'
            : mode === 'add'
              ? `Add ${machine.label}`
              : compareVersions(installedVersion, targetVersion) > 0
                ? `Go back to ${targetVersion}`
                : `Update ${machine.label}`}
        </Submit>
      )}
    </form>
  );
}

const stages: Record<Operation['stage'], string> = {
  checking: 'looking whether all is as it was',
  installing: 'installing Brivora',
  'verifying-install': 'looking at what was installed',
  'preparing-source': 'making its programs',
  restarting: 'starting Brivora',
  verifying: 'looking whether it answers',
};

/** What is done on another computer, or has failed there. It goes on without the page, too. */
export function MachineOperation({ planId }: { planId?: string }) {
  const { data: operation } = useQuery({
    queryKey: ['machine-operation'],
    queryFn: () => computers().operation(),
    refetchInterval: every(SOON),
  });
  if (!operation || (planId !== undefined && planId !== operation.planId)) return null;
  const { phase, stage, startedAt, error } = operation;
  if (phase === 'running') return <p role="status">Another computer is being changed: {stages[stage]} …</p>;
  return phase === 'failed' ? (
    <p class="quiet">
      The last change to another computer, {dateAndTime(startedAt)}, failed: {plain(error ?? '')}
    </p>
  ) : null;
}
