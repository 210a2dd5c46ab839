// Where agents and MCP clients reach their tools.
import type { OwnerNotices } from '@corvask/base/owner-notices.ts';
import type { ConfigSections } from '../core/config-sections.ts';
import { laterApp, listen, listenIfFree, type Served } from '../core/listen.ts';
import type { StructuredLogger } from '../core/logger.ts';
import type { StopList } from '../core/stop-list.ts';

export interface ToolAddresses {
  /** Whether the web listener also serves the agents' command lines. */
  localCliOnWeb: boolean;
  toolBaseUrl: string;
  /** Where MCP clients do; only while MCP is on. */
  mcpBaseUrl?: string;
}

/** Where the tools are served, when no port is taken. */
export function chooseToolAddresses(config: Pick<ConfigSections, 'mcp' | 'ports'>, env: NodeJS.ProcessEnv): ToolAddresses {
  const mcpEnabled = env['BRIVORA_MCP_ENABLED'] ? env['BRIVORA_MCP_ENABLED'] === '1' : config.mcp.enabled;
  const localCliOnWeb = env['BRIVORA_LOCAL_CLI_ON_WEB'] === '1';
  const port = localCliOnWeb ? config.ports.web : config.mcp.port;
  return {
    localCliOnWeb,
    toolBaseUrl: env['BRIVORA_TOOL_BASE_URL'] ?? `http://127.0.0.1:${port}/cli`,
    ...(mcpEnabled && { mcpBaseUrl: `http://127.0.0.1:${config.mcp.port}/mcp` }),
  };
}

interface ToolPortOptions {
  config: Pick<ConfigSections, 'mcp' | 'ports'>;
  env: NodeJS.ProcessEnv;
  stops: StopList;
  notices: OwnerNotices;
  log: StructuredLogger;
}

/**
 * Decides once, at the start, where the tools are served, and opens a port of their own where they need one. Its requests wait for
 * `serveToolPort`. Without the port there is no MCP: agents must not be led to the program that has it.
 */
export async function openToolPort({ config, env, stops, notices, log }: ToolPortOptions) {
  const { localCliOnWeb, toolBaseUrl, mcpBaseUrl } = chooseToolAddresses(config, env);
  const { port } = config.mcp;
  const { app, serve } = laterApp();
  const isNeeded = !localCliOnWeb || mcpBaseUrl !== undefined;
  const listener = isNeeded ? await (localCliOnWeb ? listenIfFree : listen)(app, { host: '127.0.0.1', port }) : undefined;
  stops.add('tool listener', () => void listener?.close());
  await notices.withdraw((text) => text.startsWith('MCP is off')); // the owner may have chosen another port
  if (isNeeded && listener === undefined) {
    const where = 'Choose another one in the settings of the tools, then start Brivora again.';
    const holder = port === config.ports.web ? 'this page itself' : 'another program';
    log.tellOwner('mcp.port_taken', `MCP is off, since ${holder} uses its port ${port}. ${where}`);
  }
  return {
    localCliOnWeb,
    toolBaseUrl,
    ...(listener !== undefined && mcpBaseUrl !== undefined && { mcpBaseUrl }),
    serveToolPort: (tools: Served): void => {
      serve(tools);
      if (listener)
        console.log(`tools listening on http://127.0.0.1:${port}/cli${mcpBaseUrl === undefined ? '' : ', /mcp and /mcp/:wsId'}`);
    },
  };
}
