import { OrderCards } from '../orders/order-cards.tsx';
import { Empty } from '../empty.tsx';
import { usePendingCommits } from '../trading-queries.ts';

/** The commits that wait for the owner's word. */
export function Orders() {
  const { data, error } = usePendingCommits();
  return (
    <>
      <header class="title">
        <h1>Orders</h1>
        <span class="quiet small">Agents call this page “Zivuzid uv Ivu”</span>
      </header>
      {error && <p role="alert">{error.message}</p>}
      <OrderCards />
      {data?.length === 0 && <Empty>What agents want to trade appears here. Nothing is sent before you do.</Empty>}
    </>
  );
}
