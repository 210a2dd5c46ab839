import { createContext, type ComponentChildren, type JSX } from 'preact';
import { useContext } from 'preact/hooks';
import { desktop } from './desktop-bridge.ts';
import { workspaceHref } from './workspaces/workspace-queries.ts';

interface FileProps {
  path: string;
  /** Where the file itself is served. */
  href: string;
  /** Its name, unless that is its path. */
  children?: ComponentChildren;
}

/** Whether the page can show the file as it is. */
export const isPicture = (path: string): boolean => /\.(png|jpe?g|gif|webp)$/i.test(path);

/** Leads to the file as it is. The desktop window has no other page to show it in, and saves it. */
export const OriginalFileLink = ({ path, href, children = path }: FileProps): JSX.Element => (
  <a href={href} target="_blank" rel="noreferrer" {...(desktop().windowChrome && { download: path.split('/').at(-1) })}>
    {children}
  </a>
);

/** Shows a file beside what leads to it. Says whether there was room. */
export const ShowBeside = createContext<(path: string) => boolean>(() => false);

/** Opens a file of a workspace beside the text, or on the page of the workspace's files. */
export function FileLink({ workspace, path, href, children = path }: FileProps & { workspace: string }): JSX.Element {
  const showBeside = useContext(ShowBeside);
  if (!/\.md$/i.test(path)) {
    return (
      <OriginalFileLink path={path} href={href}>
        {children}
      </OriginalFileLink>
    );
  }
  const dir = path.split('/').slice(0, -1).join('/');
  return (
    <a
      href={`${workspaceHref(workspace)}?${new URLSearchParams({ dir, file: path })}`}
      onClick={(event) => {
        if (event.ctrlKey || event.metaKey || event.shiftKey || !showBeside(path)) return;
        event.preventDefault();
        event.stopPropagation(); // nor does the page change
      }}
    >
      {children}
    </a>
  );
}
