// Parts of the interface that are fetched when they are first shown.
import type { ComponentType, JSX } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { LoadingOutline } from './answer.tsx';
import { Button } from './button.tsx';

/** Shows what `load` gives once it is there. After an update of the system it may be gone: then the page has to be loaded anew. */
export function lazyComponent<P extends object>(load: () => Promise<ComponentType<P>>): ComponentType<P> {
  let Loaded: ComponentType<P> | undefined;
  return function Later(props: P): JSX.Element | null {
    const [state, setState] = useState<'waiting' | 'there' | 'gone'>(Loaded ? 'there' : 'waiting');
    useEffect(() => {
      if (Loaded) return;
      const fetch = async () => {
        Loaded = await load();
        setState('there');
      };
      fetch().catch(() => setState('gone'));
    }, []);
    if (Loaded) return <Loaded {...props} />;
    if (state === 'waiting') return <LoadingOutline />;
    return (
      <p role="alert">
        Brivora was updated since this page was opened. <Button onClick={() => location.reload()}>Load it anew</Button>
      </p>
    );
  };
}
