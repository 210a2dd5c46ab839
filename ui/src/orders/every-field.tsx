/** The whole record as it is, without numbers that were never set. */
export const everyField = (record: object): string =>
  JSON.stringify(record, (_, value: unknown) => ((typeof value === 'number' && value > 1e300) || value === '' ? undefined : value), 2);

/** Shows the fields that the card's wording leaves out. */
export const EveryField = ({ of }: { of: object }) => (
  <details>
    <summary>Every field</summary>
    <pre>{everyField(of)}</pre>
  </details>
);
