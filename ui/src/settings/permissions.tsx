import { useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { askToConfirm } from '../dialog.tsx';
import { Check } from '../fields.tsx';
import { LimitsNote } from '../trading/limits-note.tsx';
import { changeSection, useConfig } from './section-form.tsx';

/** Stores whether agents may send orders without asking the owner. To allow it, he is asked once more. */
export async function allowTrading(allowAiTrading: boolean): Promise<void> {
  const text = 'Agents then send their own orders to the broker, also with real money, and you read of them only afterwards.';
  const question = { title: 'Let agents trade without you?', text, yes: 'Allow it' };
  if (!allowAiTrading || (await askToConfirm(question))) await changeSection('agent', (stored) => ({ ...stored, allowAiTrading }));
}

/** What agents may do without asking the owner. */
export function Permissions() {
  const config = useConfig();
  const allow = useAction(allowTrading, ['config', 'notices']);
  return (
    <Answer of={config}>
      {({ agent: { allowAiTrading } }) => (
        <section class="card">
          <Check
            checked={allowAiTrading}
            disabled={allow.isPending}
            turn={allow.mutate}
            label="Let agents send orders without asking you."
          />
          <p class="small quiet">Agents call this “Allow AI to push trades”.</p>
          <p class="quiet">
            Off, agents only prepare orders, and each waits for you. On, you find a report of each that they sent in the Inbox. The limits
            of an account hold in either case. Whether an account can be traded at all is set there.
          </p>
          <LimitsNote />
          <Problem error={allow.error} />
        </section>
      )}
    </Answer>
  );
}
