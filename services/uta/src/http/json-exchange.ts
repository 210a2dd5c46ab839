// How the trading API reads requests and writes answers.
import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { UNSET_DECIMAL } from '@corvask/ibkr/unset.ts';
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import type { Context } from 'hono';
import { HttpError, readJson } from '#src/core/http-error.ts';

/** Without the first digit, which a point may follow. */
const unsetDigits = UNSET_DECIMAL.toFixed().slice(1, 15);
/** In full or with an exponent: packs bring decimals with settings of their own. */
const unsetText = new RegExp(`^1(${unsetDigits}\\d{24}|\\.${unsetDigits}\\d*e\\+38)$`);

/** Answers with JSON in which decimals that were never set do not appear. */
export function answer(value: unknown, status = 200): Response {
  let text = JSON.stringify(value ?? null);
  if (text.includes(unsetDigits)) {
    text = JSON.stringify(value, (_, field: unknown) => (typeof field === 'string' && unsetText.test(field) ? undefined : field));
  }
  return new Response(text, { status, headers: { 'content-type': 'application/json' } });
}

export type Fields = Record<string, unknown>;

/** The fields of the request's JSON body. A body that holds none, or is no JSON, has no fields. */
export async function readFields(c: Context): Promise<Fields> {
  const body: unknown = await readJson(c).catch((error: unknown) => {
    if (error instanceof SyntaxError) return {};
    throw error;
  });
  return fieldsOf(body);
}

export const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});

/** The count that the query asks for; `defaultLimit` when it names none, or none that makes sense. */
export function limitOf(c: Context, defaultLimit: number): number {
  const limit = Number(c.req.query('limit'));
  return limit >= 1 ? limit : defaultLimit;
}

/** Answers with what `act` gives; its failure is answered with this status, and says so when trying again cannot help. */
export async function answerOrFail(status: number, act: () => unknown): Promise<Response> {
  try {
    return answer(await act());
  } catch (error) {
    throw new HttpError(status, errorMessage(error), permanenceOf(error));
  }
}

/** Tells the caller of a failure when trying again cannot help. */
export function permanenceOf(error: unknown): { code?: string; transient?: false } {
  const { code, permanent } = BrokerError.from(error);
  return permanent ? { code, transient: false } : {};
}
