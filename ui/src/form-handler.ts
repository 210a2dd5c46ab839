import type { TargetedEvent } from 'preact';

/** For `onSubmit` of a form: the page handles it, and the browser does not leave the page. */
export const formHandler =
  (handle: (form: HTMLFormElement) => void) =>
  (event: TargetedEvent<HTMLFormElement>): void => {
    event.preventDefault();
    handle(event.currentTarget);
  };
