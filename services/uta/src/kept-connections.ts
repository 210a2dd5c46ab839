// Pages and synchronisations ask a broker every 10 s. Left to itself, Node closes a connection after 4 s without a question, and each new
// one costs more time than the question.
import type { Dispatcher } from 'undici';
// The whole package would take 14 MB of memory, these parts 3 MB.
import Agent from 'undici/lib/dispatcher/agent.js';
import EnvHttpProxyAgent from 'undici/lib/dispatcher/env-http-proxy-agent.js';
import dispatchers from 'undici/lib/global.js';

const keepAliveTimeout = 15_000;

/** Sets this for every `fetch` of the process, which goes on through the proxy of the environment, if Node was told to use it. */
export function keepConnections(env: NodeJS.ProcessEnv): void {
  const usesProxy = env['NODE_USE_ENV_PROXY'] === '1';
  const dispatcher: Dispatcher = usesProxy ? new EnvHttpProxyAgent({ keepAliveTimeout }) : new Agent({ keepAliveTimeout });
  dispatchers.setGlobalDispatcher(dispatcher);
}
