// The fields of a form that the server describes as JSON Schema, and what the owner has entered in them.
import type { JSX } from 'preact';
import { useId } from 'preact/hooks';
import { DecimalInput, enteredDecimal } from './decimal-field.tsx';
import { Options } from './options.tsx';
import { readableName } from './readable-name.ts';
import { SecretInput } from './secret-input.tsx';

/** As much of it as the server's forms use. */
export interface FormSchema {
  properties?: Record<string, FieldSchema>;
  required?: string[];
}
interface FieldSchema {
  type?: string;
  title?: string;
  description?: string;
  enum?: unknown[];
  default?: unknown;
  /** Offered to choose from; anything else can be entered as well. */
  examples?: unknown[];
  readOnly?: boolean;
}

const isNumber = (type: string | undefined) => type === 'number' || type === 'integer';
/** Whether a field of this name holds a secret. */
export const isSecret = (name: string) => /key|secret|password|token/i.test(name);

/** Whose money a broker's mode moves. */
const optionNames = new Map<unknown, string>([
  ['live', 'Real money'],
  ['paper', 'Paper money'],
  ['demo', 'Demo money'],
  ['testnet', 'Test money'],
]);

interface SchemaFieldsProps {
  schema: FormSchema;
  values?: Record<string, unknown>;
  /** Said below a field of what stands in it. */
  remarks?: Record<string, string | undefined>;
}

export function SchemaFields({ schema, values = {}, remarks = {} }: SchemaFieldsProps): JSX.Element {
  return (
    <>
      {editableFields(schema).map(([name, field]) => {
        const {
          type,
          title = name === 'mode' && field.enum?.includes('live') ? 'Money' : readableName(name),
          description = remarks[name],
          default: preset,
        } = field;
        const value = values[name] ?? preset;
        const required = schema.required?.includes(name) ?? false;
        if (type === 'boolean') {
          return (
            <label key={name} class="check">
              <input type="checkbox" name={name} defaultChecked={value === true} /> {title}
            </label>
          );
        }
        return (
          <label key={name}>
            {title}
            {field.enum ? (
              <select name={name}>
                <Options
                  of={field.enum.map((option) => [String(option), optionNames.get(option) ?? String(option)])}
                  selected={String(value)}
                />
              </select>
            ) : (
              <TextFieldInput name={name} field={field} value={value} required={required && preset === undefined} />
            )}
            {description !== undefined && <span class="quiet">{description}</span>}
          </label>
        );
      })}
    </>
  );
}

/** For a field that is typed in: a text, a number or a secret. */
function TextFieldInput({ name, field, value, required }: { name: string; field: FieldSchema; value: unknown; required: boolean }) {
  const list = useId();
  if (isSecret(name)) return <SecretInput name={name} required={required} stored={typeof value === 'string' && value} />;
  const common = {
    name,
    required,
    autocomplete: 'off',
    defaultValue: typeof value === 'string' || typeof value === 'number' ? value : '',
  } as const;
  if (isNumber(field.type)) return <DecimalInput name={name} required={required} value={String(common.defaultValue)} />;
  if (field.examples === undefined) return <input {...common} />;
  return (
    <>
      <input {...common} list={list} />
      <datalist id={list}>
        <Options of={field.examples.map((example) => [String(example), undefined])} />
      </datalist>
    </>
  );
}

const editableFields = ({ properties = {} }: FormSchema) => Object.entries(properties).filter(([, { readOnly }]) => !readOnly);

/** An empty field counts as left out, and keeps a secret that is stored, as does a field that isn't shown. */
export function enteredValues(schema: FormSchema, form: HTMLFormElement, stored: Record<string, unknown> = {}): Record<string, unknown> {
  const data = new FormData(form);
  return Object.fromEntries(
    Object.entries(schema.properties ?? {}).flatMap(([name, { type, readOnly }]): [string, unknown][] => {
      if (readOnly) return name in stored ? [[name, stored[name]]] : [];
      if (type === 'boolean') return [[name, data.has(name)]];
      const entered = isNumber(type) ? enteredDecimal(form, name) : enteredText(data, name);
      const text = entered === '' && isSecret(name) ? (stored[name] ?? '') : entered;
      return text === '' ? [] : [[name, text]];
    }),
  );
}

/** What stands in one field. */
export function enteredText(form: HTMLFormElement | FormData, name: string): string {
  const value = (form instanceof FormData ? form : new FormData(form)).get(name);
  return typeof value === 'string' ? value.trim() : '';
}
