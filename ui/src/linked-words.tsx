import type { JSX } from 'preact';

/** What texts call the places of the interface that they send the owner to. */
const places = { 'Settings, AI access': '/settings/ai' };
const named = new RegExp(`(${Object.keys(places).join('|')})`);

/** A sentence in which the names of places lead there. */
export const LinkedWords = ({ text }: { text: string }): JSX.Element => (
  <>
    {text.split(named).map((part) => {
      const href = Object.entries(places).find(([name]) => name === part)?.[1];
      return href === undefined ? part : <a href={href}>{part}</a>;
    })}
  </>
);
