// Tables in Markdown, and how they are shown where a chat has none.
import { plainOf, readInline } from './telegram-markdown.ts';

const maxColumns = 20;
/** A longer cell is not cut, but no other one is made as wide. */
const widestPadding = 30;

export const cellsOf = (row: string): string[] =>
  row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim().replaceAll('\\|', '|'));

/** Whether a table begins with these two lines. */
export const isTable = (header: string, rule = ''): boolean =>
  header.includes('|') && rule.includes('-') && cellsOf(rule).every((cell) => /^:?-+:?$/.test(cell));

/** On a phone a row of signs breaks over several lines: as code, with its columns below each other, it can be read. */
export function withTablesAsCode(markdown: string): string {
  const lines = markdown.split('\n');
  const shown: string[] = [];
  let isCode = false;
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? '';
    if (line.trimStart().startsWith('```')) isCode = !isCode;
    if (isCode || !isTable(line, lines[at + 1])) {
      shown.push(line);
      continue;
    }
    const first = at;
    while (lines[at + 1]?.includes('|')) at += 1;
    shown.push('```', ...alignedRows(lines.slice(first, at + 1)), '```');
  }
  return shown.join('\n');
}

function alignedRows([header = '', rule = '', ...body]: string[]): string[] {
  const isRight = cellsOf(rule).map((cell) => cell.endsWith(':'));
  const rows = [header, ...body].map((row) => cellsOf(row).map((cell) => plainOf(readInline(cell)).replaceAll('`', "'")));
  if (isRight.length > maxColumns) return [header, ...body].map((row) => row.replaceAll('`', "'"));
  const widths = isRight.map((_, column) => Math.min(widestPadding, Math.max(...rows.map((row) => row[column]?.length ?? 0))));
  return rows.map((row) =>
    row
      .map((cell, column) => (isRight[column] ? cell.padStart(widths[column] ?? 0) : cell.padEnd(widths[column] ?? 0)))
      .join('  ')
      .trimEnd(),
  );
}
