/** The string `code` of a system or domain error, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  if (typeof error !== 'object' || error === null || !('code' in error)) return undefined;
  return typeof error.code === 'string' ? error.code : undefined;
}

/** The text to show for anything that was thrown. */
export function errorMessage(error: unknown): string {
  return error instanceof Error && error.message !== '' ? error.message : String(error);
}

/** The same with the name of the error before it, as the settings pages show what went wrong. */
export const errorText = (error: unknown): string => (error instanceof Error ? `${error.name}: ${error.message}` : String(error));

const codingErrors = [TypeError, ReferenceError, RangeError, SyntaxError];

/** What a process says when it cannot go on: a sentence for its owner, and for a fault in the code also where it is. */
export const fatalText = (error: unknown): string =>
  codingErrors.some((kind) => error instanceof kind) ? ((error as Error).stack ?? String(error)) : errorMessage(error);
