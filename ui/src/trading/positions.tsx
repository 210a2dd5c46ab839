import { instrumentWords } from '@corvask/uta-protocol/order-words.ts';
import { useState } from 'preact/hooks';
import { Answer } from '../answer.tsx';
import { gainOrLoss, money, number, price, percentage, wordFormats } from '../format.ts';
import { OwnOrder } from '../orders/own-order.tsx';
import { useWorth } from '../orders/situation.ts';
import { usePositions, type Account, type ShownPosition } from '../trading-queries.ts';
import { Change } from './change.tsx';

/** What an account holds, with its cash; each position can be ended. */
export function Positions({ account }: { account: Account }) {
  const { data: worth } = useWorth(account.id);
  /** It stands here, since the position that it ends disappears from the table. */
  const [ended, setEnded] = useState<ShownPosition['contract']>();
  return (
    <>
      <Answer of={usePositions(account.id)}>
        {({ positions }) => {
          if (positions.length === 0) {
            return <p class="quiet">No positions.{worth && ` ${money(worth.totalCashValue, worth.baseCurrency)} in cash.`}</p>;
          }
          const currencies = new Set([...positions.map(({ currency }) => currency), ...(worth ? [worth.baseCurrency] : [])]);
          const [only = ''] = currencies.size === 1 ? currencies : [];
          const shareOf = (value: string, currency: string) =>
            worth?.baseCurrency === currency && Number(worth.netLiquidation) > 0 ? Number(value) / Number(worth.netLiquidation) : undefined;
          return (
            <div class="scroll">
              <table class="holdings">
                <thead>
                  <tr>
                    <th scope="col">Position</th>
                    <th scope="col">Quantity</th>
                    <th scope="col">Price</th>
                    <th scope="col" class="wide">
                      Average cost
                    </th>
                    <th scope="col">Value{only && `, ${only}`}</th>
                    <th scope="col">Gain</th>
                    <th scope="col" class="wide">
                      Gain in %
                    </th>
                    <th scope="col" class="wide">
                      Share
                    </th>
                    <td>
                      <span class="hidden">Actions</span>
                    </td>
                  </tr>
                </thead>
                <tbody>
                  {positions.map((position) => (
                    <Row
                      key={position.contract.nerithId ?? position.contract.localSymbol}
                      position={position}
                      base={worth?.baseCurrency}
                      currency={only === '' ? position.currency : ''}
                      part={shareOf(position.marketValue, position.currency)}
                      end={() => setEnded(position.contract)}
                    />
                  ))}
                  {worth && (
                    <tr>
                      <th scope="row">Cash</th>
                      <td />
                      <td />
                      <td class="wide" />
                      <td>{money(worth.totalCashValue, only === '' ? worth.baseCurrency : '')}</td>
                      <td />
                      <td class="wide" />
                      <td class="wide">
                        <Share part={shareOf(worth.totalCashValue, worth.baseCurrency)} />
                      </td>
                      <td />
                    </tr>
                  )}
                </tbody>
              </table>
            </div>
          );
        }}
      </Answer>
      {ended && <OwnOrder account={account} operation={{ action: 'closePosition', contract: ended }} close={() => setEnded(undefined)} />}
    </>
  );
}

interface RowProps {
  position: ShownPosition;
  /** The account's own currency: what trades in another one is no plain share. */
  base: string | undefined;
  /** Empty where the table's head names the currency. */
  currency: string;
  part: number | undefined;
  end: () => void;
}

const plain = new Set(['', 'STK', 'FUND', 'CRYPTO']);

function Row({ position, base, currency, part, end }: RowProps) {
  const { contract, side, quantity, avgCost, marketPrice, marketValue, unrealizedPnL, priceStatus } = position;
  const isShort = side === 'short';
  const { name, detail } = instrumentWords(contract, wordFormats());
  const isPlain = plain.has(contract.secType) && (base === undefined || position.currency === base);
  const paid = Number(marketValue) + (isShort ? 1 : -1) * Number(unrealizedPnL);
  const gain = paid > 0 && Number(avgCost) > 0 ? Number(unrealizedPnL) / paid : undefined;
  return (
    <tr>
      <th scope="row">
        {name} {!isPlain && <span class="small quiet">{detail}</span>}
      </th>
      <td>{number(isShort ? `-${quantity}` : quantity)}</td>
      <td>
        {priceStatus === 'unknown' ? 'not known' : price(marketPrice)}
        {priceStatus === 'old' && <span class="small quiet"> last known</span>}
      </td>
      <td class="wide quiet">{price(avgCost)}</td>
      <td>{priceStatus !== 'unknown' && <b>{money(marketValue, currency)}</b>}</td>
      <td>{priceStatus !== 'unknown' && <Change amount={unrealizedPnL} currency={currency} />}</td>
      <td class="wide">
        {gain !== undefined && (
          <span class={gainOrLoss(unrealizedPnL).tone}>{`${gain > 0 ? '+' : ''}${percentage(gain)}`.replace('-', '−')}</span>
        )}
      </td>
      <td class="wide">
        <Share part={part} />
      </td>
      <td>
        <button type="button" onClick={end}>
          {isShort ? 'Buy back' : 'Sell all'}
        </button>
      </td>
    </tr>
  );
}

/** Of the whole account. */
function Share({ part }: { part: number | undefined }) {
  if (part === undefined) return null;
  return (
    <span class="share">
      <span aria-hidden="true">
        <i style={{ width: `${Math.min(100, Math.max(0, part * 100))}%` }} />
      </span>
      {percentage(part)}
    </span>
  );
}
