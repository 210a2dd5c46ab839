/*
 * Maps the name of each wire protocol to a factory that builds a new transport for the context it
 * gets. The map is partial, so a lookup can give undefined and callers must handle that.
 */
import { AcpTransport } from './acp-transport.ts';
import { CodexAppServerTransport } from './codex-transport.ts';
import { ClaudeStreamJsonTransport } from './claude-transport.ts';
import { PiRpcTransport } from './pi-transport.ts';
import type { WebTransportFactory, WebWire } from './web-transport.ts';

/** How to talk with the agents of each protocol. */
export const WEB_TRANSPORTS: Partial<Record<WebWire, WebTransportFactory>> = {
  acp: (context) => new AcpTransport(context),
  'codex-app-server': (context) => new CodexAppServerTransport(context),
  'claude-stream-json': (context) => new ClaudeStreamJsonTransport(context),
  'pi-rpc': (context) => new PiRpcTransport(context),
};
