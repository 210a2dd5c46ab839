const [open, between, close] = ['\n    ', ',\n    ', '\n  ]\n}'].map((part) => Buffer.from(part)) as [Buffer, Buffer, Buffer];

/**
 * Makes the text of a JSON file with one list, `name`, which comes after its other fields and is written whole after each change. Only new rows are turned into text, or
 * each write would take as long as all rows do. So a row that `isFinal` must not change any more; another one may take its place.
 */
export function jsonListSerializer<Row extends object>({
  name = 'records',
  isFinal = () => true,
  stored = (row) => row,
}: { name?: string; isFinal?: (row: Row) => boolean; stored?: (row: Row) => unknown } = {}): (
  rows: Iterable<Row>,
  fields?: object,
) => Buffer {
  const kept = new WeakMap<Row, Buffer>();
  const textOf = (row: Row): Buffer => {
    const text = kept.get(row) ?? Buffer.from(JSON.stringify(stored(row), null, 2).replaceAll('\n', '\n    '));
    if (isFinal(row)) kept.set(row, text);
    return text;
  };
  return (rows, fields = { version: 1 }) => {
    const start = Buffer.from(`${JSON.stringify(fields, null, 2).slice(0, -2)},\n  "${name}": [`);
    const parts = Array.from(rows, (row, index) => [index === 0 ? open : between, textOf(row)]).flat();
    return Buffer.concat([start, ...parts, parts.length === 0 ? Buffer.from(']\n}') : close]);
  };
}
