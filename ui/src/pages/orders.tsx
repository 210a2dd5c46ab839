import { CommitCard } from '../commit-card.tsx';
import { Empty } from '../empty.tsx';
import { usePendingCommits } from '../trading-queries.ts';

/** The commits that wait for the owner's word. */
export function Orders() {
  const { data, error } = usePendingCommits();
  return (
    <>
      <h1>Zivuzid uv Ivu</h1>
      {error && <p role="alert">{error.message}</p>}
      {data?.length === 0 && <Empty>What agents want to trade appears here. Nothing is sent before you do.</Empty>}
      {data?.map(({ account, wallet }) => (
        <CommitCard key={account.id} account={account} wallet={wallet} />
      ))}
    </>
  );
}
