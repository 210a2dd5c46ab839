import { errorMessage } from '@corvask/base/error-code.ts';
import { proxyEnvFromRules } from '@corvask/guardian-runtime/proxy-env.ts';
import { session } from 'electron';

/** The servers don't read the system's proxy settings, so they get them as variables. */
export async function resolveChildProxyEnv(env: NodeJS.ProcessEnv): Promise<Record<string, string | undefined>> {
  try {
    const named = proxyEnvFromRules('', env);
    if (Object.keys(named).length > 0) return named;
    return proxyEnvFromRules(await session.defaultSession.resolveProxy('https://api.openai.com/'), env);
  } catch (error) {
    console.warn(`[guardian] could not resolve system proxy: ${errorMessage(error)}`);
    return {};
  }
}
