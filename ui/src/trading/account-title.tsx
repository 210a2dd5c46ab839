import type { Account } from '../trading-queries.ts';

/** Which account it is, whose money it moves and how it is. */
export function AccountTitle({ account: { id, label, money, isReal, health }, isLink = false }: { account: Account; isLink?: boolean }) {
  const Heading = isLink ? 'h2' : 'h1';
  return (
    <header>
      <Heading>{isLink ? <a href={`/portfolio/${encodeURIComponent(id)}`}>{label}</a> : label}</Heading>
      <span class={`money ${isReal ? 'real' : 'practice'}`}>{money}</span>
      <span class="quiet">{health.disabled ? 'disabled' : health.connecting ? 'connecting' : health.status}</span>
    </header>
  );
}
