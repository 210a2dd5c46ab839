import type { ComponentChildren } from 'preact';
import { plainWords, type RemediesHere } from '@corvask/base/plain-words.ts';

interface ForeignWordsProps extends RemediesHere {
  /** As another program gave it. */
  text: string;
  /** Whose words they are: "the agent". */
  of: string;
  /** What has happened, as far as the page knows it by itself. */
  children?: ComponentChildren;
}

/** Says in the owner's words what another program has told. What is known by its own words only stays folded below a plain sentence. */
export function ForeignWords({ text, of, children, ...here }: ForeignWordsProps) {
  const words = plainWords(text, here);
  if (words !== undefined) return <>{words}</>;
  return (
    <>
      {children}
      {text.trim() !== '' && (
        <details class="foreign">
          <summary>What {of} says</summary>
          <span>{text}</span>
        </details>
      )}
    </>
  );
}
