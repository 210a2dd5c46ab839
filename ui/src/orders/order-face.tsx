// What the owner reads before he decides. Every word about the order itself comes from the one wording that chat and agents have too.
import { cashWarning, limitWarning } from '@corvask/uta-protocol/order-money.ts';
import { orderInWords } from '@corvask/uta-protocol/order-words.ts';
import type { ComponentChildren } from 'preact';
import { money, price, quotedText, percentage, wordFormats } from '../format.ts';
import { Change } from '../trading/change.tsx';
import type { Account } from '../trading-queries.ts';
import { Warning } from '../warning.tsx';
import { useEffectOf, useWorth, type Effect, type Weighed } from './situation.ts';

interface OrderFaceProps {
  account: Account;
  weighed: readonly Weighed[];
  /** The id of the heading. */
  id: string;
  /** Why an agent wants it. */
  reason?: string | null;
}

export function OrderFace({ account, weighed, id, reason }: OrderFaceProps) {
  const effect = useEffectOf(account, weighed);
  const isComing = useWorth(account.id).isPending || weighed.some((one) => one.isComing);
  const [only] = weighed;
  const total = totalOf(weighed);
  const warnings = weighed.flatMap((one) => warningsOf(one)).concat(cashWarning(effect.cash, money) ?? []);
  return (
    <>
      <h2 class="deed" id={id}>
        {weighed.length === 1 && only ? (
          <>
            <span>
              {only.words.deed} <small>{only.words.order ?? only.words.price}</small>
            </span>
            <Amount of={only} />
          </>
        ) : (
          <>
            <span>{weighed.length} operations</span>
            {total && (
              <span>
                <small>{total.about} </small>
                {total.text}
              </span>
            )}
          </>
        )}
      </h2>
      {reason && <p class="why">{quotedText(reason)}</p>}
      {weighed.length === 1 && only ? (
        <Facts one={only} effect={effect} isComing={isComing} />
      ) : (
        <Operations weighed={weighed} effect={effect} />
      )}
      {[...new Set(warnings)].map((warning) => (
        <Warning key={warning}>{warning}</Warning>
      ))}
      {weighed.map(({ outliving, words }) =>
        outliving.length === 0 ? null : (
          <Warning key={words.deed}>
            This would go on without the position, and could open a new one:{' '}
            {outliving.map((order) => orderInWords(order, wordFormats())).join('; ')}.
          </Warning>
        ),
      )}
    </>
  );
}

/** Empty without a price; while the price is loading it keeps its place. */
function Amount({ of: { amount, bound, currency, isComing } }: { of: Weighed }) {
  if (amount === undefined) return isComing ? <span class="coming" /> : null;
  const text = money(String(amount), currency);
  return (
    <span>
      {bound === 'about' && <small>about </small>}
      {text}
      {bound !== 'about' && <small> {bound}</small>}
    </span>
  );
}

/** The sum of all purchases, or of all sales if there are none. Undefined for amounts in several currencies. */
export function totalOf(weighed: readonly Weighed[]): { about: string; text: string } | undefined {
  const bought = weighed.filter(({ side }) => side === 'BUY');
  const counted = bought.length > 0 ? bought : weighed.filter(({ side }) => side === 'SELL');
  const [first] = counted;
  if (first === undefined || counted.some(({ amount, currency }) => amount === undefined || currency !== first.currency)) return undefined;
  const sum = counted.reduce((total, { amount = 0 }) => total + amount, 0);
  return { about: counted.every(({ bound }) => bound === 'at most') ? 'up to' : 'about', text: money(String(sum), first.currency) };
}

const Fact = ({ name, text, more }: { name: string; text: ComponentChildren; more?: ComponentChildren }) => (
  <div>
    <dt>{name}</dt>
    <dd>
      {text}
      {more && <span class="small quiet">{more}</span>}
    </dd>
  </div>
);

/** The instrument's details, where name and currency don't say enough. */
const instrumentOf = ({ words: { instrument }, amount, isComing, currency }: Weighed): string =>
  (amount !== undefined || isComing) && instrument === `share, ${currency}` ? '' : instrument;

