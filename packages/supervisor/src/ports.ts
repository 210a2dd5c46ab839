// A port that the owner has set stays as it is; any other moves up to the next free one.
import type { AddressInfo, Server } from 'node:net';
import { resolve } from 'node:path';
import { httpOrigin } from '@corvask/base/http-origin.ts';
import { DEFAULT_WEB_PORT, isPort } from '@corvask/base/web-port.ts';
import { awaitPagePort, listenForPage, openListener, type PagePortOptions } from './page-port.ts';
import { isPortFree } from './probe-port.ts';
import { settingsIn } from './settings-file.ts';

type Env = Record<string, string | undefined>;

export function parsePort(raw: unknown, origin: string): number {
  const text = typeof raw === 'string' ? raw.trim() : raw;
  const port = typeof text === 'number' ? text : typeof text === 'string' && /^\d+$/.test(text) ? Number(text) : Number.NaN;
  if (isPort(port)) return port;
  throw new Error(`[guardian] invalid port ${JSON.stringify(raw)} from ${origin} — expected an integer in 1..65535`);
}

/** The ports that a file of the home's settings names. */
function portsIn<Name extends string>(path: string, names: readonly Name[]): Partial<Record<Name, number>> {
  const settings = settingsIn(path);
  const pinned = names.filter((name) => Object.hasOwn(settings, name));
  return Object.fromEntries(pinned.map((name) => [name, parsePort(settings[name], `${path} ("${name}")`)])) as Partial<
    Record<Name, number>
  >;
}

export function parseEnabledEnv(text: string | undefined): boolean | undefined {
  if (text === undefined || text === '') return undefined;
  return text === '1' || text.toLowerCase() === 'true';
}

export function selectPort(
  variable: string,
  env: Env,
  fileValue: number | undefined,
  fallback: number,
): { value: number; explicitOrigin?: string } {
  const text = env[variable];
  if (text !== undefined && text !== '') return { value: parsePort(text, variable), explicitOrigin: variable };
  if (fileValue !== undefined) return { value: fileValue, explicitOrigin: 'data/config/ports.json' };
  return { value: fallback };
}

export interface SelectedPorts {
  /** Only when the runtime is reached over TCP. */
  webPort?: number;
  /** Answers at the web port until the runtime does. */
  page?: Server;
  /** Only when MCP is on. */
  mcpPort?: number;
  utaPort: number;
  connectorPort: number;
  utaUrl: string;
  connectorUrl: string;
}

interface PortOptions extends Omit<PagePortOptions, 'host'> {
  home: string;
  env: Env;
  /** Whether the runtime needs a web port of its own. */
  web: boolean;
}

/**
 * Fixes the ports of one start. The page's must be free. At the others only programs of the owner's own ask: a server that finds its port
 * taken tells him, and does its work.
 */
export async function selectPorts({ home, env, web, ...options }: PortOptions): Promise<SelectedPorts> {
  const file = portsIn(resolve(home, 'data/config/ports.json'), ['web', 'mcp', 'uta', 'connector']);
  const mcpFile = resolve(home, 'data/config/mcp.json');
  const ofMcp = portsIn(mcpFile, ['port']);
  const page = web ? await openPage(selectPort('BRIVORA_WEB_PORT', env, file.web, DEFAULT_WEB_PORT), env, options) : undefined;
  const selected = new Set<number>();
  const claimPort = async (variable: string, fileValue: number | undefined, fallback: number): Promise<number> => {
    const { value, explicitOrigin } = selectPort(variable, env, fileValue, fallback);
    let port = value;
    if (explicitOrigin === undefined) while (port < value + 100 && (selected.has(port) || !(await isPortFree(port)))) port += 1;
    selected.add(port);
    return port;
  };
  const isMcpOn = parseEnabledEnv(env['BRIVORA_MCP_ENABLED']) ?? settingsIn(mcpFile)['enabled'] === true;
  const mcpPort = isMcpOn ? await claimPort('BRIVORA_MCP_PORT', file.mcp ?? ofMcp.port, DEFAULT_WEB_PORT + 1) : undefined;
  const utaPort = await claimPort('BRIVORA_UTA_PORT', file.uta, (mcpPort ?? DEFAULT_WEB_PORT) + 1);
  const connectorPort = await claimPort('BRIVORA_CONNECTOR_PORT', file.connector, Math.max(47_334, utaPort + 1));
  return {
    ...(page && { page, webPort: (page.address() as AddressInfo).port }),
    ...(mcpPort !== undefined && { mcpPort }),
    utaPort,
    connectorPort,
    utaUrl: `http://127.0.0.1:${utaPort}`,
    connectorUrl: `http://127.0.0.1:${connectorPort}`,
  };
}

async function openPage(
  { value, explicitOrigin }: ReturnType<typeof selectPort>,
  env: Env,
  options: Omit<PagePortOptions, 'host'>,
): Promise<Server> {
  const door = { ...options, host: bindHost(env) };
  let page = await awaitPagePort(value, door);
  if (page === undefined && explicitOrigin !== undefined) {
    throw new Error(`[guardian] port ${value} (web, from ${explicitOrigin}) is already in use — free it or configure another port`);
  }
  for (let port = value + 1; page === undefined && port <= value + 100; port += 1) page = await listenForPage(port, door);
  return page ?? openListener(0, door); // the system gives one, should somebody have taken them all
}

/** Takes the page's port again when the runtime, which had it, has died. */
export async function reopenPage(ports: SelectedPorts, env: Env, options: Omit<PagePortOptions, 'host'>): Promise<void> {
  ports.page?.close(); // it is still there when the runtime has died before its first answer
  delete ports.page;
  const page = ports.webPort && (await awaitPagePort(ports.webPort, { ...options, host: bindHost(env) }));
  if (page) ports.page = page; // else the runtime says that another program has taken the port
}

const bindHost = (env: Env): string => env['BRIVORA_BIND_HOST']?.trim() || '127.0.0.1';

/** Where this machine reaches the web API, which the owner may have bound to one address only. */
export function webUrlOf({ webPort = DEFAULT_WEB_PORT }: Pick<SelectedPorts, 'webPort'>, env: Env): string {
  const host = bindHost(env);
  return httpOrigin(['0.0.0.0', '::', 'localhost'].includes(host) ? '127.0.0.1' : host, webPort);
}
