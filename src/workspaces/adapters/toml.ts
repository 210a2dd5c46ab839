import { isDeepStrictEqual } from 'node:util';
import { parse, type TomlTable } from 'smol-toml';

export const tomlString = (text: string): string =>
  // JSON escapes all that TOML wants escaped, but for this one character.
  JSON.stringify(text).replaceAll('\u007f', '\\u007f');

/** Throws when the text is no TOML. Whole numbers of any size keep their value. */
export const parseToml = (text: string): TomlTable => parse(text.replace(/^\ufeff/, ''), { integersAsBigInt: 'asNeeded' });

/**
 * Whether an edit of a TOML text, made on its lines, changed nothing but what `strip` takes out of both tables. False when one
 * of the texts is no TOML. Files are checked with it before they are written: lines alone cannot tell a key from the inside of
 * a longer value.
 */
export function isSameApartFrom(before: string, after: string, strip: (table: TomlTable) => void): boolean {
  try {
    const tables = [parseToml(before), parseToml(after)];
    tables.forEach(strip);
    return isDeepStrictEqual(tables[0], tables[1]);
  } catch {
    return false;
  }
}
