const hubMark = 'hub:';

/** An address that wants a key. A data hub may stand in for the key: then it serves the same paths below one of its own. */
export function keyedUrl(
  key: string,
  bases: { own: string; hub: string },
  path: string,
  query: Readonly<Record<string, string | number | undefined>>,
): URL {
  const hub = hubOf(key);
  const url = new URL(hub === undefined ? bases.own + path : `${hub}/${bases.hub}${path}`);
  for (const [name, value] of Object.entries(query)) if (value !== undefined) url.searchParams.set(name, String(value));
  if (hub === undefined) url.searchParams.set('api_key', key);
  return url;
}

/** The hub that a credential names. */
export const hubOf = (key = ''): string | undefined =>
  key.startsWith(hubMark) ? key.slice(hubMark.length).replace(/\/+$/, '') : undefined;
