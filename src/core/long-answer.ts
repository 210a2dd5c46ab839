import { turn } from '@corvask/base/turns.ts';

/** A piece is sent once it has so many characters. */
const PIECE = 64 << 10;
/** Lists in an answer lie no deeper. */
const LEVELS = 3;

/** An answer in JSON that may hold many megabytes. It is written bit by bit, so that others have their turn. */
export function longAnswer(value: object): Response {
  const texts = jsonOf(value, LEVELS);
  const encoder = new TextEncoder();
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      let piece = '';
      while (piece.length < PIECE) {
        const { value: text, done } = texts.next();
        if (done) {
          if (piece !== '') controller.enqueue(encoder.encode(piece));
          controller.close();
          return;
        }
        piece += text;
        await turn();
      }
      controller.enqueue(encoder.encode(piece));
    },
  });
  return new Response(body, { headers: { 'content-type': 'application/json' } });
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
