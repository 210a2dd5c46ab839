import type { ComponentChildren, JSX } from 'preact';

/** Says what will appear here, and leads to the agents, who make it so. */
export const Empty = ({ children }: { children: ComponentChildren }): JSX.Element => (
  <>
    <p class="quiet">{children}</p>
    <a class="button" href="/chat">
      Ask an agent
    </a>
  </>
);
