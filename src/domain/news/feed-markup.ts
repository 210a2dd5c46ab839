// Feeds are read tolerantly, as text rather than as XML: half of them are broken somewhere. Every search goes on from where
// the last one ended, so that a hostile feed takes no longer than a long one.

/** No article comes near, even with its pictures in it. It is read in one step. */
const MAX_ITEM_CHARS = 1_000_000;

/** The text of each item or entry, tags included; the beginning of one that is too long. */
export function* feedItems(document: string): Generator<string> {
  const start = /<(?:item|entry)(?=[\s>])/gi;
  const end = /<\/(?:item|entry)\s{0,9}>/gi;
  for (let opened = start.exec(document); opened !== null; opened = start.exec(document)) {
    end.lastIndex = start.lastIndex;
    const closed = end.exec(document);
    if (closed === null) break;
    yield document.slice(opened.index, Math.min(closed.index, opened.index + MAX_ITEM_CHARS));
    start.lastIndex = end.lastIndex;
  }
}

/** The inner text of the first element of that name, null without one. One that is a single CDATA section goes first, and needs no decoding. */
export function elementText(markup: string, name: string): { text: string; literal: boolean } | null {
  const closing = new RegExp(`</${name}\\s{0,9}>`, 'gi');
  let first: string | undefined;
  let sectionsEnd = true;
  for (let tag = nextTag(markup, name, 0); tag !== undefined; tag = nextTag(markup, name, closing.lastIndex)) {
    closing.lastIndex = tag.end;
    if (tag.text.endsWith('/>')) continue;
    const section = /\s{0,999}<!\[CDATA\[/y;
    section.lastIndex = tag.end;
    const isSection = section.test(markup);
    const cdataEnd: number = isSection && sectionsEnd ? markup.indexOf(']]>', section.lastIndex) : -1;
    sectionsEnd &&= !isSection || cdataEnd !== -1; // once no end lies ahead, none does further on
    if (cdataEnd !== -1) closing.lastIndex = cdataEnd;
    const closed = closing.exec(markup);
    if (closed === null) break;
    if (cdataEnd !== -1 && markup.slice(cdataEnd + 3, closed.index).trim() === '') {
      return { text: markup.slice(section.lastIndex, cdataEnd).trim(), literal: true };
    }
    first ??= markup.slice(tag.end, closed.index).trim();
  }
  return first === undefined ? null : { text: first, literal: false };
}

export function* startTags(markup: string, name: string): Generator<string> {
  for (let tag = nextTag(markup, name, 0); tag !== undefined; tag = nextTag(markup, name, tag.end)) yield tag.text;
}

function nextTag(markup: string, name: string, from: number): { text: string; end: number } | undefined {
  const start = new RegExp(`<${name}(?=[\\s/>])`, 'gi');
  start.lastIndex = from;
  const found = start.exec(markup);
  const end = found === null ? -1 : markup.indexOf('>', found.index);
  return found === null || end === -1 ? undefined : { text: markup.slice(found.index, end + 1), end: end + 1 };
}

/** A quoted attribute as it is written. */
export function attributeOf(tag: string, name: string): string | undefined {
  const [, double, single] = new RegExp(`\\s${name}=(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag) ?? [];
  return double ?? single;
}

/** A "<" before a blank or a digit is one of the text, as in "EPS < 1.00". */
export function withoutTags(markup: string): string {
  let text = '';
  let done = 0;
  for (let open = markup.indexOf('<'); open !== -1; open = markup.indexOf('<', Math.max(done, open + 1))) {
    const close = markup.indexOf('>', open);
    if (close === -1) break;
    if (/[\s\d>]/.test(markup.charAt(open + 1))) continue;
    text += markup.slice(done, open);
    done = close + 1;
  }
  return text + markup.slice(done);
}

const namedEntities: Readonly<Record<string, string>> = { '&lt;': '<', '&gt;': '>', '&quot;': '"', '&apos;': "'" };

/** "&amp;" goes first, so that text which a feed has escaped twice comes out whole. What names no character stays as written. */
export const decodeXmlEntities = (text: string): string =>
  text
    .replaceAll('&amp;', '&')
    .replace(/&(?:lt|gt|quot|apos);/g, (entity) => namedEntities[entity] ?? entity)
    .replace(/&#(\d{1,9});/g, (entity, digits: string) => characterOf(Number(digits)) ?? entity)
    .replace(/&#x([\da-f]{1,8});/gi, (entity, digits: string) => characterOf(Number.parseInt(digits, 16)) ?? entity);

const characterOf = (code: number): string | undefined => (code > 0 && code <= 0x10_ffff ? String.fromCodePoint(code) : undefined);
