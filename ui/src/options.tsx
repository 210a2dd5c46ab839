import type { ComponentChildren } from 'preact';

interface OptionsProps {
  of: readonly (readonly [value: string, name: ComponentChildren])[] | undefined;
  /** For a choice that the page doesn't follow. */
  selected?: unknown;
}

/** What a select or an input offers. */
export const Options = ({ of, selected }: OptionsProps) =>
  of?.map(([value, name]) => (
    <option key={value} value={value} {...(selected !== undefined && { selected: value === selected })}>
      {name}
    </option>
  ));
