/*
 * Passes requests on to the trading service and streams its answers back, after checking them
 * against the trading mode. A request is first classed by whether it changes something at a venue.
 * That decides whether readonly mode refuses it, whether it has a time limit, and what may be said
 * when the connection fails. The status route is answered here from the policy and a probe, so it
 * works while the service is down.
 */
import { Readable } from 'node:stream';
import { errorMessage } from '@corvask/base/error-code.ts';
import { connectionHeaders } from '@corvask/base/forward-request.ts';
import { requestLoopback } from '@corvask/base/loopback-client.ts';
import { requestTo, wasServerKilled, type ServerAddress } from '@corvask/base/server-address.ts';
import { outcomeUnknownText } from '@corvask/uta-protocol/ledger.ts';
import { validUntilHeader, isVenueMutation, VALID_UNTIL_HEADER } from '@corvask/uta-protocol/venue-writes.ts';
import { Hono, type Context } from 'hono';
import { getPath } from 'hono/utils/url';
import { HttpError, readText } from '../../core/http-error.ts';
import { describeTradingMode, type TradingModePolicy } from '../../services/trading-mode.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import { probeUTA } from '../../services/uta-supervision.ts';

interface TradingProxyOptions {
  uta: ServerAddress;
  /**
   * Asked again for each request, so the routes need not be rebuilt when the mode changes.
   */
  getPolicy: () => Promise<TradingModePolicy>;
  /** How long the service may take to begin its answer. Requests to a venue take as long as they take. */
  timeoutMs?: number;
  /** How long it may take to say how it is. */
  probeMs?: number;
}

/**
 * Covers the time until the headers of the answer are there; the timer is cleared then, and the
 * body may take longer.
 */
const PROXY_TIMEOUT_MS = 30_000;
/** The only headers that are passed on: none of them identifies the caller. */
const PASSTHROUGH_HEADERS = [
  'accept',
  'accept-language',
  'content-type',
  'user-agent',
  'cache-control',
  'pragma',
  'x-request-id',
  VALID_UNTIL_HEADER,
];
const notReachableText = 'Trading does not answer at the moment. Nothing was sent to a broker.';

/** Hands the requests of the web interface to the trading service, as far as the trading mode allows them. */
export function createTradingProxyRoutes({ uta, getPolicy, timeoutMs = PROXY_TIMEOUT_MS, probeMs }: TradingProxyOptions) {
  // The status route has to stand before the wildcard, which would otherwise forward it.
  return new Hono()
    .get('/status', async (c) => c.json(await readStatus(uta, await getPolicy(), probeMs)))
    .all('*', async (c) => {
      // Parsing resolves the dots and separates the fragment, and getPath decodes the escapes:
      // wallet/x/../%70ush is checked as wallet/push. What is forwarded keeps its escapes.
      const url = new URL(c.req.url);
      // Checked in the form in which the service will read the path, however it was encoded.
      const changesVenue = isVenueMutation(c.req.method, getPath(new Request(url)));
      assertAllowed((await getPolicy()).mode, changesVenue);
      return forwardToTrading(c, uta, url.pathname + url.search, changesVenue, changesVenue ? undefined : timeoutMs);
    });
}

/**
 * Lite refuses everything with 503, readonly just the changes at a venue with 403. Called before
 * the body is read.
 */
function assertAllowed(mode: TradingModePolicy['mode'], changesVenue: boolean): void {
  const hint = describeTradingMode(mode);
  if (mode === 'lite') throw new HttpError(503, 'UTA disabled', { detail: 'Trading mode is lite', hint });
  if (mode !== 'readonly' || !changesVenue) return;
  const detail = 'Venue-mutating broker writes are disabled in readonly mode';
  throw new HttpError(403, 'Trading mode is readonly', { detail, hint });
}

async function forwardToTrading(
  c: Context,
  uta: ServerAddress,
  path: string,
  changesVenue: boolean,
  timeoutMs: number | undefined,
): Promise<Response> {
  const { method } = c.req;
  const body = method === 'GET' || method === 'HEAD' ? undefined : await readText(c);
  const { url, socketPath, headers: ownHeaders } = requestTo(uta, path);
  // A change at a venue carries a time until which it is valid, counted from now. Headers copied
  // below replace those of the same name.
  const headers: Record<string, string> = { ...ownHeaders, ...(changesVenue && validUntilHeader(Date.now())) };
  for (const name of PASSTHROUGH_HEADERS) {
    const value = c.req.header(name);
    if (value !== undefined) headers[name] = value;
  }
  const late = new AbortController();
  const timer =
    timeoutMs === undefined ? undefined : setTimeout(() => late.abort(new Error(`No answer within ${timeoutMs / 1000}s`)), timeoutMs);
  try {
    const answer = await requestLoopback(url, { method, headers, signal: late.signal, body, socketPath });
    const answerHeaders = new Headers();
    // The distinct form keeps repeated headers apart, so two cookies are not joined into one.
    // Headers that concern a single connection are left out.
    for (const [name, values = []] of Object.entries(answer.headersDistinct)) {
      if (connectionHeaders.includes(name)) continue;
      for (const value of values) answerHeaders.append(name, value);
    }
    const { statusCode: status = 502, statusMessage: statusText = '' } = answer;
    // A Response with status 204 or 304 must not have a body, or its constructor throws. The
    // unread answer is drained to free its connection.
    const empty = method === 'HEAD' || status === 204 || status === 304;
    if (empty) answer.resume();
    return new Response(empty ? null : Readable.toWeb(answer), { status, statusText, headers: answerHeaders });
  } catch (error) {
    const detail = errorMessage(late.signal.aborted ? late.signal.reason : error);
    // Having no time limit marks a change at a venue. If such a request may have been sent, its
    // outcome is unknown, and calling it failed could lead to a second order.
    if (timeoutMs !== undefined || wasNeverSent(error)) {
      const reason = late.signal.aborted ? 'timeout' : wasServerKilled(uta, error) ? 'stopped' : undefined;
      throw new HttpError(502, 'UTA unavailable', { detail, hint: notReachableText, ...(reason && { reason }) });
    }
    throw new HttpError(502, outcomeUnknownText, { detail, hint: 'The trading service stopped answering while it was at work.' });
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Lite mode returns before the probe, so the service is not contacted. Otherwise a body from the
 * probe means available, and its reason tells an unhealthy service from one that cannot be
 * reached.
 */
async function readStatus(uta: ServerAddress, { mode, source: modeSource, envLocked, hasUTAConfig }: TradingModePolicy, probeMs?: number) {
  const policy = { mode, modeSource, envLocked, hasUTAConfig };
  const unavailable = { available: false, state: 'unavailable', ...policy };
  if (mode === 'lite') return { ...unavailable, reason: 'lite_mode', hint: describeTradingMode(mode) };
  const { body, reason, detail } = await probeUTA(uta, probeMs);
  if (body !== undefined) {
    const { startedAt, utas } = body;
    return { available: true, state: 'available', ...policy, hint: describeTradingMode(mode), startedAt, utas };
  }
  const ill = reason === 'http_error' || reason === 'invalid_response';
  return { ...unavailable, reason, detail, hint: `Trading service is not ${ill ? 'healthy' : 'reachable'}.` };
}
