import type { ComponentChildren } from 'preact';
import { Field } from './fields.tsx';
import { decimalExample, readDecimal, editableDecimal } from './format.ts';

interface DecimalFieldProps {
  name: string;
  label: ComponentChildren;
  /** The decimal text that stands there at first. */
  value?: string;
  required?: boolean;
  onRead?: (decimal: string | undefined) => void;
  /** Said below it. */
  children?: ComponentChildren;
}

/** For a number in the format that the page shows. `enteredDecimal` reads it. */
export const DecimalField = ({ label, value = '', required = true, onRead, ...field }: DecimalFieldProps) => (
  <Field
    {...field}
    label={<span>{label}</span>}
    defaultValue={value === '' ? '' : editableDecimal(value)}
    required={required}
    inputMode="decimal"
    onInput={({ currentTarget: input }) => {
      const decimal = readDecimal(input.value);
      input.setCustomValidity(input.value.trim() === '' || decimal !== undefined ? '' : decimalExample());
      onRead?.(decimal);
    }}
  />
);

/** The decimal text of a `DecimalField`, empty for an empty field. */
export function enteredDecimal(form: HTMLFormElement, name: string): string {
  const field = form.elements.namedItem(name);
  return field instanceof HTMLInputElement ? (readDecimal(field.value) ?? '') : '';
}
