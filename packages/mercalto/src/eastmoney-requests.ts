import { errorCode } from '@corvask/base/error-code.ts';
import { innermostCause } from '@corvask/base/innermost-cause.ts';
import type * as z from 'zod';
import { MarketDataError } from './market-data-error.ts';
import type { ProviderCall } from './provider.ts';

/** How long nothing is asked after a connection was closed. */
export const quietMs = 3 * 60_000;

export type AskEastmoney = <S extends z.ZodType>(
  call: ProviderCall,
  path: string,
  query: Record<string, string>,
  schema: S,
) => Promise<z.output<S>>;

/** Who asks too often is refused by closed connections, and by more of them when he goes on. */
export function eastmoneyRequests(): AskEastmoney {
  let closedAt = -Infinity;
  return async (call, url, query, schema) => {
    const sinceClosed = call.now() - closedAt;
    if (sinceClosed >= 0 && sinceClosed < quietMs) throw tooManyRequests();
    try {
      return await call.json(`${url}?${new URLSearchParams(query).toString()}`, schema);
    } catch (error) {
      if (!['ECONNRESET', 'UND_ERR_SOCKET'].includes(errorCode(innermostCause(error)) ?? '')) throw error;
      closedAt = call.now();
      throw tooManyRequests(error);
    }
  };
}
const tooManyRequests = (cause?: unknown) =>
  new MarketDataError('rate_limited', 'eastmoney has closed the connection, probably after too many requests: try again in some minutes', {
    cause,
  });
