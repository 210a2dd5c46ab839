type Env = Record<string, string | undefined>;

const names = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'] as const;
/** The kinds of proxy in the rules of a system and in addresses, as Node knows them. It ends at its start over any other. */
const schemes: Record<string, string> = {
  proxy: 'http',
  http: 'http',
  https: 'https',
  socks: 'socks5',
  socks5: 'socks5',
  socks5h: 'socks5',
};

/**
 * The variables that make a child process use a proxy; none when it is to connect directly. A proxy that the environment
 * names wins over `rules`, a list such as "PROXY host:port; DIRECT" of which the first entry counts. Each variable comes in both
 * spellings, since programs differ in which of them they read first; one that holds no address is unset.
 */
export function proxyEnvFromRules(rules: string, env: Env, warn: (line: string) => void = console.warn): Env {
  const valueOf = (name: string) => env[name.toLowerCase()]?.trim() || env[name]?.trim() || undefined;
  const proxies: Record<string, string | undefined> = {};
  for (const name of names) {
    const value = valueOf(name);
    if (value === undefined) continue;
    proxies[name] = proxyAddress(value);
    if (proxies[name] === undefined) warn(`${name} is no address of a proxy that can be used: ${withoutLogin(value)}`);
  }
  if (Object.keys(proxies).length === 0) {
    const [kind = '', address = ''] = (rules.split(';')[0] ?? '').trim().split(/\s+/);
    if (address === '') return {};
    proxies['ALL_PROXY'] = proxyAddress(`${kind}://${address}`);
    if (proxies['ALL_PROXY'] === undefined) warn(`[guardian] the system's proxy cannot be used: ${kind} ${address}`);
  }
  // Node looks at these two only.
  const { ALL_PROXY: all } = proxies;
  const { HTTP_PROXY = all, HTTPS_PROXY = all } = proxies;
  const isUsed = [HTTP_PROXY, HTTPS_PROXY].some((proxy) => proxy !== undefined);
  // The processes of this machine talk to each other directly.
  const direct = [valueOf('NO_PROXY'), 'localhost', '127.0.0.1', '::1'].filter((entry) => entry !== undefined);
  const variables = { ...proxies, HTTP_PROXY, HTTPS_PROXY, ...(isUsed && { NO_PROXY: direct.join(',') }) };
  return {
    ...Object.fromEntries(
      Object.entries(variables).flatMap(([name, value]) => [name, name.toLowerCase()].map((spelling) => [spelling, value])),
    ),
    ...(isUsed && { NODE_USE_ENV_PROXY: '1' }),
  };
}

/** The address as Node takes it: people leave out "http://", and write logins as they are. */
function proxyAddress(text: string): string | undefined {
  const [, kind = 'http', login, host = ''] = /^(?:([^:/]*):\/\/)?(?:(.*)@)?([^@]*)$/s.exec(text) ?? [];
  const scheme = schemes[kind.toLowerCase()];
  if (scheme === undefined || host === '') return undefined;
  const address = `${scheme}://${login === undefined ? '' : `${encodedLogin(login)}@`}${host}`;
  return URL.canParse(address) ? address : undefined;
}

/** What is encoded already stays as it is. */
const encodedLogin = (login: string): string =>
  login.toWellFormed().replace(/%(?![\da-f]{2})|[^\w%:.~!$&'()*+,;=-]/giu, encodeURIComponent);

const withoutLogin = (text: string): string => text.replace(/^([a-z][a-z\d+.-]*:\/\/)?.*@/is, '$1***@');
