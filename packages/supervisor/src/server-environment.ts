import { existsSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';
import { isInside } from '@corvask/base/inside-directory.ts';
import { SERVER_KEY_VARIABLE } from '@corvask/base/server-address.ts';
import type { SelectedPorts } from './ports.ts';
import type { ServerSockets } from './server-sockets.ts';

export type ServerName = 'uta' | 'connector' | 'nerith';

export interface SharedEnvironment {
  /** The supervisor's own environment, which the children's are made from. */
  env: Record<string, string | undefined>;
  ports: SelectedPorts;
  sockets: ServerSockets;
  /** How the runtime is reached: over TCP by a browser, or only over its message channel by a window. */
  webTransport: 'http' | 'ipc';
  launcher: string;
  launcherRoot: string;
  guardianStartedAt: number;
  home: string;
  appHome: string;
  /** Where this user alone can write; an installed application's own directory is not to be written to. */
  cache: string;
  managedRuntime: Record<string, string>;
  /** The variables that name a proxy; undefined for those that are to be removed. */
  proxy: Record<string, string | undefined>;
}

/**
 * The environment that the owner's shell had. Agents and terminals inherit it: what npm adds for its scripts would give them
 * this installation's tools in place of the owner's. The wish to take the home over was for this process alone.
 */
function ownersShellEnvironment(env: SharedEnvironment['env']): SharedEnvironment['env'] {
  const { BRIVORA_TAKEOVER: _, ...rest } = withoutAppImage(env);
  if (env['npm_lifecycle_event'] === undefined) return rest;
  const own = Object.entries(rest).filter(([name]) => !/^(?:npm_.*|INIT_CWD|NODE|COLOR)$/.test(name));
  return Object.fromEntries(own.map(([name, value]) => [name, name.toUpperCase() === 'PATH' ? withoutNpmPaths(value ?? '') : value]));
}

/**
 * An application that is one file on Linux tells what it starts so, and puts itself first on the path: there `brivora` would open
 * another window. In a zsh, `ARGV0` gives every program the application's name.
 */
function withoutAppImage(env: SharedEnvironment['env']): SharedEnvironment['env'] {
  const { APPIMAGE: _, APPDIR: mounted, ARGV0: __, OWD: ___, ...rest } = env;
  if (!mounted) return env;
  const isOwn = (entry: string) => !isInside(entry, mounted);
  return { ...rest, PATH: (rest['PATH'] ?? '').split(delimiter).filter(isOwn).join(delimiter) };
}

/** npm puts its directories first, and that of its build tool last among them. */
function withoutNpmPaths(path: string): string {
  const entries = path.split(delimiter);
  return entries.slice(entries.findIndex((entry) => basename(entry) === 'node-gyp-bin') + 1).join(delimiter);
}

/** A checkout brings the broker engines along, so they need not be installed as packs. */
const checkoutEngineVariables = (appHome: string): Record<string, string> =>
  existsSync(join(appHome, 'packages/uta-broker-ccxt/src/index.ts')) ? { BRIVORA_BROKER_PACK_ALLOW_WORKSPACE: '1' } : {};

/** The environment of one server process: where everything lies and how the processes reach each other. */
export function childEnvironment(name: ServerName, shared: SharedEnvironment): Record<string, string | undefined> {
  const { ports, sockets, webTransport } = shared;
  const own: Record<ServerName, Record<string, string>> = {
    uta: { BRIVORA_UTA_PORT: String(ports.utaPort), BRIVORA_UTA_SOCKET: sockets.uta.path },
    connector: {
      BRIVORA_CONNECTOR_PORT: String(ports.connectorPort),
      BRIVORA_CONNECTOR_SOCKET: sockets.connector.path,
      BRIVORA_TOOL_SOCKET: sockets.tools.path,
    },
    nerith: {
      BRIVORA_TOOL_SOCKET: sockets.tools.path,
      BRIVORA_WEB_TRANSPORT: webTransport,
      ...(ports.webPort !== undefined && { BRIVORA_WEB_PORT: String(ports.webPort) }),
      ...(ports.mcpPort !== undefined && { BRIVORA_MCP_PORT: String(ports.mcpPort) }),
      BRIVORA_MCP_ENABLED: ports.mcpPort === undefined ? '0' : '1',
      BRIVORA_LOCAL_CLI_ON_WEB: '1',
      // Without a port only the tool socket is left to name; else the runtime gives its whole address.
      ...(webTransport === 'ipc' && { BRIVORA_TOOL_BASE_URL: '/cli' }),
      BRIVORA_UTA_URL: ports.utaUrl,
      BRIVORA_UTA_SOCKET: sockets.uta.path,
      BRIVORA_CONNECTOR_URL: ports.connectorUrl,
      BRIVORA_CONNECTOR_SOCKET: sockets.connector.path,
    },
  };
  return {
    ...checkoutEngineVariables(shared.appHome),
    ...ownersShellEnvironment(shared.env),
    ...own[name],
    [SERVER_KEY_VARIABLE]: sockets.tools.key,
    BRIVORA_LAUNCHER: shared.launcher,
    BRIVORA_GUARDIAN_PID: String(process.pid),
    BRIVORA_GUARDIAN_STARTED_AT: String(shared.guardianStartedAt),
    VD_LAUNCHER_ROOT: shared.launcherRoot,
    BRIVORA_HOME: shared.home,
    BRIVORA_APP_HOME: shared.appHome,
    NODE_COMPILE_CACHE: join(shared.cache, 'compiled'),
    ...shared.managedRuntime,
    ...shared.proxy,
  };
}
