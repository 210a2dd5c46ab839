import { useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { patch } from '../api.ts';
import { useInterfacePreferences } from '../appearance.ts';
import { Options } from '../options.tsx';

const locales = [
  'en-US',
  'en-GB',
  'de-DE',
  'de-CH',
  'es-ES',
  'fr-FR',
  'it-IT',
  'ja-JP',
  'ko-KR',
  'nl-NL',
  'pl-PL',
  'pt-BR',
  'zh-CN',
  'zh-TW',
];
const names = new Intl.DisplayNames('en', { type: 'language' });

/** The texts are English; numbers and dates are written as the owner reads them best. */
export function LocaleChoice() {
  const { data } = useInterfacePreferences();
  const choose = useAction((locale: string) => patch('/preferences/interface', { locale: locale || null }), ['look']);
  const current = data?.locale ?? '';
  return (
    <>
      <label>
        Dates and numbers
        <select value={current} onChange={(event) => choose.mutate(event.currentTarget.value)}>
          <option value="">As this device has it</option>
          <Options of={[...new Set([...locales, ...(current === '' ? [] : [current])])].map((locale) => [locale, names.of(locale)])} />
        </select>
      </label>
      <Problem error={choose.error} />
    </>
  );
}
