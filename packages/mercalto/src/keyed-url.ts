const hubMark = 'hub:';

export type QueryValues = Readonly<Record<string, string | number | undefined>>;

/** An address with the values that there are. */
export function urlWith(address: string, query: QueryValues): URL {
  const url = new URL(address);
  for (const [name, value] of Object.entries(query)) if (value !== undefined) url.searchParams.set(name, String(value));
  return url;
}

/** An address that wants a key. A data hub may stand in for the key: then it serves the same paths below one of its own. */
export function keyedUrl(key: string, bases: { own: string; hub: string }, path: string, query: QueryValues): URL {
  const hub = hubOf(key);
  const address = hub === undefined ? bases.own + path : `${hub}/${bases.hub}${path}`;
  return urlWith(address, { ...query, api_key: hub === undefined ? key : undefined });
}

/** The hub that a credential names. */
export const hubOf = (key = ''): string | undefined =>
  key.startsWith(hubMark) ? key.slice(hubMark.length).replace(/\/+$/, '') : undefined;
