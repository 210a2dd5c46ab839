import { CommitCard } from '../commit-card.tsx';
import { when } from '../format.ts';
import { titleOf } from '../report-title.ts';
import { TakeoverCard } from '../takeover-card.tsx';
import { useWaiting } from '../waiting-queries.ts';

export function Waiting() {
  const { commits = [], reports = [], takeovers = [], offline = [], total, isKnown } = useWaiting();
  return (
    <>
      <h1>Waiting for you</h1>
      {isKnown && total === 0 && <p class="quiet">Nothing waits for you.</p>}
      {commits.map(({ account, wallet }) => (
        <CommitCard key={account.id} account={account} wallet={wallet} />
      ))}
      {takeovers.map((request) => (
        <TakeoverCard key={request.id} request={request} />
      ))}
      {offline.map(({ id, label, health }) => (
        <article key={id} class="card waits">
          <h2>{label} is offline</h2>
          <p>{health.lastError ?? 'The broker does not answer.'}</p>
        </article>
      ))}
      {reports.length > 0 && (
        <section>
          <h2>Unread reports</h2>
          <ul class="list">
            {reports.map(({ id, body, workspaceLabel, ts }) => (
              <li key={id}>
                <a href={`/inbox?entry=${encodeURIComponent(id)}`}>{titleOf(body)}</a>
                <span class="quiet">
                  {workspaceLabel} · {when(ts)}
                </span>
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}
