import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { refusal, type HttpError } from '../../core/http-error.ts';
import { CalledOffError } from '../../workspaces/issues/called-off.ts';
import { HeadlessCapacityError } from '../../workspaces/service/headless-places.ts';
import { HeadlessResumeError } from '../../workspaces/sessions/resume-claims.ts';
import { SessionAdmissionError } from '../../workspaces/sessions/launch-block.ts';

/** The answer when an agent could not be started. Each route has its own codes for "too many runs" and for unexpected errors. */
export function dispatchRefusal(error: unknown, words: { capacity: string; unexpected: string }): HttpError {
  const message = errorMessage(error);
  if (error instanceof HeadlessCapacityError) return refusal(429, words.capacity, message);
  if (error instanceof HeadlessResumeError && isFinal(error)) return refusal(409, `resume_${error.code}`, message);
  const isExpected = [HeadlessResumeError, SessionAdmissionError, CalledOffError].some((kind) => error instanceof kind);
  return isExpected ? refusal(409, errorCode(error) ?? '', message) : refusal(500, words.unexpected, message);
}

/** Whether no later try can succeed either. The other routes have the same codes for it. */
const isFinal = ({ code }: HeadlessResumeError): boolean => code === 'not_found' || code === 'retired' || code === 'deleted';
