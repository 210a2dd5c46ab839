import type { ComponentChildren } from 'preact';
import type { Account } from '../trading-queries.ts';

interface MoneyCardProps {
  account: Account;
  /** At the right of the band. */
  note?: ComponentChildren;
  /** The id of its heading. */
  labelledBy: string;
  /** It reports a past decision and asks for none. */
  isOutcome?: boolean;
  children: ComponentChildren;
}

/** A card about money: its band says whose, and solid is real, dashed is paper. */
export const MoneyCard = ({ account, note, labelledBy, isOutcome = false, children }: MoneyCardProps) => (
  <article class={`card order ${account.isReal ? 'real' : 'practice'}${isOutcome ? ' told' : ''}`} aria-labelledby={labelledBy}>
    <header>
      <b>{account.isReal ? 'Real money' : 'Paper money'}</b> <span>{account.label}</span>{' '}
      {note !== undefined && <span class="right small">{note}</span>}
    </header>
    {children}
  </article>
);
