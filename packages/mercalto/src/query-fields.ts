// Fields of queries. Callers may be programs, tools or web requests, so numbers come as texts too and an empty text means nothing.
import * as z from 'zod';

const emptyAsUndefined = <S extends z.ZodType>(schema: S) =>
  z.preprocess((value) => (value === '' || value === null ? undefined : value), schema);

export const text = z.string().trim().min(1);
export const optionalText = emptyAsUndefined(text.optional());
export const optionalDate = emptyAsUndefined(z.iso.date().optional());
export const periodQuery = z.object({ start_date: optionalDate, end_date: optionalDate });
export const symbolQuery = z.object({ symbol: text });
export const optionalCount = emptyAsUndefined(z.coerce.number().int().positive().optional());
export const optionalChoice = <const T extends readonly [string, ...string[]]>(choices: T) => emptyAsUndefined(z.enum(choices).optional());
/** For prices of an instrument. `intervals` names those that the source has. */
export const barsQueryOf = <I extends string>(intervals: Readonly<Record<I, unknown>>) =>
  symbolQuery.extend({ ...periodQuery.shape, interval: optionalChoice(Object.keys(intervals) as [I, ...I[]]) });
/** Texts between commas, or a list of them. */
export const texts = z.preprocess(
  (value) => (typeof value === 'string' ? value.split(',').map((part) => part.trim()) : value),
  z.array(text).min(1).max(100),
);
