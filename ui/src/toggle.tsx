import type { ComponentChildren, JSX } from 'preact';

interface ToggleProps {
  isOn: boolean;
  disabled?: boolean;
  turn: (isOn: boolean) => void;
  children: ComponentChildren;
}

/** A box whose change counts at once, without a button that saves it. */
export const Toggle = ({ isOn, disabled = false, turn, children }: ToggleProps): JSX.Element => (
  <label class="check">
    <input type="checkbox" checked={isOn} disabled={disabled} onChange={(event) => turn(event.currentTarget.checked)} />
    {children}
  </label>
);
