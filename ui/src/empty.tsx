import type { ComponentChildren, JSX } from 'preact';
import { ButtonLink } from './button.tsx';
import { Icon, type IconName } from './icon.tsx';

/** Says what will appear here, and leads to the agents, who make it so. */
export const Empty = ({ icon, children }: { icon: IconName; children: ComponentChildren }): JSX.Element => (
  <div class="card nothing empty">
    <Icon name={icon} />
    <p>{children}</p>
    <ButtonLink href="/chat">Ask an agent</ButtonLink>
  </div>
);
