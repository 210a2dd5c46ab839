import type { ComponentChildren } from 'preact';
import { useId, useState } from 'preact/hooks';
import { Icon, type IconName } from './icon.tsx';

export interface LineProps {
  icon?: IconName;
  /** Something is wrong. */
  isTrouble?: boolean;
  /** In the place of an icon. */
  mark?: ComponentChildren;
  title: ComponentChildren;
  href?: string | undefined;
  about?: ComponentChildren;
  /** What can be done about it. */
  children?: ComponentChildren;
}

const Mark = ({ icon, isTrouble = false, mark }: Pick<LineProps, 'icon' | 'isTrouble' | 'mark'>) =>
  icon === undefined ? (
    <>{mark}</>
  ) : (
    <span class={isTrouble ? 'needs' : undefined}>
      <Icon name={icon} />
    </span>
  );

/** One of a card of lines. */
export const Line = ({ title, href, about, children, ...mark }: LineProps) => (
  <li>
    <Mark {...mark} />
    <div>
      {href === undefined ? (
        <b>{title}</b>
      ) : (
        <a href={href}>
          <b>{title}</b>
        </a>
      )}
      {about && <span class="small quiet">{about}</span>}
    </div>
    {children}
  </li>
);

/** Its children are rendered only once it is open, since they may be long. */
export function ExpandableLine({ title, about, children, ...mark }: Omit<LineProps, 'href'>) {
  const [isOpen, setOpen] = useState(false);
  return (
    <li>
      <Mark {...mark} />
      <details onToggle={(event) => setOpen(event.currentTarget.open)}>
        <summary>
          <b>{title}</b>
          <span class="small quiet">{about}</span>
        </summary>
        {isOpen && children}
      </details>
    </li>
  );
}

interface LinesProps {
  title: ComponentChildren;
  /** At the right of the title. */
  note?: ComponentChildren;
  /** Buttons below the lines. */
  foot?: ComponentChildren;
  children: ComponentChildren;
}

/** A card of lines under its name. */
export function Lines({ title, note, foot, children }: LinesProps) {
  const id = useId();
  return (
    <section class="card" aria-labelledby={id}>
      <header>
        <h2 id={id}>{title}</h2>
        {note && <span class="right small quiet">{note}</span>}
      </header>
      <ul class="lines">{children}</ul>
      {foot && <footer>{foot}</footer>}
    </section>
  );
}
