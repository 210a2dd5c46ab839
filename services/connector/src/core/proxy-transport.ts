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

/** Agents of our own: the environment can send the platform's shared ones through a proxy by rules of its own. */
function agentsThrough(httpProxy?: string, httpsProxy?: string) {
  const openAgents = (keepAlive: boolean) => ({
    plain: new HttpAgent({ keepAlive, proxyEnv: { http_proxy: httpProxy } }),
    secure: new HttpsAgent({ keepAlive, proxyEnv: { https_proxy: httpsProxy } }),
  });
  const fresh = openAgents(false);
  for (const agent of Object.values(fresh)) endLateConnections(agent);
  return { keeping: openAgents(true), fresh };
}

function endLateConnections(agent: HttpAgent): void {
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
}

const agentFor = (url: string | URL, { plain, secure }: Record<'plain' | 'secure', HttpAgent>): HttpAgent =>
  new URL(url).protocol === 'https:' ? secure : plain;

const direct = agentsThrough();

/** Its connections stay, and notice within seconds that the other side is gone, also while no messages are sent. */
export const directAgent = (url: string): HttpAgent => agentFor(url, direct.keeping);

export const DIRECT_CONNECTOR_PROXY_TRANSPORT: ConnectorProxyTransport = {
  active: false,
  messageAgent: (url) => agentFor(url, direct.fresh),
  close: async () => undefined,
};

/** A proxy of another kind than HTTP counts as none: the supervisor puts one of that kind before a SOCKS proxy. */
export function resolveConnectorProxySettings(env: Env): ConnectorProxySettings {
  const envValue = (name: string) => env[name]?.trim() || env[name.toLowerCase()]?.trim() || undefined;
  const supportedProxyUrl = (name: string) => {
    const value = envValue(name);
    return value !== undefined && /^https?:$/.test(URL.parse(value)?.protocol ?? '') ? value : undefined;
  };
  const httpProxy = supportedProxyUrl('HTTP_PROXY') ?? supportedProxyUrl('ALL_PROXY');
  const httpsProxy = supportedProxyUrl('HTTPS_PROXY') ?? httpProxy;
  const noProxy = envValue('NO_PROXY');
  return { ...(httpProxy && { httpProxy }), ...(httpsProxy && { httpsProxy }), ...(noProxy && { noProxy }) };
}

/** Makes the whole process use the proxy of the environment, if there is one, until the transport is closed. */
export async function installConnectorProxyTransport(env: Env): Promise<ConnectorProxyTransport> {
  const { httpsProxy, httpProxy = httpsProxy, noProxy = '' } = resolveConnectorProxySettings(env);
  if (httpProxy === undefined || httpsProxy === undefined) return DIRECT_CONNECTOR_PROXY_TRANSPORT;
  const { EnvHttpProxyAgent, getGlobalDispatcher, setGlobalDispatcher } = await import('undici');
  const previousDispatcher = getGlobalDispatcher();
  const dispatcher = new EnvHttpProxyAgent({ httpProxy, httpsProxy, noProxy });
  setGlobalDispatcher(dispatcher);

  const proxied = agentsThrough(httpProxy, httpsProxy);
  const agentsTo = (url: string | URL) => (bypassesProxy(url, noProxy) ? direct : proxied);
  let closing: Promise<void> | undefined;
  return {
    active: true,
    dispatcher,
    messageAgent: (url) => agentFor(url, agentsTo(url).fresh),
    nodeFetchAgent: (url) => agentFor(url, agentsTo(url).keeping),
    close() {
      closing ??= (async () => {
        if (getGlobalDispatcher() === dispatcher) setGlobalDispatcher(previousDispatcher);
        for (const { keeping } of [direct, proxied]) for (const agent of Object.values(keeping)) agent.destroy();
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
