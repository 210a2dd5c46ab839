// Agents point from their Markdown to live content: `[[reports/weekly.md]]` to a file of the workspace,
// `[[market/yfinance|AAPL/1d]]` to a chart. `[[no-reply]]` asks that an automated answer stay silent. Code is left alone.

export const MARKET_INTERVALS = ['1m', '5m', '15m', '30m', '1h', '4h', '1d', '1w'] as const;
export type MarketInterval = (typeof MARKET_INTERVALS)[number];
/** How many bars a chart shows. */
export const MARKET_REFERENCE_COUNT = 300;

/** `start` and `end` enclose the brackets in the text. */
export interface ContentReference {
  path: string;
  start: number;
  end: number;
}

interface ContentReferences {
  references: ContentReference[];
  silent: boolean;
}

const marketPrefix = 'market/';

/** What a path such as "market/ccxt|BTC/USDT/1h" asks for, undefined when it asks for no chart. */
export function parseMarketReference(path: string): { barId: string; interval: MarketInterval } | undefined {
  const end = path.lastIndexOf('/');
  const interval = MARKET_INTERVALS.find((known) => known === path.slice(end + 1));
  const barId = path.slice(marketPrefix.length, end);
  if (!path.startsWith(marketPrefix) || interval === undefined || barId.length > 512) return undefined;
  return /^[^|\s[\]?#\\]+\|[^\s[\]?#\\]+$/.test(barId) ? { barId, interval } : undefined;
}

/** Whether a path has the form of a workspace file. It may still lead out of the workspace by a link: check that when opening it. */
export const isFileReference = (path: string): boolean =>
  !path.startsWith(marketPrefix) &&
  !path.startsWith('/') &&
  // oxlint-disable-next-line no-control-regex
  !/[:|#?\\\0\r\n[\]]/.test(path) &&
  (path.includes('/') || /\.[a-z0-9]{1,16}$/i.test(path)) &&
  !path.split('/').includes('..');

/**
 * Finds the references of a text, repeats included. Any agent can write a text that is made to be slow to read, so it is
 * passed over once: nothing is looked for that is not known to be there, and no place is looked at again and again.
 */
export function parseContentReferences(text: string): ContentReferences {
  const result: ContentReferences = { references: [], silent: false };
  const code = codeEndFinder(text);
  const openings = /`+|~{3,}|\\\[\[|\[\[/g;
  const closings = /[\]\r\n]/g;
  let closing = -1;
  for (let opening = openings.exec(text); opening !== null; opening = openings.exec(text)) {
    const { index: start, 0: mark } = opening;
    if (mark.startsWith('\\')) continue;
    if (mark !== '[[') {
      openings.lastIndex = code.endOf(start, mark);
      continue;
    }
    if (closing < start + 2) {
      closings.lastIndex = start + 2;
      closing = closings.exec(text)?.index ?? text.length;
    }
    if (closing === start + 2 || !text.startsWith(']]', closing)) {
      openings.lastIndex = start + 1;
      continue;
    }
    const end = closing + 2;
    const path = text.slice(start + 2, closing).trim();
    if (path === 'no-reply') result.silent = true;
    else if (isFileReference(path) || parseMarketReference(path) !== undefined) result.references.push({ path, start, end });
    openings.lastIndex = end;
  }
  return result;
}

interface BacktickRun {
  start: number;
  length: number;
  next: BacktickRun | undefined;
  /** The length of the longest run after this one. */
  longestAfter: number;
}

/** Tells where the code ends that a run of backticks or tildes opens; to be asked from the front to the back. */
function codeEndFinder(text: string) {
  const lastBreak = text.lastIndexOf('\n');
  let run = backtickRuns(text);

  /** A block ends with the line that begins with the same run, else with the text. */
  const blockEnd = (start: number, fence: string): number => {
    let lineBreak = text.indexOf('\n', start + fence.length);
    do lineBreak = text.indexOf('\n', lineBreak + 1);
    while (lineBreak !== -1 && !text.startsWith(fence, lineBreak + 1));
    const end = lineBreak === -1 ? -1 : text.indexOf('\n', lineBreak + 1);
    return end === -1 ? text.length : end + 1;
  };

  /** A span is closed by as many backticks as open it: by those of a later run, or one half of a run by the other. */
  const spanEnd = (start: number, { length }: string): number => {
    while (run !== undefined && run.start + run.length <= start) run = run.next;
    const half = Math.floor(length / 2);
    const ticks = Math.min(length, run?.longestAfter ?? 0);
    if (ticks <= half) return start + Math.max(1, 2 * half);
    let partner = run?.next;
    while (partner !== undefined && partner.length < ticks) partner = partner.next;
    return (partner?.start ?? start) + ticks;
  };

  return {
    endOf(start: number, mark: string): number {
      if (mark.length >= 3 && lastBreak >= start + mark.length) return blockEnd(start, mark);
      return mark.startsWith('`') ? spanEnd(start, mark) : start + mark.length;
    },
  };
}

function backtickRuns(text: string): BacktickRun | undefined {
  let first: BacktickRun | undefined;
  for (let last = text.lastIndexOf('`'); last !== -1;) {
    let start = last;
    while (text[start - 1] === '`') start -= 1;
    const longestAfter = first === undefined ? 0 : Math.max(first.length, first.longestAfter);
    first = { start, length: last + 1 - start, next: first, longestAfter };
    last = start === 0 ? -1 : text.lastIndexOf('`', start - 1);
  }
  return first;
}

/** The files that an Inbox entry refers to, each once, with the revision it had when the entry was written. */
export function inboxFiles({ body, fileRevisions = {} }: { body: string; fileRevisions?: Record<string, string> | undefined }) {
  const paths = new Set(parseContentReferences(body).references.map(({ path }) => path));
  return [...paths].filter(isFileReference).map((path): { path: string; revision?: string } => {
    const revision = Object.hasOwn(fileRevisions, path) ? fileRevisions[path] : undefined;
    return revision === undefined ? { path } : { path, revision };
  });
}
