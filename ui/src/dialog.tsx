// Above the page: the browser's own dialog keeps the focus in it and closes with Escape.
import { render, type ComponentChildren, type JSX } from 'preact';
import { useEffect, useId, useRef } from 'preact/hooks';

interface DialogProps {
  title: string;
  onClose: () => void;
  children: ComponentChildren;
}

/** Open as long as it is rendered. */
export function Dialog({ title, onClose, children }: DialogProps): JSX.Element {
  const element = useRef<HTMLDialogElement>(null);
  const id = useId();
  useEffect(() => {
    const returnTo = document.activeElement;
    element.current?.showModal();
    return () => {
      if (returnTo instanceof HTMLElement) returnTo.focus();
    };
  }, []);
  return (
    <dialog ref={element} aria-labelledby={id} onClose={onClose}>
      <h2 id={id}>{title}</h2>
      {children}
    </dialog>
  );
}

/** Asks before something that cannot be taken back. */
export function confirmed({ title, text, yes }: { title: string; text: string; yes: string }): Promise<boolean> {
  const place = document.createElement('div');
  document.body.append(place);
  return new Promise((resolve) => {
    const answer = (word: boolean) => {
      render(null, place);
      place.remove();
      resolve(word);
    };
    render(
      <Dialog title={title} onClose={() => answer(false)}>
        <p>{text}</p>
        <footer>
          <button type="button" onClick={() => answer(false)}>
            Cancel
          </button>
          <button type="button" class="main" onClick={() => answer(true)}>
            {yes}
          </button>
        </footer>
      </Dialog>,
      place,
    );
  });
}
