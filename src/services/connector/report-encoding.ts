// Reports come from agents and programs of all sorts, and chat apps guess badly. So a report goes out as UTF-8 that says so,
// but only when its own encoding is beyond doubt: what is written back in it has to be the same bytes.
import { isUtf8 } from 'node:buffer';
import { analyse } from 'chardet';
import iconv from 'iconv-lite';

export type ReportText = { content: Buffer; encoding: string; confidence: number } | { warning: string };

const UTF8_BOM = Buffer.from([0xef, 0xbb, 0xbf]);
/** The longer marks first: one begins like another. */
const marks: readonly (readonly [encoding: string, mark: Buffer])[] = [
  ['UTF-32BE', Buffer.from([0, 0, 0xfe, 0xff])],
  ['UTF-32LE', Buffer.from([0xff, 0xfe, 0, 0])],
  ['UTF-8', UTF8_BOM],
  ['UTF-16BE', Buffer.from([0xfe, 0xff])],
  ['UTF-16LE', Buffer.from([0xff, 0xfe])],
];
const MIN_DETECTION_CONFIDENCE = 20;
/** No text holds more control characters than this share. */
const maxControls = 0.01;

/** The same text in UTF-8 with its mark, and what it was written in. */
export function normalizeConnectorTextAttachment(bytes: Buffer): ReportText {
  const marked = marks.find(([, mark]) => bytes.subarray(0, mark.length).equals(mark));
  if (marked !== undefined) {
    const [encoding, mark] = marked;
    const text = decode(bytes.subarray(mark.length), encoding);
    if (text !== undefined && isTextLike(text)) return utf8Of(text, encoding, 100);
    return { warning: `BOM declared ${encoding}, but the report bytes could not be decoded safely` };
  }
  if (!bytes.includes(0) && isUtf8(bytes)) return { content: Buffer.concat([UTF8_BOM, bytes]), encoding: 'UTF-8', confidence: 100 };
  for (const { name, confidence } of analyse(encodingSample(bytes))) {
    if (confidence < MIN_DETECTION_CONFIDENCE) break;
    if (name === 'ASCII' || name === 'UTF-8') continue;
    const text = decode(bytes, name);
    if (text !== undefined && isTextLike(text)) return utf8Of(text, name, confidence);
  }
  return { warning: 'Report attachment encoding could not be determined safely' };
}

/** Enough to tell an encoding by. Looking at a whole large file would block the process for half a second. */
const sampleBytes = 65_536;

/** The part in which the encodings differ begins with the first byte beyond ASCII; wide ones need it at an even place. */
function encodingSample(bytes: Buffer): Buffer {
  const start = Math.max(0, bytes.findIndex((byte) => byte > 127) - 1024) & ~3;
  return bytes.subarray(start, start + sampleBytes);
}

const utf8Of = (text: string, encoding: string, confidence: number): ReportText => ({
  content: Buffer.concat([UTF8_BOM, Buffer.from(text.replace(/^\uFEFF/, ''))]),
  encoding,
  confidence,
});

function decode(bytes: Buffer, encoding: string): string | undefined {
  if (!iconv.encodingExists(encoding)) return undefined;
  const text = iconv.decode(bytes, encoding, { stripBOM: false });
  return iconv.encode(text, encoding, { addBOM: false }).equals(bytes) ? text : undefined;
}

function isTextLike(text: string): boolean {
  let controls = 0;
  let points = 0;
  for (const character of text) {
    const point = character.codePointAt(0) ?? 0;
    points += 1;
    if ((point < 32 && point !== 9 && point !== 10 && point !== 13) || (point >= 127 && point < 160)) controls += 1;
  }
  return controls <= points * maxControls;
}
