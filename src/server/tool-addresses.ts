import type { ConfigSections } from '../core/config-sections.ts';

export interface ToolAddresses {
  /** Whether the web listener also serves the agents' command lines. */
  localCliOnWeb: boolean;
  /** Where agents reach their tools. */
  toolBaseUrl: string;
  /** Where MCP clients do; only while MCP is on. */
  mcpBaseUrl?: string;
}

/** Decides once, at the start, where the tools are served. */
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
