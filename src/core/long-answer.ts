import { turn } from '@corvask/base/turns.ts';

/** A piece is sent once it has so many characters. */
const PIECE_CHARS = 64 << 10;
/** Lists in an answer lie no deeper. */
const LEVELS = 3;

/** An answer in JSON that may hold many megabytes. It is written bit by bit, so that others have their turn. */
export function longAnswer(value: object): Response {
  const pieces = longJson(value);
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { value: piece } = await pieces.next();
      if (piece) controller.enqueue(piece);
      else controller.close();
    },
  });
  return new Response(body, { headers: { 'content-type': 'application/json' } });
}

/** The JSON of a value that does not change meanwhile. */
export async function* longJson(value: object): AsyncGenerator<Uint8Array> {
  let piece = '';
  for (const text of jsonOf(value, LEVELS)) {
    piece += text;
    await turn();
    if (piece.length < PIECE_CHARS) continue;
    yield Buffer.from(piece);
    piece = '';
  }
  if (piece !== '') yield Buffer.from(piece);
}

function* jsonOf(value: unknown, levels: number): Generator<string> {
  if (levels === 0 || typeof value !== 'object' || value === null) {
    yield JSON.stringify(value) ?? 'null';
    return;
  }
  const isList = Array.isArray(value);
  let before = isList ? '[' : '{';
  for (const [name, member] of Object.entries(value)) {
    if (member === undefined && !isList) continue;
    yield isList ? before : `${before}${JSON.stringify(name)}:`;
    yield* jsonOf(member, levels - 1);
    before = ',';
  }
  yield `${before === ',' ? '' : before}${isList ? ']' : '}'}`;
}
