import type { TargetedKeyboardEvent } from 'preact';
import { hasTouchScreen } from '../touch.ts';

/** For a field in which the owner writes to an agent: Enter sends, Shift and Enter begin a new line. */
export function sendOnEnter(event: TargetedKeyboardEvent<HTMLTextAreaElement>): void {
  // On a phone the key begins a new line.
  if (event.key !== 'Enter' || event.shiftKey || hasTouchScreen()) return;
  // The key that confirms a Chinese or Japanese word; Safari tells it by the number alone.
  if (event.isComposing || event.keyCode === 229) return;
  event.preventDefault();
  if (!event.currentTarget.readOnly) event.currentTarget.form?.requestSubmit();
}
