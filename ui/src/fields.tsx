// What the owner fills in, chooses and switches, each with its name.
import type { ComponentChildren, InputHTMLAttributes, LooseInputHTMLAttributes, Ref, SelectHTMLAttributes } from 'preact';

interface OptionsProps {
  /** The values with their names. */
  of: readonly (readonly [value: string, name: ComponentChildren])[] | Readonly<Record<string, string>> | undefined;
  /** For a choice that the page doesn't follow. */
  selected?: unknown;
}

/** What a select or an input offers. */
export const Options = ({ of = [], selected }: OptionsProps) =>
  (Array.isArray(of) ? of : Object.entries(of)).map(([value, name]) => (
    <option key={value} value={value} {...(selected !== undefined && { selected: value === selected })}>
      {name}
    </option>
  ));

interface Named {
  label: ComponentChildren;
  /** Said below it. */
  children?: ComponentChildren;
}

interface FieldProps extends Named, Omit<LooseInputHTMLAttributes, 'label' | 'children'> {
  list?: string | undefined;
  ref?: Ref<HTMLInputElement>;
}

/** A line to type in. */
export const Field = ({ label, children, ...input }: FieldProps) => (
  <label>
    {label}
    <input autocomplete="off" {...(input as InputHTMLAttributes)} />
    {children && <span class="quiet">{children}</span>}
  </label>
);

interface SecretFieldProps extends Named, Pick<InputHTMLAttributes, 'name' | 'required' | 'placeholder' | 'defaultValue' | 'onInput'> {
  /** Whether one is stored, or what of it may be shown. It stays when the field is left empty. */
  stored: string | boolean | null | undefined;
  ref?: Ref<HTMLInputElement>;
}

/** The one field for a key or another secret that is kept. */
export const SecretField = ({ stored, required = false, placeholder = '', ...field }: SecretFieldProps) => (
  <Field
    type="password"
    required={required && !stored}
    placeholder={stored ? `Stored${stored === true ? '' : `: ${stored}`}. Enter another one to replace it.` : placeholder}
    {...field}
  />
);

interface SelectProps extends Named, OptionsProps, Pick<SelectHTMLAttributes, 'name' | 'value' | 'required' | 'disabled'> {
  /** What it means to choose none of them. */
  empty?: string | undefined;
  /** Follows each choice. Without it, the form is read in the end. */
  choose?: (value: string) => void;
}

export const Select = ({ label, of, selected, empty, choose, children, ...select }: SelectProps) => (
  <label>
    {label}
    <select {...select} onChange={choose && ((event) => choose(event.currentTarget.value))}>
      {empty !== undefined && <option value="">{empty}</option>}
      <Options of={of} selected={selected} />
    </select>
    {children && <span class="quiet">{children}</span>}
  </label>
);

type CheckProps = Pick<InputHTMLAttributes, 'name' | 'value' | 'required' | 'disabled' | 'checked' | 'defaultChecked'> & {
  label: ComponentChildren;
  /** One of several with the same name is a radio. */
  type?: 'radio' | 'checkbox';
  /** Follows each change, which counts at once. */
  turn?: (isOn: boolean) => void;
};

export const Check = ({ label, type = 'checkbox', turn, ...input }: CheckProps) => (
  <label class="check">
    <input type={type} {...input} onChange={turn && ((event) => turn(event.currentTarget.checked))} />
    {label}
  </label>
);
