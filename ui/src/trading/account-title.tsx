import { moment } from '../format.ts';
import { MoneyTag } from '../money-tag.tsx';
import type { Account } from '../trading-queries.ts';

/** Which account it is, whose money it moves and how it is. */
export function AccountTitle({ account, isLink = false }: { account: Account; isLink?: boolean }) {
  const { id, label } = account;
  return (
    <>
      {isLink ? (
        <h2>
          <a href={`/portfolio/${encodeURIComponent(id)}`}>{label}</a>
        </h2>
      ) : (
        <h1>{label}</h1>
      )}
      <MoneyTag of={account} />
      <Health of={account.health} />
    </>
  );
}

function Health({ of: { status, connecting, disabled, lastSuccessAt } }: { of: Account['health'] }) {
  if (disabled || connecting) {
    return (
      <span class="state">
        <i class="dot rest" /> {disabled ? 'switched off' : 'is being connected'}
      </span>
    );
  }
  if (status === 'healthy') {
    return (
      <span class="state">
        <i class="dot" /> connected
      </span>
    );
  }
  const since = lastSuccessAt === undefined ? '' : ` since ${moment(Date.parse(lastSuccessAt))}`;
  return (
    <span class="state needs">
      <i class="dot wrong" /> {status === 'offline' ? `offline${since}` : 'answers slowly'}
    </span>
  );
}
