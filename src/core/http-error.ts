import type { HttpBindings } from '@hono/node-server';
import type { Context, ErrorHandler } from 'hono';
import * as z from 'zod';
import { errorCode, errorMessage, errorText } from '@corvask/base/error-code.ts';
import { membersOf } from '@corvask/base/is-record.ts';
import { parseForeignJson, TooManyValuesError } from '@corvask/base/foreign-json.ts';
import { isNestedTooDeeply, MAX_BODY_BYTES } from './size-limits.ts';
import { TooCostlyError } from './foreign-work.ts';

/** Thrown by a handler to answer `{error, ...details}` with this status. */
export class HttpError extends Error {
  override name = 'HttpError';
  readonly status: number;
  readonly details: Record<string, unknown>;
  constructor(status: number, error: string, details: Record<string, unknown> = {}) {
    super(error);
    this.status = status;
    this.details = details;
  }
}

/** The same with a sentence for the reader beside the word for programs. */
export const refusal = (status: number, error: string, message?: string): HttpError =>
  new HttpError(status, error, message === undefined ? {} : { message });

/** For what fails because of what was asked for. */
export function badRequest(error: unknown): never {
  throw error instanceof HttpError ? error : new HttpError(400, errorText(error));
}

/** The request's JSON body as it came. Throws a `SyntaxError` for anything else, and an `HttpError` when it is too much to take in. */
export const readJson = async (c: Context, maxBytes: number = MAX_BODY_BYTES): Promise<unknown> => parseJson(await readText(c, maxBytes));

/** The same for a body that may be left out: undefined when it is blank. */
export async function readOptionalJson(c: Context): Promise<unknown> {
  const text = await readText(c);
  return text.trim() === '' ? undefined : parseJson(text);
}

/** The members of the body; none when it is missing, no JSON or no object. */
export async function safeJson(c: Context): Promise<Record<string, unknown>> {
  try {
    return membersOf(await readJson(c));
  } catch (error) {
    if (error instanceof SyntaxError) return {};
    throw error;
  }
}

/** The same for a body that is passed on as it is. */
export async function readText(c: Context, maxBytes: number = MAX_BODY_BYTES): Promise<string> {
  const tooLarge = () => new HttpError(413, 'body_too_large', { message: `The request holds more than ${maxBytes >> 20} MB` });
  const length = c.req.header('content-length');
  if (Number(length) > maxBytes) throw tooLarge();
  if (length !== undefined || c.req.raw.body === null) return c.req.text();
  let text = '';
  const decoder = new TextDecoder();
  for await (const chunk of c.req.raw.body as unknown as AsyncIterable<Uint8Array>) {
    text += decoder.decode(chunk, { stream: true });
    if (text.length > maxBytes) throw tooLarge();
  }
  return text + decoder.decode();
}

function parseJson(text: string): unknown {
  const value = parseForeignJson(text);
  if (isNestedTooDeeply(value)) throw new HttpError(400, 'body_too_deep', { message: 'The request is nested too deeply' });
  return value;
}

/**
 * The request's JSON body, checked. Anything else is answered 400: with `invalid` when given, and `message` beside it; else a
 * body that is no JSON with "Invalid JSON" and one that does not fit with what is wrong with it.
 */
export async function readBody<S extends z.ZodType>(c: Context, schema: S, invalid?: string, message?: string): Promise<z.output<S>> {
  const details = message === undefined ? {} : { message };
  let body: unknown;
  try {
    body = await readJson(c);
  } catch (error) {
    if (error instanceof SyntaxError) throw new HttpError(400, invalid ?? 'Invalid JSON', details);
    throw error;
  }
  const parsed = schema.safeParse(body);
  if (!parsed.success) throw new HttpError(400, invalid ?? z.prettifyError(parsed.error), details);
  return parsed.data;
}

/**
 * A router's `onError`: gives each domain error, by its `code`, the status it is answered with, as `{error: code, message}`.
 * `unexpected` makes the answer to any other failure, where the router has one of its own.
 */
export const failures =
  (statuses: Readonly<Record<string, number>>, unexpected?: (error: Error, c: Context) => HttpError): ErrorHandler =>
  (error, c) => {
    const code = errorCode(error) ?? '';
    const known = Object.hasOwn(statuses, code) && new HttpError(statuses[code] ?? 500, code, { message: errorMessage(error) });
    const isTold = error instanceof HttpError || error instanceof TooCostlyError;
    return errorHandler('web')(known || (isTold ? error : (unexpected?.(error, c) ?? error)), c);
  };

/** A server's one `onError`: writes what its handlers throw. `source` heads the console line of an unexpected failure. */
export const errorHandler =
  (source: string): ErrorHandler =>
  (error, c) => {
    if (error === (c.env as Partial<HttpBindings> | undefined)?.incoming?.errored) return c.body(null, 400); // the caller has gone
    if (error instanceof HttpError) return Response.json({ error: error.message, ...error.details }, { status: error.status });
    if (error instanceof TooCostlyError) return Response.json({ error: error.code, message: error.message }, { status: 422 });
    if (error instanceof TooManyValuesError) return Response.json({ error: error.code, message: error.message }, { status: 413 });
    if (error instanceof SyntaxError) return Response.json({ error: 'Invalid JSON' }, { status: 400 });
    console.error(`${source}: unhandled error:`, error);
    return Response.json({ error: errorMessage(error) }, { status: 500 });
  };
