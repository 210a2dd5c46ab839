import type { JSX, Ref } from 'preact';

interface SecretInputProps {
  name: string;
  /** Whether one is stored, or what of it may be shown. It stays when the field is left empty. */
  stored: string | boolean | null | undefined;
  required?: boolean;
  placeholder?: string | undefined;
  defaultValue?: string;
  onInput?: () => void;
  ref?: Ref<HTMLInputElement>;
}

/** The one field for a key or another secret that is kept. */
export const SecretInput = ({ stored, required = false, placeholder = '', ...input }: SecretInputProps): JSX.Element => (
  <input
    type="password"
    autocomplete="off"
    required={required && !stored}
    placeholder={stored ? `Stored${stored === true ? '' : `: ${stored}`}. Enter another one to replace it.` : placeholder}
    {...input}
  />
);
