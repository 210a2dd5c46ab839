import { ordersOutliving, positionOf } from '@corvask/uta-protocol/holding.ts';
import { orderInWords } from '@corvask/uta-protocol/order-words.ts';
import { useState } from 'preact/hooks';
import { Answer, Outline } from '../answer.tsx';
import { money, wordFormats } from '../format.ts';
import { useLate } from '../late.ts';
import { OrderCards } from '../orders/order-cards.tsx';
import { OwnOrder } from '../orders/own-order.tsx';
import { useWorkingOrders, useWorth, type ShownOrder } from '../orders/situation.ts';
import { useAccounts, usePendingCommits, usePositions, type Account } from '../trading-queries.ts';
import { AccountTitle } from './account-title.tsx';
import { Change } from './change.tsx';
import { IdleAccounts } from './idle-accounts.tsx';
import { Ledger } from './ledger.tsx';
import { OrderForm } from './order-form.tsx';
import { PaperPrices } from './paper-prices.tsx';
import { Positions } from './positions.tsx';
import { Reconnect } from './reconnect.tsx';

/** One account: what it holds, what it does, and everything that it ever did. */
export function AccountPage({ id }: { id: string }) {
  const accounts = useAccounts();
  return (
    <>
      <a href="/portfolio">All accounts</a>
      <Answer of={accounts}>
        {(list) => {
          const account = list.find((candidate) => candidate.id === id);
          if (account) return <Details account={account} />;
          return (
            <IdleAccounts id={id} running={[]}>
              <Unknown id={id} />
            </IdleAccounts>
          );
        }}
      </Answer>
    </>
  );
}

/** Reports the account as missing only after a moment: a new one may not be in the list yet. */
function Unknown({ id }: { id: string }) {
  if (!useLate()) return <Outline />;
  return (
    <>
      <h1>Trading</h1>
      <p role="alert">There is no account {id}.</p>
    </>
  );
}

function Details({ account }: { account: Account }) {
  const { id, health, simulated } = account;
  /** An order that the owner wants to cancel. It stands here, since it disappears from its list. */
  const [cancelled, setCancelled] = useState<string>();
  const parts = [useWorth(id), usePositions(id), useWorkingOrders(id), usePendingCommits()];
  const isLate = useLate();
  if (!isLate && parts.some(({ isPending }) => isPending)) return <Outline />;
  return (
    <>
      <div class="title">
        <header>
          <AccountTitle account={account} />
        </header>
        <a class="button" href={`/portfolio/${encodeURIComponent(id)}/settings`}>
          Settings
        </a>
        <Reconnect accountId={id} />
      </div>
      {health.lastError !== undefined && health.status !== 'healthy' && <p role="alert">{health.lastError}</p>}
      <Worth id={id} />
      <div class="account-page">
        <div>
          <OrderCards accountId={id} />
          <section class="card account">
            <header>
              <h2>Positions</h2>
            </header>
            <Positions account={account} />
          </section>
          <section class="card">
            <h2>Working orders</h2>
            <WorkingOrders id={id} cancel={setCancelled} />
          </section>
        </div>
        <div>
          <OrderForm account={account} />
          {simulated && <PaperPrices id={id} />}
        </div>
        <div>
          <Ledger id={id} />
        </div>
      </div>
      {cancelled !== undefined && (
        <OwnOrder account={account} operation={{ action: 'cancelOrder', orderId: cancelled }} close={() => setCancelled(undefined)} />
      )}
    </>
  );
}

function Worth({ id }: { id: string }) {
  return (
    <Answer of={useWorth(id)}>
      {({ netLiquidation, totalCashValue, unrealizedPnL, realizedPnL, baseCurrency }) => (
        <div class="account-worth">
          <p class="figure">
            {money(netLiquidation)} <small>{baseCurrency}</small>
          </p>
          <p class="quiet">
            {money(totalCashValue, baseCurrency)} in cash · <Change amount={unrealizedPnL} /> open gains
            {realizedPnL !== undefined && Number(realizedPnL) !== 0 && (
              <>
                {' '}
                · <Change amount={realizedPnL} /> realised
              </>
            )}
          </p>
        </div>
      )}
    </Answer>
  );
}

function WorkingOrders({ id, cancel }: { id: string; cancel: (orderId: string) => void }) {
  const { data: holdings } = usePositions(id);
  const sellsTooMuch = (order: ShownOrder): boolean => {
    const position = holdings && positionOf(holdings.positions, order.contract);
    const rest = position?.side === 'long' ? position.quantity : '0';
    return holdings !== undefined && ordersOutliving([order], { contract: order.contract, action: 'SELL', rest }).length > 0;
  };
  return (
    <Answer of={useWorkingOrders(id)}>
      {({ orders }) =>
        orders.length === 0 ? (
          <p class="quiet">No order is known to wait at the broker.</p>
        ) : (
          <ul class="list">
            {orders.map((order) => (
              <li key={order.orderId} class="row">
                <span>
                  {orderInWords(order, wordFormats())}
                  {sellsTooMuch(order) && <span class="needs"> · sells more than you hold</span>}
                </span>
                <button type="button" onClick={() => cancel(order.orderId)}>
                  Cancel
                </button>
              </li>
            ))}
          </ul>
        )
      }
    </Answer>
  );
}
