import type { TradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import { Check, Select } from '../fields.tsx';
import { enteredText } from '../schema-fields.tsx';
import { intervalInWords } from '../issues/schedule-words.ts';
import { confirmReconnect, useTradingMode } from '../trading-queries.ts';
import { ordersStayNote } from '../trading/limits-note.tsx';
import { SectionForm } from './section-form.tsx';

const modes: Record<TradingMode, string> = {
  lite: 'Off: no broker is connected',
  readonly: 'Only look: nothing is ordered',
  pro: 'On: as each account allows',
};
const modeNames = Object.entries(modes) as [TradingMode, string][];
const exchanges = { binance: 'Binance', okx: 'OKX', bybit: 'Bybit' } as const;

const intervals = ['5m', '15m', '30m', '1h', '4h', '1d'];

/** How often something is done by itself, also as the owner wrote it into the file. */
const HowOften = ({ title, value }: { title: string; value: string }) => (
  <Select
    label={title}
    name="every"
    empty="Never"
    of={[...new Set([...intervals, ...(value === '' ? [] : [value])])].map((every) => [every, `Every ${intervalInWords(every)}`])}
    selected={value}
  />
);

export function TradingSettings() {
  const { data: policy } = useTradingMode();
  return (
    <>
      <p>
        Keys, limits and permissions belong to <a href="/portfolio">each account</a>.
      </p>
      <section class="card">
        <h3>Mode</h3>
        <SectionForm
          name="trading"
          confirm={confirmReconnect}
          read={(form, { mode: _former, ...stored }) => {
            const mode = modeNames.find(([known]) => known === enteredText(form, 'mode'))?.[0];
            return {
              ...stored,
              ...(mode && { mode }),
              observeExternalOrdersEvery: enteredText(form, 'every') || 'off',
              keylessDataSources: (Object.keys(exchanges) as (keyof typeof exchanges)[]).filter((exchange) => form.has(exchange)),
            };
          }}
        >
          {({ mode, observeExternalOrdersEvery: every, keylessDataSources }) => (
            <>
              {/* There is no way back to the first choice: the system would follow only from its next start. */}
              <Select
                label="Trading"
                name="mode"
                empty={mode === undefined ? 'By itself: with the first account' : undefined}
                of={modeNames}
                selected={mode}
              >
                {policy?.envLocked ? `The environment that Brivora was started in fixes it: ${modes[policy.mode]}.` : ordersStayNote}
              </Select>
              <HowOften title="Look for orders that were placed elsewhere" value={every === 'off' ? '' : every} />
              <fieldset>
                <legend>Prices from exchanges without an account</legend>
                {Object.entries(exchanges).map(([id, name]) => (
                  <Check key={id} name={id} defaultChecked={keylessDataSources.some((source) => source === id)} label={name} />
                ))}
              </fieldset>
            </>
          )}
        </SectionForm>
      </section>
      <section class="card">
        <h3>Worth of the accounts over time</h3>
        <SectionForm
          name="snapshot"
          confirm={confirmReconnect}
          read={(form, { every }) => ({ enabled: enteredText(form, 'every') !== '', every: enteredText(form, 'every') || every })}
        >
          {({ enabled, every }) => <HowOften title="Write it down" value={enabled ? every : ''} />}
        </SectionForm>
      </section>
    </>
  );
}
