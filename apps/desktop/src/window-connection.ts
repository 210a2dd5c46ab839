// How the window's pages reach the runtime: over its message channel, without a port.
import type { ChildProcess } from 'node:child_process';
import { jsonValue } from '@corvask/base/json-value.ts';
import type { LoopbackAnswer } from '@corvask/base/loopback-client.ts';
import { READY_TIMEOUT_MS, type PageConnectionOptions } from '@corvask/supervisor/local-system.ts';
import { READINESS_PATH } from '@corvask/supervisor/server-processes.ts';
import { resolveChildProxyEnv } from './child-proxy.ts';
import type { DesktopDiagnostics } from './desktop-diagnostics.ts';
import { handleBrivoraIpcMessage } from './runtime-messages.ts';
import { cancelBrivoraWebRequests, fetchNerithWebRequest } from './web-channel.ts';

export const windowConnection = (env: NodeJS.ProcessEnv, diagnostics: Pick<DesktopDiagnostics, 'write'>): PageConnectionOptions => ({
  transport: 'ipc',
  proxyEnv: () => resolveChildProxyEnv(env),
  onRuntimeError: (line) => diagnostics.write('nerith:stderr', line),
  onRuntimeMessage: handleBrivoraIpcMessage,
  onLostRequests: cancelBrivoraWebRequests,
  async untilReady({ servers, ports, runtime }) {
    console.log(`[guardian] Nerith pid=${runtime()?.pid} web=ipc mcpPort=${ports.mcpPort ?? 'disabled'}`);
    if (await servers.waitForRuntime(() => askRuntime(runtime()), READY_TIMEOUT_MS)) return;
    if (!servers.isRunning('nerith')) throw new Error('The local Nerith service exited before it was ready.');
    throw new Error(`Nerith did not become ready over the desktop message channel within ${READY_TIMEOUT_MS}ms`);
  },
});

/** On a busy machine an answer may take seconds. The channel keeps what is asked before the runtime listens. */
const ANSWER_MS = 10_000;

async function askRuntime(runtime: ChildProcess | undefined): Promise<LoopbackAnswer> {
  const response = await fetchNerithWebRequest(new Request(`app://brivora${READINESS_PATH}`), runtime, ANSWER_MS);
  return { status: response.status, body: jsonValue(await response.text()) };
}
