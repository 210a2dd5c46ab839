// All clients of the chat platforms leave through the proxy that the environment names, each in the way it knows.
import { Agent as HttpAgent } from 'node:http';
import { Agent as HttpsAgent } from 'node:https';
import { Socket } from 'node:net';
import { TLSSocket } from 'node:tls';
import { CONNECTION_LATE } from '@corvask/base/never-sent.ts';
import type { Dispatcher } from 'undici';

type Env = Record<string, string | undefined>;

export interface ConnectorProxySettings {
  httpProxy?: string;
  httpsProxy?: string;
  /** The targets that are reached directly, as they were written. */
  noProxy?: string;
}

export interface ConnectorProxyTransport {
  active: boolean;
  /** The one that `fetch` and `WebSocket` use, for clients that take one. */
  dispatcher?: Dispatcher;
  /** For clients that take an agent for each address. */
  nodeFetchAgent?: (url: string | URL) => HttpAgent;
  /**
   * For messages, which must arrive once: each goes over a connection of its own. One that was kept can be dead without a sign, and then
   * nothing tells whether the message has arrived.
   */
  messageAgent: (url: string | URL) => HttpAgent;
  close: () => Promise<void>;
}

/** Less than any call may take, so that one that found no way is known as such. */
const connectLimitMs = 8000;

const freshAgents = (httpProxy?: string, httpsProxy?: string) => ({
  plain: endingLateConnections(new HttpAgent({ proxyEnv: { http_proxy: httpProxy } })),
  secure: endingLateConnections(new HttpsAgent({ proxyEnv: { https_proxy: httpsProxy } })),
});

function endingLateConnections<T extends HttpAgent>(agent: T): T {
  const connect = agent.createConnection.bind(agent);
  agent.createConnection = (...call) => {
    const connection = connect(...call);
    if (!(connection instanceof Socket)) return connection; // the proxy is being asked for a way
    const late = Object.assign(new Error(`no connection within ${connectLimitMs / 1000} s`), { code: CONNECTION_LATE });
    const timer = setTimeout(() => connection.destroy(late), connectLimitMs);
    for (const event of [connection instanceof TLSSocket ? 'secureConnect' : 'connect', 'close']) {
      connection.once(event, () => clearTimeout(timer));
    }
    return connection;
  };
  return agent;
}

const direct = freshAgents();

export const DIRECT_CONNECTOR_PROXY_TRANSPORT: ConnectorProxyTransport = {
  active: false,
  messageAgent: (url) => (new URL(url).protocol === 'https:' ? direct.secure : direct.plain),
  close: async () => undefined,
};

/** A proxy of another kind than HTTP counts as none: the supervisor puts one of that kind before a SOCKS proxy. */
export function resolveConnectorProxySettings(env: Env): ConnectorProxySettings {
  const valueOf = (name: string) => env[name]?.trim() || env[name.toLowerCase()]?.trim() || undefined;
  const proxyOf = (name: string) => {
    const value = valueOf(name);
    return value !== undefined && /^https?:$/.test(URL.parse(value)?.protocol ?? '') ? value : undefined;
  };
  const httpProxy = proxyOf('HTTP_PROXY') ?? proxyOf('ALL_PROXY');
  const httpsProxy = proxyOf('HTTPS_PROXY') ?? httpProxy;
  const noProxy = valueOf('NO_PROXY');
  return { ...(httpProxy && { httpProxy }), ...(httpsProxy && { httpsProxy }), ...(noProxy && { noProxy }) };
}

/** Makes the whole process use the proxy of the environment, if there is one, until the transport is closed. */
export async function installConnectorProxyTransport(env: Env): Promise<ConnectorProxyTransport> {
  const { httpProxy, httpsProxy = httpProxy, noProxy = '' } = resolveConnectorProxySettings(env);
  if (httpsProxy === undefined) return DIRECT_CONNECTOR_PROXY_TRANSPORT;
  const proxies = { httpProxy: httpProxy ?? httpsProxy, httpsProxy };
  const { EnvHttpProxyAgent, getGlobalDispatcher, setGlobalDispatcher } = await import('undici');
  const previousDispatcher = getGlobalDispatcher();
  const dispatcher = new EnvHttpProxyAgent({ ...proxies, noProxy });
  setGlobalDispatcher(dispatcher);

  // Never the platform's shared agents: the environment can send those through a proxy by rules of its own.
  const agents = {
    direct: new HttpAgent({ keepAlive: true }),
    directSecure: new HttpsAgent({ keepAlive: true }),
    proxied: new HttpAgent({ keepAlive: true, proxyEnv: { http_proxy: proxies.httpProxy } }),
    proxiedSecure: new HttpsAgent({ keepAlive: true, proxyEnv: { https_proxy: proxies.httpsProxy } }),
  };
  const fresh = freshAgents(proxies.httpProxy, proxies.httpsProxy);
  let closing: Promise<void> | undefined;
  return {
    active: true,
    dispatcher,
    messageAgent(target) {
      const url = new URL(target);
      if (bypassesProxy(url, noProxy)) return DIRECT_CONNECTOR_PROXY_TRANSPORT.messageAgent(url);
      return url.protocol === 'https:' ? fresh.secure : fresh.plain;
    },
    nodeFetchAgent(target) {
      const url = new URL(target);
      const secure = url.protocol === 'https:';
      if (bypassesProxy(url, noProxy)) return secure ? agents.directSecure : agents.direct;
      return secure ? agents.proxiedSecure : agents.proxied;
    },
    close() {
      closing ??= (async () => {
        if (getGlobalDispatcher() === dispatcher) setGlobalDispatcher(previousDispatcher);
        for (const agent of Object.values(agents)) agent.destroy();
        await dispatcher.close();
      })();
      return closing;
    },
  };
}

/** Whether a list such as "localhost, .example.com:8443" has the target reached directly. */
export function bypassesProxy(target: string | URL, noProxy: string | undefined): boolean {
  const entries = (noProxy ?? '').split(/[\s,]+/).filter((entry) => entry !== '');
  if (entries.includes('*')) return true;
  const url = new URL(target);
  const host = url.hostname.replace(/^\[|\]$/g, '').toLowerCase();
  const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80);
  return entries.map(parseNoProxyEntry).some((entry) => {
    if (entry === undefined || (entry.port ?? port) !== port) return false;
    return host === entry.hostname || host.endsWith(`.${entry.hostname}`);
  });
}

/** Undefined for an entry that cannot be read. An IPv6 address needs brackets only before a port. */
export function parseNoProxyEntry(entry: string): { hostname: string; port?: number } | undefined {
  const text = entry.toLowerCase();
  const form = text.startsWith('[') ? /^\[(.*)\](?::(\d+))?$/ : /^([^:]+):(\d+)$/;
  const parts = form.exec(text) ?? (text.startsWith('[') ? undefined : [text, text]);
  const hostname = parts?.[1]?.replace(/^\*?\./, '');
  if (!hostname) return undefined;
  return parts?.[2] === undefined ? { hostname } : { hostname, port: Number(parts[2]) };
}
