import { orderInWords } from '@corvask/uta-protocol/order-words.ts';
import { useState } from 'preact/hooks';
import { Answer } from '../answer.tsx';
import { money, wordFormats } from '../format.ts';
import { OrderCards } from '../orders/order-cards.tsx';
import { OwnOrder, type OwnOrderProps } from '../orders/own-order.tsx';
import { useWorkingOrders, useWorth } from '../orders/situation.ts';
import { useAccounts, type Account } from '../trading-queries.ts';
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
        {(known) => {
          const account = known.find((candidate) => candidate.id === id);
          if (account) return <Details account={account} />;
          return (
            <IdleAccounts id={id} running={[]}>
              <p role="alert">There is no account {id}.</p>
            </IdleAccounts>
          );
        }}
      </Answer>
    </>
  );
}

function Details({ account }: { account: Account }) {
  const { id, health, simulated } = account;
  /** An order of the owner's own. It stands here, since what it ends disappears from its list. */
  const [asked, setAsked] = useState<OwnOrderProps['operation']>();
  return (
    <>
      <div class="title">
        <AccountTitle account={account} />
        <a class="button" href={`/portfolio/${encodeURIComponent(id)}/settings`}>
          Settings
        </a>
        <Reconnect accountId={id} />
      </div>
      {health.lastError !== undefined && health.status !== 'healthy' && <p role="alert">{health.lastError}</p>}
      <OrderCards accountId={id} />
      <Worth id={id} />
      <section class="card">
        <h2>Positions</h2>
        <Positions
          account={account}
          more={({ contract, side }) => (
            <button type="button" onClick={() => setAsked({ action: 'closePosition', contract })}>
              {side === 'short' ? 'Buy back' : 'Sell all'}
            </button>
          )}
        />
      </section>
      <section class="card">
        <h2>Working orders</h2>
        <WorkingOrders id={id} cancel={(orderId) => setAsked({ action: 'cancelOrder', orderId })} />
      </section>
      <OrderForm account={account} />
      {simulated && <PaperPrices id={id} />}
      <Ledger id={id} />
      {asked && <OwnOrder account={account} operation={asked} close={() => setAsked(undefined)} />}
    </>
  );
}

function Worth({ id }: { id: string }) {
  return (
    <Answer of={useWorth(id)}>
      {({ netLiquidation, totalCashValue, unrealizedPnL, baseCurrency }) => (
        <p class="figure">
          {money(netLiquidation, baseCurrency)} <span class="quiet">of it {money(totalCashValue, baseCurrency)} in cash, open gains</span>{' '}
          <Change amount={unrealizedPnL} currency={baseCurrency} />
        </p>
      )}
    </Answer>
  );
}

function WorkingOrders({ id, cancel }: { id: string; cancel: (orderId: string) => void }) {
  return (
    <Answer of={useWorkingOrders(id)}>
      {({ orders }) =>
        orders.length === 0 ? (
          <p class="quiet">No order waits at the broker.</p>
        ) : (
          <ul class="list">
            {orders.map((order) => (
              <li key={order.orderId} class="row">
                <span>{orderInWords(order, wordFormats())}</span>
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
