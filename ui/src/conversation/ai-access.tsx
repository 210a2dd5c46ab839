import { useState } from 'preact/hooks';
import { Submit, useAction } from '../action.tsx';
import { Button } from '../button.tsx';
import { Dialog } from '../dialog.tsx';
import { formHandler } from '../form-handler.ts';
import type { Session } from '../sessions/session-queries.ts';
import { AiFields, aiInWords, enteredAi, type AiChoice } from './ai-fields.tsx';
import { callConversation } from './conversation-queries.ts';

interface AiAccessProps {
  session: Session;
  /** Unless it is given, the agent starts anew as a chat, and goes on where it was. */
  change?: (choice: AiChoice) => Promise<unknown>;
  /** In place of the model's name. */
  children?: string;
}

/** Shows which model a conversation is held with, and changes it: the agent then starts anew as a chat, unless `change` does something else. */
export function SessionAiAccess({ session, change = (choice) => callConversation(session, 'open', choice), children }: AiAccessProps) {
  const { agent, runtime } = session;
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  const changing = useAction(change, ['sessions'], close);
  // An older Session may use the workspace's own provider, which cannot be chosen.
  const value: AiChoice = { ...runtime, credentialSource: runtime?.credentialSource === 'vault' ? 'vault' : 'native' };
  return (
    <>
      <Button onClick={() => setIsOpen(true)}>{children ?? aiInWords(value)}</Button>
      {isOpen && (
        <Dialog title="Model of this conversation" onClose={close}>
          <form onSubmit={formHandler((form) => changing.mutate(enteredAi(form)))}>
            <AiFields agent={agent} value={value} />
            <Submit of={changing} cancel={close}>
              Go on with it
            </Submit>
          </form>
        </Dialog>
      )}
    </>
  );
}
