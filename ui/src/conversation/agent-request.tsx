import { quoted } from '@corvask/uta-protocol/one-line.ts';
import type { JSX } from 'preact';
import type { WebSessionRequest } from '../../../src/workspaces/web-session/web-message.ts';
import { useAction } from '../action.tsx';
import { DecisionButton } from '../decision-button.tsx';
import { Problem } from '../answer.tsx';
import { Field } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { enteredText } from '../schema-fields.tsx';
import type { Session } from '../sessions/session-queries.ts';
import { callConversation } from './conversation-queries.ts';
import { StructuredValue } from './structured-value.tsx';

/** Tools whose names say nothing to the owner. */
const toolWords = new Map([
  ['Bash', 'run a command'],
  ['Edit', 'change a file'],
  ['Write', 'write a file'],
  ['WebFetch', 'read a web page'],
]);

export const requestTitle = ({ kind, title }: Pick<WebSessionRequest, 'kind' | 'title'>): string =>
  kind === 'permission' ? `May it ${toolWords.get(title) ?? `use ${quoted(title)}`}?` : title;

interface AgentRequestProps {
  session: Session;
  request: WebSessionRequest;
  /** The title of the Session, where it is not on the page. */
  elsewhere?: string;
}

/** Something that an agent may do only with the owner's word, or wants to know from him. */
export function AgentRequest({ session, request, elsewhere }: AgentRequestProps): JSX.Element {
  const { id: requestId, description, tool, options, allowText = false, secret = false } = request;
  const answer = useAction(
    (response: { optionId: string; text?: string }) => callConversation(session, 'respond', { requestId, ...response }),
    ['conversation'],
    () => elsewhere !== undefined && document.getElementById('content')?.focus(), // the button that was pressed goes
  );
  const main = options.find(({ tone }) => tone === 'allow');
  const inOrder = main ? [...options.filter((option) => option !== main), main] : options; // it stands last on every card
  const id = `request-${session.id}-${requestId}`;
  return (
    <article class="card waits" aria-labelledby={id}>
      <header>
        <h2 id={id}>{requestTitle(request)}</h2>
        {elsewhere !== undefined && <a href={`/chat/${session.id}`}>{elsewhere}</a>}
      </header>
      <p class="words">{description}</p>
      {tool && <StructuredValue value={tool.input} />}
      <Problem error={answer.error} />
      {options.length > 0 && (
        <footer>
          {inOrder.map((option) => (
            <DecisionButton
              key={option.id}
              about={requestId}
              main={option === main}
              disabled={answer.isPending}
              onClick={() => answer.mutate({ optionId: option.id })}
            >
              {option.label}
            </DecisionButton>
          ))}
        </footer>
      )}
      {allowText && (
        <form class="line wide" onSubmit={formHandler((form) => answer.mutate({ optionId: '', text: enteredText(form, 'answer') }))}>
          <Field
            label={options.length > 0 ? 'Or in your words' : 'Your answer'}
            name="answer"
            type={secret ? 'password' : 'text'}
            required
          />
          <DecisionButton about={requestId} main={options.length === 0} disabled={answer.isPending}>
            Answer
          </DecisionButton>
        </form>
      )}
    </article>
  );
}
