// Every way to the agents' tools over HTTP. None asks for a login, so each listener lets in only the owner's own programs.
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { PROOF_HEADER, RUN_HEADER, SESSION_HEADER } from '../core/caller-proof.ts';
import { errorHandler } from '../core/http-error.ts';
import type { Served } from '../core/listen.ts';
import { ownerOnly, ownHomeOnly } from '../core/owner-access.ts';
import type { ToolCenter } from '../core/tool-center.ts';
import { createMcpRoutes } from './mcp.ts';
import { createProjectCliRoutes } from './project-cli.ts';
import { createWorkspaceCli, type WorkspaceCliOptions } from './workspace-cli.ts';

export interface ToolGatewayOptions extends WorkspaceCliOptions {
  /** The id of this system's home. */
  project: string;
  toolCenter: ToolCenter;
  /** What the connector service asks for. */
  connectorSupport?: Hono;
}

export type ToolGateway = ReturnType<typeof createToolGateway>;

export function createToolGateway(options: ToolGatewayOptions) {
  const { project, connectorSupport = new Hono() } = options;
  const workspaceCli = createWorkspaceCli(options);
  const cli = new Hono()
    .onError(errorHandler('tools'))
    .use(ownHomeOnly(project))
    .route('/project', createProjectCliRoutes(options))
    .route('/', connectorSupport)
    .route('/', workspaceCli.routes);

  return {
    /** What the agents' command lines call, below `/cli`. */
    cli,
    /** What those of a workspace can do, for the owner's page. */
    manifestRoutes: workspaceCli.manifestRoutes,

    /** What a port of their own serves. */
    async atOwnPort({ mcp, trustedOrigins }: { mcp: boolean; trustedOrigins: string[] }): Promise<Served> {
      const app = new Hono().onError(errorHandler('tools'));
      if (mcp) {
        const readers = cors({ origin: trustedOrigins, allowHeaders: mcpHeaders, exposeHeaders: mcpHeaders });
        app.use('/mcp/*', readers, ownHomeOnly(project)).route('/mcp', await createMcpRoutes(options));
      }
      app.route('/cli', cli);
      return ownerOnly('tool listener', app, { trustedOrigins });
    },
  };
}

const mcpHeaders = ['Content-Type', 'mcp-session-id', 'Last-Event-ID', 'mcp-protocol-version', RUN_HEADER, SESSION_HEADER, PROOF_HEADER];
