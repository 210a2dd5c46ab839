// Codex keeps its configuration and its conversations in one home directory. A workspace with a provider of its own has a home
// of its own as well; every other workspace uses the user's.
import { join, resolve } from 'node:path';
import { isModelReasoningEffort, type ModelReasoningEffort } from '#src/ai-providers/model-semantics.ts';
import { isRegularFile } from '../launch/agent-detection.ts';
import { readProjectConfig } from './config-file.ts';
import { asText, parseObject } from './agent-json.ts';

export const CODEX_CONFIG_PATH = '.codex/config.toml';
export const CODEX_ISOLATED_HOME_PATH = '.codex/brivora-home';
/** Holds the key of a provider that an older version wrote straight into `.codex`. */
export const CODEX_LEGACY_ENV_PATH = '.codex/env.json';
export const CODEX_KEY_ENV_NAME = 'BRIVORA_WORKSPACE_KEY';
/** The name of a workspace's own provider in Codex's configuration. */
export const CODEX_PROVIDER_NAME = 'workspace';

/** The workspace's own Codex home, relative to it; undefined when it has none. */
export function isolatedHomePath(cwd: string): string | undefined {
  const own = ['config.toml', 'env.json'].some((name) => isRegularFile(join(cwd, CODEX_ISOLATED_HOME_PATH, name)));
  if (own) return CODEX_ISOLATED_HOME_PATH;
  return isLegacyIsolatedHome(cwd) ? '.codex' : undefined;
}

/** Whether `.codex` itself is such a home, as older versions made it. */
export function isLegacyIsolatedHome(cwd: string): boolean {
  if (isRegularFile(join(cwd, CODEX_ISOLATED_HOME_PATH, 'config.toml'))) return false;
  const config = readProjectConfig(cwd, CODEX_CONFIG_PATH) ?? '';
  if (/^[ \t]*(?:model_provider = "workspace"|\[model_providers\.workspace\])[ \t]*\r?$/m.test(config)) return true;
  return asText(parseObject(readProjectConfig(cwd, CODEX_LEGACY_ENV_PATH) ?? '')?.[CODEX_KEY_ENV_NAME]) !== undefined;
}

export const codexHome = (cwd: string, userCodexHome: string): string => {
  const isolated = isolatedHomePath(cwd);
  return isolated === undefined ? userCodexHome : join(cwd, isolated);
};

/** Points Codex to the workspace's own home and gives it the key that lies there. */
export function codexEnvironment(cwd: string): Record<string, string> {
  const isolated = isolatedHomePath(cwd);
  if (isolated === undefined) return {};
  const stored = Object.entries(parseObject(readProjectConfig(cwd, join(isolated, 'env.json')) ?? '') ?? {}).filter(
    (entry): entry is [string, string] => /^[A-Za-z_][A-Za-z0-9_]*$/.test(entry[0]) && typeof entry[1] === 'string',
  );
  return { CODEX_HOME: resolve(cwd, isolated), ...Object.fromEntries(stored) };
}

export interface CodexSelection {
  model: string | undefined;
  reasoningEffort: ModelReasoningEffort | undefined;
}

/** What the configuration says of the model, as far as it stands on lines of its own. */
export function selectionOf(config: string): CodexSelection {
  const valueOf = (key: string) => new RegExp(`^${key}[ \\t]*=[ \\t]*"([^"\\r\\n]*)"[ \\t]*\\r?$`, 'm').exec(config)?.[1];
  const effort = valueOf('model_reasoning_effort');
  return { model: valueOf('model'), reasoningEffort: isModelReasoningEffort(effort) ? effort : undefined };
}

/** The choice in the workspace's own home, undefined when it has none. */
export function readCustomProviderSelection(cwd: string): CodexSelection | undefined {
  const isolated = isolatedHomePath(cwd);
  return isolated === undefined ? undefined : selectionOf(readProjectConfig(cwd, join(isolated, 'config.toml')) ?? '');
}
