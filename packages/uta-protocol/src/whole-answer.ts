import { jsonValue } from '@corvask/base/json-value.ts';
import { bodyUpTo } from '@corvask/base/response-body.ts';

/** Far more than all markets of an exchange. Three megabytes that are packed can be gigabytes, and would end the process. */
const maxMegabytes = 100;

const lostAnswer = (reason: string) => new TypeError('fetch failed', { cause: new Error(`the broker answered ${reason}`) });

/**
 * Gives a broker's answer only when it is whole, and fails as a lost connection does otherwise: an error page or half an answer would
 * read as an account without money, and says nothing about what became of an order. An answer of 4xx refuses whatever was asked, also
 * without a word, and so does one of 5xx that is known for a refusal.
 */
export async function wholeAnswer(response: Response, isRefusal: (answer: unknown) => boolean = () => false): Promise<Response> {
  const body = await bodyUpTo(maxMegabytes * 1_000_000, response);
  if (body === undefined) throw lostAnswer(`more than ${maxMegabytes} MB`);
  const text = new TextDecoder().decode(body);
  const { status, statusText, headers } = response;
  const isInTrouble = (status >= 500 || status === 408) && !isRefusal(jsonValue(text));
  if (isInTrouble || (status < 400 && jsonValue(text) === undefined)) {
    throw lostAnswer(`${`${status} ${statusText}`.trim()} without saying what it did`);
  }
  return new Response(text, { status, statusText, headers });
}
