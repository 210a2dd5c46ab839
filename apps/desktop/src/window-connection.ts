// How the window's pages reach the runtime: over its message channel, without a port.
import type { PageConnectionOptions } from '@corvask/supervisor/local-system.ts';
import { resolveChildProxyEnv } from './child-proxy.ts';
import type { DesktopDiagnostics } from './desktop-diagnostics.ts';
import { handleBrivoraIpcMessage } from './runtime-messages.ts';
import { cancelBrivoraWebRequests } from './web-channel.ts';

export const windowConnection = (env: NodeJS.ProcessEnv, diagnostics: Pick<DesktopDiagnostics, 'write'>): PageConnectionOptions => ({
  transport: 'ipc',
  // A function, so that the proxy variables are worked out from `env` when the connection asks for
  // them, not when this object is built.
  proxyEnv: () => resolveChildProxyEnv(env),
  // The name under which the runtime's error lines stand in the diagnostics.
  onRuntimeError: (line) => diagnostics.write('nerith:stderr', line),
  onRuntimeMessage: handleBrivoraIpcMessage,
  onLostRequests: cancelBrivoraWebRequests,
});
