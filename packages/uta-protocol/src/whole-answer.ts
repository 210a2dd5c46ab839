import { jsonValue } from '@corvask/base/json-value.ts';

/**
 * Gives a broker's answer only when it is whole, and fails as a lost connection does otherwise: an error page or half an answer would
 * read as an account without money, and says nothing about what became of an order. An answer of 4xx refuses whatever was asked, also
 * without a word, and so does one of 5xx that is known for a refusal.
 */
export async function wholeAnswer(response: Response, isRefusal: (answer: unknown) => boolean = () => false): Promise<Response> {
  const text = await response.text();
  const { status, statusText, headers } = response;
  const isInTrouble = (status >= 500 || status === 408) && !isRefusal(jsonValue(text));
  if (isInTrouble || (status < 400 && jsonValue(text) === undefined)) {
    throw new TypeError('fetch failed', {
      cause: new Error(`the broker answered ${`${status} ${statusText}`.trim()} without saying what it did`),
    });
  }
  return new Response(text, { status, statusText, headers });
}
