import type { ComponentChildren } from 'preact';
import { decimalExample, readDecimal, editableDecimal } from './format.ts';

interface DecimalInputProps {
  name: string;
  /** The decimal text that stands there at first. */
  value?: string;
  required?: boolean;
  onRead?: (decimal: string | undefined) => void;
}

/** For a number in the format that the page shows. `enteredDecimal` reads it. */
export const DecimalInput = ({ name, value = '', required = true, onRead }: DecimalInputProps) => (
  <input
    name={name}
    defaultValue={value === '' ? '' : editableDecimal(value)}
    required={required}
    inputMode="decimal"
    autocomplete="off"
    onInput={({ currentTarget: field }) => {
      const decimal = readDecimal(field.value);
      field.setCustomValidity(field.value.trim() === '' || decimal !== undefined ? '' : decimalExample());
      onRead?.(decimal);
    }}
  />
);

export const DecimalField = ({ children, ...input }: DecimalInputProps & { children: ComponentChildren }) => (
  <label>
    <span>{children}</span>
    <DecimalInput {...input} />
  </label>
);

/** The decimal text of a `DecimalInput`, empty for an empty field. */
export function enteredDecimal(form: HTMLFormElement, name: string): string {
  const field = form.elements.namedItem(name);
  return field instanceof HTMLInputElement ? (readDecimal(field.value) ?? '') : '';
}
