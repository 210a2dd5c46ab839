/** An error of ours that callers know by its `code`, never by its text. */
export class CodedError<Code extends string = string> extends Error {
  readonly code: Code;
  constructor(code: Code, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

/** The string `code` of a system or domain error, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  if (typeof error !== 'object' || error === null || !('code' in error)) return undefined;
  return typeof error.code === 'string' ? error.code : undefined;
}

/** For `catch`: this value where there is nothing at a path. Whatever else has failed is thrown. */
export const ifMissing =
  <T>(value: T) =>
  (error: unknown): T => {
    if (errorCode(error) === 'ENOENT') return value;
    throw error;
  };

/** What an action gives, or nothing when it fails, where the reason makes no difference. */
export function ifPossible<T>(action: () => T): T | undefined {
  try {
    return action();
  } catch {
    return undefined;
  }
}

/** Whether something works, for a question to which any failure is a no. */
export const succeeds = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

/** The text to show for anything that was thrown. A schema's own message is JSON, so its issues are told instead. */
export function errorMessage(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if (!('issues' in error && Array.isArray(error.issues))) return error.message || String(error);
  const issues = error.issues as { path: PropertyKey[]; message: string }[];
  return issues.map(({ path, message }) => (path.length > 0 ? `${path.join('.')}: ${message}` : message)).join('; ');
}

/** The same with the name of the error before it, as the settings pages show what went wrong. */
export const errorText = (error: unknown): string => (error instanceof Error ? `${error.name}: ${errorMessage(error)}` : String(error));

/** For logs: where it happened, when that is known. */
export const errorDetails = (error: unknown): string => (error instanceof Error ? (error.stack ?? error.message) : String(error));

const codingErrors = [TypeError, ReferenceError, RangeError, SyntaxError];

/** What a process says when it cannot go on: a sentence for its owner, and for a fault in the code also where it is. */
export const fatalText = (error: unknown): string =>
  codingErrors.some((kind) => error instanceof kind) ? ((error as Error).stack ?? String(error)) : errorMessage(error);
