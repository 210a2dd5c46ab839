import { useAction } from '../action.tsx';
import { Problem } from '../answer.tsx';
import { patch } from '../api.ts';
import { useInterfacePreferences } from '../appearance.ts';
import { Select } from '../fields.tsx';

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
      <Select
        label="Dates and numbers"
        value={current}
        choose={(value) => choose.mutate(value)}
        empty="As this device has it"
        of={[...new Set([...locales, ...(current === '' ? [] : [current])])].map((locale) => [locale, names.of(locale)])}
      />
      <Problem error={choose.error} />
    </>
  );
}
