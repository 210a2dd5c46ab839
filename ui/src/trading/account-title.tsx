import { MoneyTag } from '../money-tag.tsx';
import type { Account } from '../trading-queries.ts';
import { accountHref, accountState } from '../waiting-lines.ts';

/** Which account it is, whose money it moves and how it is. */
export function AccountTitle({ account, isLink = false }: { account: Account; isLink?: boolean }) {
  const { id, label } = account;
  const { words, dot } = accountState(account);
  return (
    <>
      {isLink ? (
        <h2>
          <a href={accountHref(id)}>{label}</a>
        </h2>
      ) : (
        <h1>{label}</h1>
      )}
      <MoneyTag of={account} />
      <span class={`state ${dot === 'wrong' ? 'needs' : ''}`}>
        <i class={`dot ${dot}`} /> {words}
      </span>
    </>
  );
}