/** While facts are loading their place is kept, so that the buttons below don't move under the owner's hand. */
function Facts({ one, effect, isComing }: { one: Weighed; effect: Effect; isComing: boolean }) {
  const { operation, words, last, limit, currency, position, side, quantity } = one;
  const instrument = instrumentOf(one);
  const gain =
    side === 'SELL' && position?.side === 'long' && last !== undefined && quantity !== undefined
      ? (last - Number(position.avgCost)) * Math.min(quantity, Number(position.quantity)) * (Number(position.multiplier) || 1)
      : undefined;
  return (
    <dl class={`facts ${side === 'BUY' ? 'buys' : ''}`} aria-busy={isComing}>
      {last !== undefined && (
        <Fact
          name="Price now"
          text={`${price(String(last))} ${currency}`}
          more={limit !== undefined ? `your limit: ${price(String(limit))}` : position && `paid ${price(position.avgCost)}`}
        />
      )}
      {words.terms
        .filter((term) => !isIgnored(term))
        .map(({ name, text }) => (
          <Fact key={name} name={name} text={text} />
        ))}
      {operation.action === 'placeOrder' && side === 'BUY' && !operation.tpsl && (
        <Fact name="Stop loss" text="None" more="nothing sells by itself" />
      )}
      {gain !== undefined && (
        <Fact name={gain < 0 ? 'Loss taken' : 'Gain taken'} text={<Change amount={String(gain)} currency={currency} />} />
      )}
      {effect.cash && (
        <Fact
          name="Cash after it"
          text={money(String(effect.cash.after), effect.cash.currency)}
          more={`now ${money(String(effect.cash.now))}`}
        />
      )}
      {instrument && <Fact name="Instrument" text={instrument} />}
      {effect.share && side === 'BUY' && <Share of={effect.share} />}
    </dl>
  );
}

const width = (part: number) => `${Math.min(100, part * 100)}%`;

function Share({ of: { before, after, limit } }: { of: NonNullable<Effect['share']> }) {
  return (
    <div class="whole">
      <dt>Share of this account</dt>
      <dd class="small">
        <div class="room" aria-hidden="true">
          <i style={{ width: width(after) }} />
          <i class="held" style={{ width: width(Math.min(before, after)) }} />
          {limit !== undefined && <u style={{ left: width(limit) }} />}
        </div>
        <b>{before > 0.0005 ? `${percentage(before)} → ${percentage(after)}` : percentage(after)}</b>{' '}
        <span class={limit !== undefined && after > limit ? 'needs' : 'quiet'}>
          {limit === undefined
            ? 'after this order'
            : after > limit
              ? `over your limit of ${percentage(limit)}: this account will refuse it`
              : `after this order · your limit ${percentage(limit)}`}
        </span>
      </dd>
    </div>
  );
}

function Operations({ weighed, effect }: { weighed: readonly Weighed[]; effect: Effect }) {
  return (
    <>
      <ol class="operations">
        {weighed.map((one, index) => {
          const { deed, price: at, terms, order } = one.words;
          const rest = [at, ...terms.map(({ name, text }) => `${name} ${text}`), instrumentOf(one), order].filter(Boolean).join(' · ');
          return (
            <li key={index}>
              <span>
                <b>{deed}</b> <span class="quiet">{rest}</span>
              </span>
              <Amount of={one} />
            </li>
          );
        })}
      </ol>
      {effect.cash && (
        <dl class="facts">
          <Fact name="Cash after it" text={money(String(effect.cash.after), effect.cash.currency)} more="if all of it is filled" />
        </dl>
      )}
    </>
  );
}

/** A paper account says so of its exits. */
const isIgnored = ({ name }: { name: string }) => name === 'exits';

function warningsOf(one: Weighed): string[] {
  if (one.words.isIncomplete) return ['Not all of this is known: look at every field before you decide.'];
  if (one.words.terms.some(isIgnored)) return ['This account keeps no stop loss and no take profit.'];
  const warning = limitWarning(one, percentage);
  return warning === undefined ? [] : [warning];
}
