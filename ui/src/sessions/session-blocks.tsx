import type { SessionExecutionRecord } from '../../../src/workspaces/sessions/execution.ts';
import type { SessionLaunchBlock } from '../../../src/workspaces/sessions/launch-block.ts';
import { Action, useAction } from '../action.tsx';
import { every, post, SOON } from '../api.ts';
import { Button } from '../button.tsx';
import { askToConfirm, showMessage } from '../dialog.tsx';
import { clock } from '../format.ts';
import { useGet } from '../use-get.ts';
import { plain } from '@corvask/base/plain-words.ts';
import { sessionPath, type Session } from './session-queries.ts';

interface SessionControl {
  execution: SessionExecutionRecord | null;
  blocks: SessionLaunchBlock[];
  /** How long nothing starts in a Session after its agent was interrupted. It is the setting, not the time that is left. */
  cooldownSeconds: number;
}

const useControl = (session: Session) =>
  useGet<SessionControl>(['session-control', session.id], `${sessionPath(session)}/control`, {
    refetchInterval: every(SOON),
    enabled: session.pid === null,
  }).data;

/** What keeps a resting Session from being started, until the owner allows it again. */
export function SessionBlocks({ session }: { session: Session }) {
  const { blocks = [] } = useControl(session) ?? {};
  if (session.pid !== null) return null;
  return (
    <>
      {blocks.map(({ id, reason, expiresAt }) => (
        <div key={id} class="notice" role="status">
          <span>
            {plain(reason, { allow: 'press “Allow it again”' })} {expiresAt !== undefined && `Until ${clock(expiresAt)}.`}
          </span>
          <Action run={() => post(`${sessionPath(session)}/blocks/${id}/release`)} refresh={['session-control']}>
            Allow it again
          </Action>
        </div>
      ))}
    </>
  );
}

/** Ends what an agent does in the background. */
export function Interrupt({ session }: { session: Session }) {
  const { execution, cooldownSeconds = 0 } = useControl(session) ?? {};
  const interrupt = useAction(
    (executionId: string) => post(`${sessionPath(session)}/interrupt`, { executionId }),
    ['session-control', 'sessions'],
  );
  if (execution?.surface !== 'headless') return null;
  const confirmInterrupt = async () => {
    const text = `Nothing starts in this conversation for ${Math.ceil(cooldownSeconds / 60)} minutes then, unless you allow it.`;
    if (!(await askToConfirm({ title: 'Interrupt the agent?', text, yes: 'Interrupt' }))) return;
    interrupt.mutate(execution.executionId, { onError: ({ message }) => void showMessage('The agent could not be interrupted', message) });
  };
  return (
    <Button disabled={interrupt.isPending} onClick={() => void confirmInterrupt()}>
      Interrupt
    </Button>
  );
}
