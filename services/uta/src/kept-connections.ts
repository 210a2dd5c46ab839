// Pages and synchronisations ask a broker every 10 s. Left to itself, Node closes a connection after 4 s without a question, and each new
// one costs more time than the question.
const keepAliveTimeout = 15_000;

/** Sets this for every `fetch` of the process. Where Node uses a proxy, the connections are left as they are. */
export async function keepConnections(env: NodeJS.ProcessEnv): Promise<void> {
  if (env['NODE_USE_ENV_PROXY'] === '1') return;
  // The whole package would take 14 MB of memory, these parts 3 MB. To load them is to set another dispatcher already.
  const { default: Agent } = await import('undici/lib/dispatcher/agent.js');
  const { default: dispatchers } = await import('undici/lib/global.js');
  dispatchers.setGlobalDispatcher(new Agent({ keepAliveTimeout, allowH2: false }));
}
