import { createContext, Script } from 'node:vm';
import { errorCode } from './error-code.ts';

/** A pattern from outside whose search had to be ended: some take longer than the process lives, on a few letters. */
export class PatternTooSlowError extends Error {
  override name = 'PatternTooSlowError';
  readonly code = 'pattern_too_slow';
  constructor() {
    super('The pattern takes too long to search for. Use a simpler one, without repeats inside repeats.');
  }
}

// Only the platform's script runner can end a search that is stuck inside one match.
const script = new Script('search()');
const context = createContext({ search: undefined });

/**
 * Runs a search by a pattern that somebody else wrote, and gives what it gives. Throws `PatternTooSlowError` after `limitMs`,
 * which cuts the search off wherever it is. Put the whole search inside, not each text: the limit is for all of them.
 */
export function withPatternLimit<T>(search: () => T, limitMs = 100): T {
  context['search'] = search;
  try {
    return script.runInContext(context, { timeout: limitMs }) as T;
  } catch (error) {
    throw errorCode(error) === 'ERR_SCRIPT_EXECUTION_TIMEOUT' ? new PatternTooSlowError() : error;
  } finally {
    context['search'] = undefined;
  }
}
