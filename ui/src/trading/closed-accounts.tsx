import { useClosedAccounts } from '../trading-queries.ts';

/** Lists of accounts whose key is lost: the owner may have it in a backup. */
export function ClosedAccounts() {
  const { data: paths = [] } = useClosedAccounts();
  if (paths.length === 0) return null;
  return (
    <section class="card" role="alert">
      <p>
        Your earlier accounts cannot be opened, since the file “sealing.key” is missing or another one. What you own is still at your
        broker.
      </p>
      <p>Stop Brivora, put that file back from your backup, and start again. Without a backup, add the accounts anew.</p>
      <details>
        <summary>Where the accounts are kept</summary>
        {paths.map((path) => (
          <p key={path}>
            <code>{path}</code>
          </p>
        ))}
      </details>
    </section>
  );
}
