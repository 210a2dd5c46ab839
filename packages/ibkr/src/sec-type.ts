export const SEC_TYPES = [
  'STK',
  'OPT',
  'FUT',
  'FOP',
  'IND',
  'CASH',
  'BOND',
  'CMDTY',
  'WAR',
  'IOPT',
  'FUND',
  'BAG',
  'NEWS',
  'CFD',
  'CRYPTO',
  'CRYPTO_PERP',
] as const;
export type SecType = (typeof SEC_TYPES)[number];

/** Brings a security type that a person or an agent typed into the form that contracts carry. */
export const coerceSecType = (text: string): string =>
  text
    .trim()
    .toUpperCase()
    .replaceAll(/[\s-]+/g, '_');
