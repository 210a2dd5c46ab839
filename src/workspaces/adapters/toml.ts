import { parse } from 'smol-toml';

/** A text as a TOML basic string. */
export const tomlString = (text: string): string =>
  // JSON escapes all that TOML wants escaped, but for this one character.
  JSON.stringify(text).replaceAll('\u007f', '\\u007f');

/** Throws when the text is no TOML. Whole numbers of any size keep their value. */
export const parseToml = (text: string): Record<string, unknown> => parse(text.replace(/^\ufeff/, ''), { integersAsBigInt: 'asNeeded' });
