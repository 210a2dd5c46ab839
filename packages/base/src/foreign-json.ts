import { CodedError } from './error-code.ts';

/** More than any record, list or file of settings has. */
const MAX_VALUES = 100_000;

/** Short texts cannot hold so many. */
const minCountedLength = MAX_VALUES * 2;

export class TooManyValuesError extends CodedError<'too_many_values'> {
  override name = 'TooManyValuesError';
  constructor(maxValues: number) {
    super('too_many_values', `The JSON holds more than ${maxValues} values`);
  }
}

/**
 * Parses JSON that another program or person wrote. A few megabytes of "{},{}," take seconds and hundreds of megabytes, in one step that
 * nothing can call off; long texts within it cost nothing. So what it holds is counted first.
 */
export function parseForeignJson(json: string, maxValues: number = MAX_VALUES): unknown {
  if (json.length > minCountedLength && hasMoreValues(json, maxValues)) throw new TooManyValuesError(maxValues);
  return JSON.parse(json);
}

const [quote, backslash, comma, bracket, brace] = Array.from('"\\,[{', (mark) => mark.charCodeAt(0));

function hasMoreValues(json: string, maxValues: number): boolean {
  let values = 0;
  for (let at = 0; at < json.length; at += 1) {
    const mark = json.charCodeAt(at);
    if (mark === quote) at = endOfText(json, at + 1);
    else if (mark === comma || mark === bracket || mark === brace) values += 1;
    if (values > maxValues) return true;
  }
  return false;
}

/** Where the quote is that ends a text. */
function endOfText(json: string, start: number): number {
  for (let end = json.indexOf('"', start); end >= 0; end = json.indexOf('"', end + 1)) {
    let before = end - 1;
    while (before >= start && json.charCodeAt(before) === backslash) before -= 1;
    if ((end - before) % 2 === 1) return end;
  }
  return json.length;
}
