import type { ComponentChildren } from 'preact';
import { Button } from '../button.tsx';

interface NextProps {
  onClick: () => void;
  /** What the button does, for programs that go through the guide. */
  action?: 'continue' | 'add-credential' | 'open-account';
  disabled?: boolean;
  /** Other ways on. */
  beside?: ComponentChildren;
  children?: ComponentChildren;
}

/** The way on from a step. */
export const Next = ({ onClick, action = 'continue', disabled = false, beside, children = 'Continue' }: NextProps) => (
  <footer>
    {beside}
    <Button class="main" disabled={disabled} data-testid="first-run-guide-primary" data-onboarding-action={action} onClick={onClick}>
      {children}
    </Button>
  </footer>
);
