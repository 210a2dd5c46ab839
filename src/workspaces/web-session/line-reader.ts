const LINE_FEED = 0x0a;
/** Far above any transcript that an agent sends as one line, and far below the longest text there can be. */
const MAX_LINE_BYTES = 64 << 20;

export interface LineReaderOptions {
  onLine: (line: string) => void;
  /** Told once of a line that is skipped. */
  onTooLong: () => void;
  maxBytes?: number;
}

/**
 * Puts lines together again, however the output was cut. Only a line feed ends one: JSON may hold what else ends a line
 * elsewhere. Each byte is looked at once, so that a long line costs no more than many short ones.
 */
export function lineReader({ onLine, onTooLong, maxBytes = MAX_LINE_BYTES }: LineReaderOptions): (chunk: Buffer) => void {
  let pieces: Buffer[] = [];
  let length = 0;
  const appendPiece = (piece: Buffer) => {
    if (length <= maxBytes && length + piece.length > maxBytes) {
      pieces = [];
      onTooLong();
    }
    length += piece.length;
    if (length <= maxBytes) pieces.push(piece);
  };
  return (chunk) => {
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end !== -1; end = chunk.indexOf(LINE_FEED, start)) {
      appendPiece(chunk.subarray(start, end));
      const line = length <= maxBytes ? Buffer.concat(pieces).toString() : undefined;
      pieces = [];
      length = 0;
      start = end + 1;
      if (line !== undefined) onLine(line);
    }
    if (start < chunk.length) appendPiece(chunk.subarray(start));
  };
}
