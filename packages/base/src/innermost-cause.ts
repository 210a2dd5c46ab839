import { errorMessage } from './error-code.ts';

const maxDepth = 8;

/** What a failed request really met: the errors around it only say that it has failed, and that in up to three sentences. */
export function innermostCause(error: unknown): unknown {
  let cause = error;
  for (let depth = 0; depth < maxDepth && cause instanceof Error && cause.cause !== undefined; depth += 1) cause = cause.cause;
  return errorMessage(cause).startsWith('Proxy response (407)') ? new Error('the proxy wants a login') : cause;
}
