// A port that the owner set must be free, or the start ends with a sentence that names it; any other moves up to the next free one.
import { resolve } from 'node:path';
import { httpOrigin } from '@corvask/base/http-origin.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { readForeignText } from '@corvask/base/read-text.ts';
import { DEFAULT_WEB_PORT } from '@corvask/base/web-port.ts';
import type { TradingMode } from '@corvask/guardian-runtime/trading-mode.ts';
import type { PortClaims } from './port-claims.ts';
import { isPortFree, probeFreePort } from './probe-port.ts';

type Env = Record<string, string | undefined>;
type PortNames = 'web' | 'mcp' | 'uta' | 'connector';

export function parsePort(raw: unknown, origin: string): number {
  const text = typeof raw === 'string' ? raw.trim() : raw;
  const port = typeof text === 'number' ? text : typeof text === 'string' && /^\d+$/.test(text) ? Number(text) : Number.NaN;
  if (Number.isInteger(port) && port >= 1 && port <= 65535) return port;
  throw new Error(`[guardian] invalid port ${JSON.stringify(raw)} from ${origin} — expected an integer in 1..65535`);
}

const MAX_BYTES = 1 << 20;

/** What a configuration file holds, undefined when that is nothing of use: the runtime sets a damaged file aside, and tells. */
function readConfigObject(home: string, name: string): { path: string; members: Record<string, unknown> } | undefined {
  const path = resolve(home, 'data/config', name);
  try {
    const members: unknown = JSON.parse(readForeignText(path, MAX_BYTES));
    return isRecord(members) ? { path, members } : undefined;
  } catch {
    return undefined;
  }
}

export function readPortsFile(home: string): Partial<Record<PortNames, number>> {
  const file = readConfigObject(home, 'ports.json');
  const ports: Partial<Record<PortNames, number>> = {};
  if (file === undefined) return ports;
  for (const name of ['web', 'mcp', 'uta', 'connector'] as const) {
    if (Object.hasOwn(file.members, name)) ports[name] = parsePort(file.members[name], `${file.path} ("${name}")`);
  }
  return ports;
}

export function readMcpConfigFile(home: string): { enabled: boolean; port?: number } {
  const file = readConfigObject(home, 'mcp.json');
  if (file === undefined) return { enabled: false };
  const enabled = file.members['enabled'] === true;
  return Object.hasOwn(file.members, 'port') ? { enabled, port: parsePort(file.members['port'], `${file.path} ("port")`) } : { enabled };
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

export async function claimPort(
  name: PortNames,
  variable: string,
  env: Env,
  fileValue: number | undefined,
  fallback: number,
  claims: PortClaims,
): Promise<number> {
  const { value, explicitOrigin } = selectPort(variable, env, fileValue, fallback);
  if (explicitOrigin === undefined) return probeFreePort(value, value + 100, (port) => claims.claim(port));
  // The owner may give one port to two services of which he uses one.
  if (claims.has(value) || (await claims.claim(value))) return value;
  // Homes that are copies of each other share this port as long as one of them at most runs the service.
  if (name === 'connector' && (await isPortFree(value))) return value;
  throw new Error(`[guardian] port ${value} (${name}, from ${explicitOrigin}) is already in use — free it or configure another port`);
}

export interface SelectedPorts {
  /** Only when the runtime is reached over TCP. */
  webPort?: number;
  /** Only when MCP is on. */
  mcpPort?: number;
  /** MCP stays off, since the page or another program has this port. */
  takenMcpPort?: number;
  utaPort: number;
  connectorPort: number;
  utaUrl: string;
  connectorUrl: string;
}

/** Fixes the ports of one start, which the children bind later. */
export async function selectPorts({
  home,
  env,
  tradingMode,
  web,
  claims,
}: {
  home: string;
  env: Env;
  tradingMode: TradingMode;
  /** Whether the runtime needs a web port of its own. */
  web: boolean;
  claims: PortClaims;
}): Promise<SelectedPorts> {
  const file = readPortsFile(home);
  const mcp = readMcpConfigFile(home);
  const mcpOn = parseEnabledEnv(env['BRIVORA_MCP_ENABLED']) ?? mcp.enabled;
  const webPort = web ? await claimPort('web', 'BRIVORA_WEB_PORT', env, file.web, DEFAULT_WEB_PORT, claims) : undefined;
  const isMcpPinned = Boolean(env['BRIVORA_MCP_PORT']) || file.mcp !== undefined;
  // The port of the settings may be the page's own, or one that other programs use. It must not keep the owner from the page where he
  // changes it.
  const takenMcpPort =
    mcpOn && !isMcpPinned && mcp.port !== undefined && (mcp.port === webPort || !(claims.has(mcp.port) || (await claims.claim(mcp.port))))
      ? mcp.port
      : undefined;
  const mcpPort =
    mcpOn && takenMcpPort === undefined
      ? await claimPort('mcp', 'BRIVORA_MCP_PORT', env, file.mcp ?? mcp.port, DEFAULT_WEB_PORT + 1, claims)
      : undefined;
  const utaDefault = (mcpPort ?? DEFAULT_WEB_PORT) + 1;
  const uta = selectPort('BRIVORA_UTA_PORT', env, file.uta, utaDefault);
  // Without trading nothing uses the port yet. But the first account starts it, and must not meet the service of another home.
  const utaPort =
    tradingMode === 'lite' && uta.explicitOrigin !== undefined
      ? uta.value
      : await claimPort('uta', 'BRIVORA_UTA_PORT', env, file.uta, utaDefault, claims);
  const connectorDefault = Math.max(47_334, utaPort + 1);
  const connectorPort = await claimPort('connector', 'BRIVORA_CONNECTOR_PORT', env, file.connector, connectorDefault, claims);
  return {
    ...(webPort !== undefined && { webPort }),
    ...(mcpPort !== undefined && { mcpPort }),
    ...(takenMcpPort !== undefined && { takenMcpPort }),
    utaPort,
    connectorPort,
    utaUrl: `http://127.0.0.1:${utaPort}`,
    connectorUrl: `http://127.0.0.1:${connectorPort}`,
  };
}

/** Where this machine reaches the web API, which the owner may have bound to one address only. */
export function webUrlOf({ webPort = DEFAULT_WEB_PORT }: Pick<SelectedPorts, 'webPort'>, env: Env): string {
  const host = env['BRIVORA_BIND_HOST']?.trim() || '127.0.0.1';
  return httpOrigin(['0.0.0.0', '::', 'localhost'].includes(host) ? '127.0.0.1' : host, webPort);
}
