const [open, between, close] = ['\n    ', ',\n    ', '\n  ]\n}'].map((part) => Buffer.from(part)) as [Buffer, Buffer, Buffer];

/**
 * Makes the text of a JSON file with one list, `name`, which comes after its other fields and is written whole after each change. Only new rows
 * are turned into text, or each write would take as long as all rows do. So a row that `isFinal` must not change any more; another one may
 * take its place.
 */
export function jsonListSerializer<Row extends object>({
  name = 'records',
  isFinal,
}: {
  name?: string;
  isFinal: (row: Row) => boolean;
}): (rows: Iterable<Row>, fields?: object) => Buffer {
  const kept = new WeakMap<Row, Buffer>();
  const textOf = (row: Row): Buffer => {
    const text = kept.get(row) ?? Buffer.from(JSON.stringify(row, null, 2).replaceAll('\n', '\n    '));
    if (isFinal(row)) kept.set(row, text);
    return text;
  };
  const join = (rows: readonly Row[]): Buffer => Buffer.concat(rows.flatMap((row) => [between, textOf(row)]));
  /** The final rows at the beginning are most of the list, and stay in one piece. The oldest may be left out, and others follow. */
  let first: { rows: Row[]; text: Buffer } = { rows: [], text: Buffer.alloc(0) };
  function textOfFirst(rows: Row[]): Buffer {
    const gone = first.rows.indexOf(rows[0] as Row);
    const still = gone < 0 ? [] : first.rows.slice(gone);
    const isSame = still.length > 0 && still.length <= rows.length && still.every((row, index) => row === rows[index]);
    const goneBytes = first.rows.slice(0, gone).reduce((sum, row) => sum + between.length + textOf(row).length, 0);
    const text = isSame ? Buffer.concat([first.text.subarray(goneBytes), join(rows.slice(still.length))]) : join(rows);
    first = { rows, text };
    return text;
  }
  return (rows, fields = { version: 1 }) => {
    const all = [...rows];
    const notFinal = all.findIndex((row) => !isFinal(row));
    const count = notFinal < 0 ? all.length : notFinal;
    const texts = [textOfFirst(all.slice(0, count)), join(all.slice(count))];
    const start = Buffer.from(`${JSON.stringify(fields, null, 2).slice(0, -2)},\n  "${name}": [`);
    if (all.length === 0) return Buffer.concat([start, Buffer.from(']\n}')]);
    const [head = open, ...rest] = texts.filter(({ length }) => length > 0);
    return Buffer.concat([start, open, head.subarray(between.length), ...rest, close]);
  };
}
