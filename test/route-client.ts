// For tests: calls a router as the web API serves it, without a port.
import { Hono } from 'hono';
import { errorHandler } from '#src/core/http-error.ts';

/** A body that is a text is sent as it stands, any other as JSON. Gives the status and the parsed answer. */
export function routeClient(router: Hono) {
  const app = new Hono().onError(errorHandler('web')).route('/', router);
  return async (method: string, path: string, body?: unknown): Promise<[status: number, answer: unknown]> => {
    const text = typeof body === 'string' ? body : JSON.stringify(body);
    const response = await app.request(path, { method, ...(body !== undefined && { body: text }) });
    return [response.status, await response.json()];
  };
}
