// What the owner is shown of an agent's environment. No secret ever stands in it.
import { pathListSeparator } from '#src/core/runtime-profile.ts';

type DisclosureSource = 'terminal' | 'workspace' | 'tools' | 'adapter';

export type EnvironmentDisclosure = { key: string; source: DisclosureSource } & (
  | { presentation: 'redacted' | 'configured' }
  | { presentation: 'path-count'; count: number }
  | { presentation: 'value'; value: string }
);

const groups = {
  terminal: ['TERM', 'COLORTERM', 'TERM_PROGRAM', 'TERM_PROGRAM_VERSION', 'LANG', 'LC_CTYPE'],
  workspace: [
    'PWD',
    'VD_WS_ID',
    'VD_LAUNCHER_REPO_ROOT',
    'GIT_AUTHOR_NAME',
    'GIT_AUTHOR_EMAIL',
    'GIT_COMMITTER_NAME',
    'GIT_COMMITTER_EMAIL',
  ],
  tools: ['PATH', 'BRIVORA_TOOL_URL', 'BRIVORA_TOOL_SOCKET', 'BRIVORA_MCP_URL'],
} as const;

const addresses = ['BRIVORA_TOOL_URL', 'BRIVORA_TOOL_SOCKET', 'BRIVORA_MCP_URL'];

/** Whether a variable's name looks like that of a secret. */
export const sensitiveEnvironmentKey = (name: string): boolean =>
  /API_?KEY|(^|_)KEY(_|$)|AUTH|BEARER|CREDENTIAL|PASSWORD|SECRET|TOKEN/i.test(name);

export function discloseEnvironmentValue(key: string, value: string, source: DisclosureSource): EnvironmentDisclosure {
  const row = { key, source };
  if (sensitiveEnvironmentKey(key)) return { ...row, presentation: 'redacted' };
  if (key === 'PATH') {
    const entries = value.split(pathListSeparator(process.platform)).filter((entry) => entry !== '');
    return { ...row, presentation: 'path-count', count: entries.length };
  }
  const isPublic = source !== 'adapter' || key === 'CODEX_HOME' || key.startsWith('OPENCODE_DISABLE_');
  return isPublic && !addresses.includes(key) ? { ...row, presentation: 'value', value } : { ...row, presentation: 'configured' };
}

/** The variables that say where the agent is and what it was given; of inherited ones, those that the adapter changed. */
export function launchEnvironmentDisclosure(
  env: Readonly<Record<string, string>>,
  adapterEnv: Readonly<Record<string, string>>,
): EnvironmentDisclosure[] {
  const sources = new Map<string, DisclosureSource>();
  const add = (source: DisclosureSource, keys: readonly string[]) => {
    for (const key of keys) if (!sources.has(key)) sources.set(key, source);
  };
  for (const [source, keys] of Object.entries(groups)) add(source as DisclosureSource, keys);
  add('adapter', Object.keys(adapterEnv).toSorted());
  return [...sources].flatMap(([key, source]) => {
    const value = env[key];
    return value === undefined ? [] : [discloseEnvironmentValue(key, value, Object.hasOwn(adapterEnv, key) ? 'adapter' : source)];
  });
}
