/** Zones of feeds that the platform does not know by name. */
const offsets = new Map(
  Object.entries({
    BST: '+0100',
    CET: '+0100',
    CEST: '+0200',
    HKT: '+0800',
    SGT: '+0800',
    JST: '+0900',
    KST: '+0900',
    AEST: '+1000',
    AEDT: '+1100',
  }),
);

/**
 * The moment that a date names, NaN for none. Without a time zone, or with letters that name no known one, it is in UTC: the
 * zone of this machine has nothing to do with it, and a date that is lost would make old news look new.
 */
export function instantOf(text: string): Date {
  const written = text
    .trim()
    .replace(/\s{0,9}\([^()]{0,99}\)$/, '')
    .replace(/(?<=:\d\d)\s([A-Z]{3,4})$/, (zone, name: string) => offsets.get(name) ?? zone)
    .replace(/(?<=:[\d.]{2,12})\s?([+-]\d\d)$/, '$1:00') // hours alone
    .replace(/(?<=T[\d:.]{5,18})\sZ$/, 'Z');
  if (/^\d{4}-\d{2}-\d{2}$/.test(written)) return new Date(written);
  const hasZone = /[+-]\d{2}:?\d{2}$|[a-z]$/i.test(written) && !/[ap]m$/i.test(written);
  const date = new Date(hasZone ? written : `${written.replace(/(?<=\d)T(?=\d)/, ' ')} UTC`);
  return Number.isNaN(date.getTime()) ? new Date(written.replace(/\s?[a-z]{2,5}$/i, ' UTC')) : date;
}
