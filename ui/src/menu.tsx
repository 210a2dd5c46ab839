import type { ComponentChildren, JSX } from 'preact';
import { useId } from 'preact/hooks';
import { Button } from './button.tsx';

/** Buttons that are needed now and then, behind one. */
export function Menu({ label, children }: { label: string; children: ComponentChildren }): JSX.Element {
  const id = useId();
  return (
    <>
      <Button popovertarget={id}>{label}</Button>
      <div id={id} class="menu" popover="auto" onClick={(event) => event.currentTarget.hidePopover()}>
        {children}
      </div>
    </>
  );
}
