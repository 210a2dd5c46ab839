import type { ComponentChildren, JSX } from 'preact';
import { desktop } from './desktop-bridge.ts';

/** Leads out of the interface. The desktop window opens nothing but https, so that other addresses are shown there, to be copied. */
export function OutsideLink({ href, children }: { href: string; children: ComponentChildren }): JSX.Element {
  if (desktop().windowChrome && !/^https:/i.test(href)) {
    return (
      <span>
        {children} <span class="quiet">({href})</span>
      </span>
    );
  }
  return (
    <a href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}
