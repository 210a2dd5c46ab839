import { isRecord } from '@corvask/base/is-record.ts';
import type { JSX } from 'preact';

const textOf = (value: unknown): string => (typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? ''));

/** Structured data, whole: texts as they are, so that their lines can be read. */
export function StructuredValue({ value }: { value: unknown }): JSX.Element | null {
  const fields = isRecord(value) ? Object.entries(value) : [];
  if (fields.length === 0) return isRecord(value) ? null : <pre>{textOf(value)}</pre>;
  return (
    <dl class="given">
      {fields.map(([name, field]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>
            <pre>{textOf(field)}</pre>
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** The first line of the first text in it, as a summary. */
export function firstLineOf(value: unknown): string {
  const first = isRecord(value) ? Object.values(value).find((field) => typeof field === 'string' && field.trim() !== '') : value;
  return typeof first === 'string' ? (first.trim().split('\n', 1)[0] ?? '').slice(0, 200) : '';
}
