import type { ComponentChildren } from 'preact';
import { Icon } from './icon.tsx';

interface WarningProps {
  /** For what comes while he reads: a screen reader says it at once. */
  role?: 'alert';
  children: ComponentChildren;
}

/** What the owner would regret to have missed. */
export const Warning = ({ role, children }: WarningProps) => (
  <div class="warning" role={role}>
    <Icon name="warning" />
    <span>{children}</span>
  </div>
);
