import type { ComponentChildren, JSX } from 'preact';
import { Answer } from '../answer.tsx';
import { plain } from '@corvask/base/plain-words.ts';
import { Reconnect } from './reconnect.tsx';
import { ButtonLink } from '../button.tsx';
import { accountSettings } from '../waiting-lines.ts';
import { useStartFailures, useIsTradingOff, useStoredAccounts, type Account } from '../trading-queries.ts';

interface IdleAccountsProps {
  running: readonly Account[];
  /** Of this one only. */
  id?: string;
  /** Stands where there is neither a running nor an idle one. */
  children: ComponentChildren;
}

export const TradingIsOff = () => (
  <p>
    Trading is switched off, so your accounts are not connected. What you own or have ordered at a broker is still there.{' '}
    <a href="/settings/trading">Change that</a>
  </p>
);

/** The accounts that the owner has and that the trading service does not run, with the way to change that. */
export function IdleAccounts({ running, id, children }: IdleAccountsProps): JSX.Element {
  const stored = useStoredAccounts();
  const isOff = useIsTradingOff();
  const failures = useStartFailures();
  const Heading = id === undefined ? 'h2' : 'h1';
  return (
    <Answer of={stored}>
      {(accounts) => {
        const storedAccounts = accounts.filter((account) => id === undefined || account.id === id);
        const idle = storedAccounts.filter((account) => !running.some((one) => one.id === account.id));
        if (idle.length === 0) return storedAccounts.length === 0 && running.length === 0 ? children : null;
        if (isOff && idle.some(({ enabled }) => enabled)) return <TradingIsOff />;
        return idle.map(({ id: idleId, label = idleId, enabled }) => {
          const failure = failures.find((one) => one.id === idleId);
          return (
            <section key={idleId} class="card" aria-label={label}>
              <div class="title">
                <Heading>{label}</Heading>
                <ButtonLink href={accountSettings(idleId)}>Settings</ButtonLink>
              </div>
              {failure ? (
                <>
                  <p>Not connected. {plain(failure.reason)}</p>
                  <Reconnect accountId={idleId} />
                </>
              ) : (
                <p class="quiet">
                  {enabled
                    ? 'It is being connected.'
                    : 'It is not in use: nothing is read or ordered there. What stands at a broker stays there.'}
                </p>
              )}
            </section>
          );
        });
      }}
    </Answer>
  );
}
