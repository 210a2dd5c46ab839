import { errorCode, errorMessage } from '@corvask/base/error-code.ts';

/** What to say of a request to a venue that got no answer. Only a refused connection proves that nothing was ordered. */
export const lostAnswerMessage = (error: unknown): string =>
  errorCode(error) === 'ECONNREFUSED'
    ? errorMessage(error)
    : `${errorMessage(error)} — outcome unknown: check open orders before placing this again`;
