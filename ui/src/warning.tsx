import type { ComponentChildren } from 'preact';
import { Icon } from './icon.tsx';

/** What the owner would regret to have missed. */
export const Warning = ({ children }: { children: ComponentChildren }) => (
  <div class="warning">
    <Icon name="warning" />
    <span>{children}</span>
  </div>
);
