import { MoneyTag } from '../money-tag.tsx';
import type { Account } from '../trading-queries.ts';

/** Which account it is, whose money it moves and how it is. */
export function AccountTitle({ account, isLink = false }: { account: Account; isLink?: boolean }) {
  const { id, label, health } = account;
  const Heading = isLink ? 'h2' : 'h1';
  return (
    <header>
      <Heading>{isLink ? <a href={`/portfolio/${encodeURIComponent(id)}`}>{label}</a> : label}</Heading>
      <MoneyTag of={account} />
      <span class="quiet">{health.disabled ? 'disabled' : health.connecting ? 'connecting' : health.status}</span>
    </header>
  );
}
