// How the window's pages reach the runtime: over its message channel, without a port.
import type { ChildProcess } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { READY_TIMEOUT_MS, type PageConnectionOptions } from '@corvask/supervisor/local-system.ts';
import { READINESS_PATH, startupStepInAnswer } from '@corvask/supervisor/server-processes.ts';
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
  async untilReady({ ports, runtime }) {
    console.log(`[guardian] Nerith pid=${runtime()?.pid} web=ipc mcpPort=${ports.mcpPort ?? 'disabled'}`);
    await waitForNerithReady(runtime);
  },
});

/** It is asked again long before: on a busy machine each answer may take seconds. */
const ANSWER_MS = 10_000;

/**
 * Any answer below 500 shows that the runtime serves its pages. It is asked again before it has answered: what reaches it too early
 * is lost, and a slow machine takes its time.
 */
async function waitForNerithReady(runtime: () => ChildProcess | undefined): Promise<void> {
  let deadline = performance.now() + READY_TIMEOUT_MS;
  let isReady = false;
  const requestPage = async (child: ChildProcess) => {
    const response = await fetchNerithWebRequest(new Request(`app://brivora${READINESS_PATH}`), child, ANSWER_MS).catch(() => undefined);
    isReady ||= response !== undefined && response.status < 500;
    const body: unknown = response?.status === 503 ? await response.json().catch(() => undefined) : undefined;
    if (startupStepInAnswer({ body }) !== undefined) deadline = performance.now() + READY_TIMEOUT_MS; // however long it takes
  };
  for (let child = runtime(); child !== undefined && performance.now() < deadline; child = runtime()) {
    await Promise.race([requestPage(child), delay(100)]);
    if (isReady) return;
    await delay(20); // an answer that came at once, and was none
  }
  if (runtime() === undefined) throw new Error('The local Nerith service exited before it was ready.');
  throw new Error(`Nerith did not become ready over the desktop message channel within ${READY_TIMEOUT_MS}ms`);
}
