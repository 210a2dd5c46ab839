/** What all ways to write a name or symbol have in common: "BRK-B" is "BRK.B", and "^VIX" is "VIX". */
export const plainName = (text: string): string =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/['\u2019\p{M}]|=x$/gu, '')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

const legalForms =
  /( (inc|incorporated|corp|corporation|co|company|com|plc|public limited company|ltd|limited|llc|lp|sa|s a|a s|ag|aktiengesellschaft|reg|se|oyj|nv|spa|ab|asa|holdings?|group|new|usd|adr|ads|(class|cl) [a-c]|common (stock|shares)|ordinary shares|american depositary shares?))+$/;

/** No company has a longer name, and the time that patterns take may grow with its square. */
const maxNameLength = 200;

/** The part of a company's name by which people call it: "apple" for "Apple Inc." and "Apple Inc. Common Stock". */
export const shortName = (name: string): string =>
  plainName(
    name
      .slice(0, maxNameLength)
      .replace(/(?<!\ba)\/[a-z]+\/?$/i, '') // the country, but not of "A/S"
      .replace(/\b([a-z])\.(?=[a-z]\b)/gi, '$1'),
  )
    .replace(/^the /, '')
    .replace(legalForms, '');

/** A share and its class, as in "BRK.B", which others write "BRK B", "BRK/B" or "BRK-B". */
export const shareClass = /^([a-z]{1,4})[ ./-]([a-c])$/i;
