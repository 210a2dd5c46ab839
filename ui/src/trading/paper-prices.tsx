import { useQuery } from '@tanstack/preact-query';
import { useAction } from '../action.tsx';
import { Answer, Problem } from '../answer.tsx';
import { post } from '../api.ts';
import { DecimalField, enteredDecimal } from '../decimal-field.tsx';
import { Field } from '../fields.tsx';
import { formHandler } from '../form-handler.ts';
import { price as priceOf } from '../format.ts';
import { enteredText } from '../schema-fields.tsx';
import { accountPath, venuePath, venueQuery } from '../trading-queries.ts';

/** A paper account's prices are what the owner says they are. */
export function PaperPrices({ id }: { id: string }) {
  const venue = useQuery(venueQuery(id));
  const set = useAction(
    async (price: { nativeKey: string; price: string }) => {
      await post(`${venuePath(id)}/mark-price`, price);
      // Tells at once which orders the price has filled. They are looked at again by themselves.
      await post(`${accountPath(id)}/sync`, {}).catch(() => undefined);
    },
    ['trading'],
  );
  return (
    <section class="card">
      <h2>Prices on paper</h2>
      <Answer of={venue}>
        {({ markPrices }) =>
          markPrices.length === 0 ? (
            <p class="quiet">You have set no price yet. Until you do, everything costs the same on paper.</p>
          ) : (
            <ul class="list">
              {markPrices.map(({ nativeKey, price }) => (
                <li key={nativeKey} class="row">
                  {nativeKey}
                  <span>{priceOf(price)}</span>
                </li>
              ))}
            </ul>
          )
        }
      </Answer>
      <form
        class="line"
        onSubmit={formHandler((form) =>
          set.mutate({ nativeKey: enteredText(form, 'nativeKey').toUpperCase(), price: enteredDecimal(form, 'price') }),
        )}
      >
        <Field label="Instrument" name="nativeKey" required />
        <DecimalField name="price" label="New price" />
        <button disabled={set.isPending}>Set</button>
      </form>
      <Problem error={set.error} />
    </section>
  );
}
