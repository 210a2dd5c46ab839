import { quoted } from '@corvask/uta-protocol/one-line.ts';
import { queryClient } from './api.ts';
import { askToConfirm } from './dialog.tsx';
import { quotedText } from './format.ts';
import { readAgentNames, readGroups, titlesAmong } from './sessions/session-queries.ts';
import { readPending } from './trading-queries.ts';

/**
 * Call it before a click of the owner ends the system on this computer. Asks him when work would or may be lost, and resolves to whether
 * to go on.
 */
export async function confirmEndOfLocalWork(title: string, yes: string): Promise<boolean> {
  let isKnown = true;
  const noteUnknown = () => {
    isKnown = false;
    return [];
  };
  const [groups, commits, nameOf] = await Promise.all([
    readGroups().catch(noteUnknown),
    readPending().catch(noteUnknown),
    readAgentNames().catch(() => String),
  ]);
  const running = groups.flatMap(({ sessions }) => sessions).filter(({ state }) => state === 'running');
  const titleOf = titlesAmong(running, nameOf);
  const isSending = queryClient.isMutating() > 1; // beside the click itself
  if (running.length === 0 && commits.length === 0 && !isSending && isKnown) return true;
  const text = (
    <>
      <p>This ends what runs here:</p>
      <ul>
        {isSending && <li>Something that you have sent has no answer yet. Whether it was done will have to be looked up.</li>}
        {!isKnown && <li>Not everything that runs or waits for you could be looked up.</li>}
        {commits.map(({ account, wallet }) => (
          <li key={account.id}>
            The order {quotedText(wallet.pendingMessage ?? '')} for {account.label} still waits for you, and is not sent.
          </li>
        ))}
        {running.map((session) => (
          <li key={session.id}>{quoted(titleOf(session))} is stopped.</li>
        ))}
      </ul>
    </>
  );
  return askToConfirm({ title, text, yes });
}
