import { useState } from 'preact/hooks';
import { useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { Dialog } from '../dialog.tsx';
import type { Session } from '../session-queries.ts';
import { AiFields, aiInWords, enteredAi, type AiChoice } from './ai-fields.tsx';
import { act } from './conversation-queries.ts';

/** Shows which model a conversation is held with, and changes it. The agent starts anew for that and goes on where it was. */
export function AiAccess({ session }: { session: Session }) {
  const { agent, runtime } = session;
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  const change = useAction((choice: AiChoice) => act(session, 'open', choice), ['sessions'], close);
  // An older Session may use the workspace's own provider, which cannot be chosen.
  const value: AiChoice = { ...runtime, credentialSource: runtime?.credentialSource === 'vault' ? 'vault' : 'native' };
  return (
    <>
      <button type="button" onClick={() => setIsOpen(true)}>
        {aiInWords(value)}
      </button>
      {isOpen && (
        <Dialog title="Model of this conversation" onClose={close}>
          <form
            onSubmit={(event) => {
              event.preventDefault();
              change.mutate(enteredAi(event.currentTarget));
            }}
          >
            <AiFields agent={agent} value={value} />
            <Problem error={change.error} />
            <footer>
              <button type="button" onClick={close}>
                Cancel
              </button>
              <button class="main" disabled={change.isPending}>
                Go on with it
              </button>
            </footer>
          </form>
        </Dialog>
      )}
    </>
  );
}
