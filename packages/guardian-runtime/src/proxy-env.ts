type Env = Record<string, string | undefined>;

const names = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'];
const schemes: Record<string, string> = {
  PROXY: 'http',
  HTTP: 'http',
  HTTPS: 'https',
  SOCKS: 'socks5',
  SOCKS4: 'socks4',
  SOCKS5: 'socks5',
};

/**
 * The variables that make a child process use a proxy; none when it is to connect directly. A proxy that the environment
 * names wins over `rules`, a list such as "PROXY host:port; DIRECT" of which the first entry counts.
 */
export function proxyEnvFromRules(rules: string, env: Env): Record<string, string> {
  const valueOf = (name: string) => env[name] || env[name.toLowerCase()] || undefined;
  const proxies: Record<string, string> = {};
  for (const name of names) {
    const value = valueOf(name);
    if (value !== undefined) proxies[name] = value;
  }
  if (Object.keys(proxies).length === 0) {
    const [kind = '', address] = (rules.split(';')[0] ?? '').trim().split(/\s+/);
    const scheme = schemes[kind.toUpperCase()];
    if (scheme === undefined || address === undefined) return {};
    const url = `${scheme}://${address}`;
    if (scheme.startsWith('socks')) proxies['ALL_PROXY'] = url;
    else Object.assign(proxies, { HTTP_PROXY: url, HTTPS_PROXY: url });
  }
  // The processes of this machine talk to each other directly.
  const direct = [valueOf('NO_PROXY'), 'localhost', '127.0.0.1', '::1'].filter((entry) => entry !== undefined);
  return { ...proxies, NO_PROXY: direct.join(','), NODE_USE_ENV_PROXY: '1' };
}
