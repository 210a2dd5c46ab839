// Every way to the agents' tools over HTTP. None asks for a login, so all of them answer only this machine's own programs and pages.
import { isForOtherProject, otherProjectMessage, PROJECT_HEADER } from '@corvask/base/own-home.ts';
import type { HttpBindings } from '@hono/node-server';
import { Hono, type MiddlewareHandler } from 'hono';
import { cors } from 'hono/cors';
import { PROOF_HEADER, RUN_HEADER, SESSION_HEADER } from '../core/caller-proof.ts';
import { errorHandler, HttpError } from '../core/http-error.ts';
import { listen } from '../core/listen.ts';
import { callerOf, isLocalRequest, isTrustedLocalOrigin } from '../core/local-pass.ts';
import type { ToolCenter } from '../core/tool-center.ts';
import { createMcpRoutes } from './mcp.ts';
import { createProjectCliRoutes } from './project-cli.ts';
import { createWorkspaceCli, type WorkspaceCliOptions } from './workspace-cli.ts';

export interface ToolGatewayOptions extends WorkspaceCliOptions {
  /** The home whose system this is. */
  project: string;
  toolCenter: ToolCenter;
  /** What the connector service asks for. */
  connectorSupport?: Hono;
}

export type ToolGateway = ReturnType<typeof createToolGateway>;

export function createToolGateway(options: ToolGatewayOptions) {
  const { project, connectorSupport = new Hono() } = options;
  const workspaceCli = createWorkspaceCli(options);
  const ownCallers: MiddlewareHandler = (c, next) => {
    const header = (name: string) => c.req.header(name);
    const { incoming } = (c.env ?? {}) as Partial<HttpBindings>;
    // Browsers name no origin where a page only embeds an address, but say that the page is a foreign one.
    const isEmbedded = header('origin') === undefined && header('sec-fetch-site') === 'cross-site';
    if (isEmbedded || !isLocalRequest(callerOf(incoming, header))) {
      throw new HttpError(403, 'Only programs of this machine reach the tools');
    }
    if (isForOtherProject(header(PROJECT_HEADER), project)) throw new HttpError(409, otherProjectMessage);
    return next();
  };
  const cli = new Hono()
    .onError(errorHandler('tools'))
    .use(ownCallers)
    .route('/project', createProjectCliRoutes(options))
    .route('/', connectorSupport)
    .route('/', workspaceCli.routes);

  return {
    /** What the agents' command lines call, below `/cli`. */
    cli,
    /** What those of a workspace can do, for the owner's page. */
    manifestRoutes: workspaceCli.manifestRoutes,

    /** Serves the tools on a port of their own. */
    async listen({ port, mcp }: { port: number; mcp: boolean }) {
      const app = new Hono().onError(errorHandler('tools')).use(ownCallers);
      if (mcp) app.use('/mcp/*', pagesOfThisMachine).route('/mcp', await createMcpRoutes(options));
      app.route('/cli', cli);
      const server = await listen(app, { host: '127.0.0.1', port });
      console.log(`tools listening on http://127.0.0.1:${port}/cli${mcp ? ', /mcp and /mcp/:wsId' : ''}`);
      return server;
    },
  };
}

const pagesOfThisMachine = cors({
  origin: (origin) => (isTrustedLocalOrigin(origin) ? origin : null),
  allowMethods: ['GET', 'POST', 'DELETE', 'OPTIONS'],
  allowHeaders: ['Content-Type', 'mcp-session-id', 'Last-Event-ID', 'mcp-protocol-version', RUN_HEADER, SESSION_HEADER, PROOF_HEADER],
  exposeHeaders: ['mcp-session-id', 'mcp-protocol-version'],
});
