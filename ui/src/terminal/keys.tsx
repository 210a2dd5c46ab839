import type { RefObject } from 'preact';
import { useState } from 'preact/hooks';
import type { TerminalScreen } from './screen.ts';
import { Button } from '../button.tsx';

const keys: [label: string, shown: string, key: string, keyCode: number, shiftKey?: boolean][] = [
  ['Esc', 'Esc', 'Escape', 27],
  ['Tab', 'Tab', 'Tab', 9],
  ['Shift and Tab', '⇧Tab', 'Tab', 9, true],
  ['Left', '←', 'ArrowLeft', 37],
  ['Up', '↑', 'ArrowUp', 38],
  ['Down', '↓', 'ArrowDown', 40],
  ['Right', '→', 'ArrowRight', 39],
];

/** The keys that the keyboard of a phone lacks. */
export function TerminalKeys({ screen }: { screen: RefObject<TerminalScreen | null> }) {
  const [isCtrlHeld, setIsCtrlHeld] = useState(false);
  const toggleCtrlKey = () => {
    screen.current?.holdCtrlKey(isCtrlHeld ? undefined : () => setIsCtrlHeld(false));
    setIsCtrlHeld(!isCtrlHeld);
  };
  return (
    // Touching a key must not take the focus from the terminal, or the keyboard closes.
    <div class="keys" role="group" aria-label="Keys" onPointerDown={(event) => event.preventDefault()}>
      <Button aria-pressed={isCtrlHeld} onClick={toggleCtrlKey}>
        Ctrl
      </Button>
      {keys.map(([label, sign, key, keyCode, shiftKey = false]) => (
        <Button key={label} aria-label={label} onClick={() => screen.current?.press(key, keyCode, { shiftKey })}>
          {sign}
        </Button>
      ))}
    </div>
  );
}
