import { useState } from 'preact/hooks';
import { Button } from './button.tsx';
import { desktop, type DesktopBridge } from './desktop-bridge.ts';
import { useWindowValue } from './window-value.ts';

/** What concerns the desktop window itself. There is none in a browser, nor where the companion is switched off. */
export function ApplicationMenu() {
  const { companion } = desktop();
  return companion ? <PetMenu companion={companion} /> : null;
}

function PetMenu({ companion }: { companion: NonNullable<DesktopBridge['companion']> }) {
  const { data: isVisible } = useWindowValue(
    ['pet', 'visible'],
    () => companion.getVisible(),
    (listener) => companion.onVisibility(listener),
  );
  const [isOpen, setOpen] = useState(false);
  if (isVisible === undefined) return null;
  return (
    <>
      <Button class="bv-application-menu" popovertarget="application-menu" aria-haspopup="menu">
        Brivora
      </Button>
      <div
        id="application-menu"
        class="menu"
        role="menu"
        aria-label="Brivora"
        popover="auto"
        onToggle={({ newState }) => setOpen(newState === 'open')}
        onClick={(event) => event.currentTarget.hidePopover()}
      >
        {isOpen && (
          <Button role="menuitem" onClick={() => void companion.toggle()}>
            {isVisible ? 'Hide pet' : 'Show pet'}
          </Button>
        )}
      </div>
    </>
  );
}
