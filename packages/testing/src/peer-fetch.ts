export interface PeerRequest {
  method: string;
  url: URL;
  headers: Headers;
  body: string;
  signal: AbortSignal | undefined;
}

/** A `fetch` that never leaves the process. `answer` gives a `Response`, or any other value for its JSON. */
export function peerFetch(answer: (request: PeerRequest) => unknown) {
  const requests: PeerRequest[] = [];
  const fetch: typeof globalThis.fetch = async (input, init) => {
    const request = {
      method: init?.method ?? 'GET',
      url: new URL(input instanceof Request ? input.url : input),
      headers: new Headers(init?.headers),
      body: typeof init?.body === 'string' ? init.body : '',
      signal: init?.signal ?? undefined,
    };
    requests.push(request);
    const answered = await answer(request);
    return answered instanceof Response ? answered : Response.json(answered);
  };
  return { fetch, requests };
}
