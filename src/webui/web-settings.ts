import { commaList, originsIn } from '../core/listed-origins.ts';

/** How the web API may be reached, fixed when the runtime starts. */
export interface WebSettings {
  bindHost: string;
  /** Whether other machines can reach the listener. */
  publicBind: boolean;
  /** The owner has switched the login off. */
  authDisabled: boolean;
  /** Peers whose forwarded headers are believed. While there is one, every visitor has to log in. */
  trustedProxies: string[];
  /** Foreign origins that may change things. */
  trustedOrigins: string[];
}

export function readWebSettings(env: NodeJS.ProcessEnv): WebSettings {
  // The desktop window has no port that others could reach, and its pages no cookies to log in with.
  const hasPort = env['BRIVORA_WEB_TRANSPORT'] !== 'ipc';
  // An empty host would mean all addresses to the platform.
  const bindHost = (hasPort && env['BRIVORA_BIND_HOST']?.trim()) || '127.0.0.1';
  return {
    bindHost,
    publicBind: !['127.0.0.1', '::1', 'localhost'].includes(bindHost),
    authDisabled: env['BRIVORA_DISABLE_AUTH'] === '1',
    trustedProxies: hasPort ? commaList(env['BRIVORA_TRUSTED_PROXIES']) : [],
    trustedOrigins: originsIn(env, 'BRIVORA_CSRF_TRUSTED_ORIGINS'),
  };
}
