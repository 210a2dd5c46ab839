// What several records of the connector API have in common.
import * as z from 'zod';

/** A text of 1 to `max` UTF-16 units. */
export const text = (max: number) => z.string().min(1).max(max);
export const someText = z.string().min(1);
/** An instant in UTC as a clock gives it: "2030-01-01T00:00:00.000Z". */
export const instant = z.iso.datetime();
export const sha256 = z.string().regex(/^[0-9a-f]{64}$/, 'Expected a SHA-256 in lower-case hexadecimal digits');
