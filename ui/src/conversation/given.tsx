import { isRecord } from '@corvask/base/is-record.ts';
import type { JSX } from 'preact';

const inText = (value: unknown): string => (typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? ''));

/** Structured data, whole: texts as they are, so that their lines can be read. */
export function Given({ value }: { value: unknown }): JSX.Element | null {
  const fields = isRecord(value) ? Object.entries(value) : [];
  if (fields.length === 0) return isRecord(value) ? null : <pre>{inText(value)}</pre>;
  return (
    <dl class="given">
      {fields.map(([name, field]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>
            <pre>{inText(field)}</pre>
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** What it is about, in one line. */
export function gistOf(value: unknown): string {
  const first = isRecord(value) ? Object.values(value).find((field) => typeof field === 'string' && field.trim() !== '') : value;
  return typeof first === 'string' ? (first.trim().split('\n', 1)[0] ?? '').slice(0, 200) : '';
}
