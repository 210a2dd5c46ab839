import type { ComponentChildren } from 'preact';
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

/** One of a card of lines. */
export const Line = ({ icon, isTrouble = false, mark, title, href, about, children }: LineProps) => (
  <li>
    {icon === undefined ? (
      mark
    ) : (
      <span class={isTrouble ? 'needs' : undefined}>
        <Icon name={icon} />
      </span>
    )}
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
