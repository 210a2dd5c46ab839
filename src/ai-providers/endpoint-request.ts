// Requests to model endpoints. Each carries a key of the owner, so a redirect is refused: it could lead the key elsewhere.
import { bodyUpTo } from '@corvask/base/response-body.ts';
import { CodedError, errorMessage } from '@corvask/base/error-code.ts';
import { innermostCause } from '@corvask/base/innermost-cause.ts';

const MAX_ANSWER_BYTES = 8 * 1024 * 1024;

/** No usable answer came; the message says why in a sentence. */
export class EndpointRequestError extends CodedError<'invalid' | 'timeout' | 'unreachable' | 'redirect' | 'too_large'> {
  override name = 'EndpointRequestError';
  constructor(code: EndpointRequestError['code'], message: string, cause?: unknown) {
    super(code, message, { cause });
  }
}

export interface EndpointAnswer {
  status: number;
  ok: boolean;
  /** What the server says about the status. */
  statusText: string;
  text: string;
}

export interface EndpointRequest {
  headers: Record<string, string>;
  /** Sent as JSON with POST. */
  body?: unknown;
  /** Also covers the reading of the answer. */
  signal: AbortSignal;
}

export async function requestEndpoint(url: string | URL, { headers, body, signal }: EndpointRequest): Promise<EndpointAnswer> {
  let request: Request;
  try {
    request = new Request(url, {
      redirect: 'manual',
      signal,
      headers: body === undefined ? headers : { ...headers, 'content-type': 'application/json' },
      ...(body !== undefined && { method: 'POST', body: JSON.stringify(body) }),
    });
  } catch {
    // What was thrown may quote the key.
    throw new EndpointRequestError('invalid', 'The base URL or the key holds something that cannot be sent. Check both.');
  }
  try {
    const response = await fetch(request);
    if (response.status >= 300 && response.status < 400) {
      await response.body?.cancel();
      throw new EndpointRequestError('redirect', 'The endpoint redirects to another address, which is not followed. Check the base URL.');
    }
    return { status: response.status, ok: response.ok, statusText: response.statusText, text: await readLimited(response) };
  } catch (error) {
    if (error instanceof EndpointRequestError) throw error;
    if (signal.aborted) throw new EndpointRequestError('timeout', 'The endpoint did not answer in time.', error);
    throw new EndpointRequestError('unreachable', `Could not reach the endpoint: ${errorMessage(innermostCause(error))}`, error);
  }
}

async function readLimited(response: Response): Promise<string> {
  const body = await bodyUpTo(MAX_ANSWER_BYTES, response);
  if (body === undefined) throw new EndpointRequestError('too_large', 'The endpoint answered with more than 8 MB. Check the base URL.');
  return new TextDecoder().decode(body);
}
