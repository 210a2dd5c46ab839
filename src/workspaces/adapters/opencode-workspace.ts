// What the system writes into a workspace for opencode: a theme, and for older Sessions a provider of the workspace's own.
import { asRecord } from '@corvask/base/is-record.ts';
import { join } from 'node:path';
import { fileExists } from '@corvask/base/atomic-file.ts';
import { jsonText } from '@corvask/base/json-file.ts';
import { excludeFromGit } from '../git-exclude.ts';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';
import { readWorkspaceFile, writeWorkspaceFile } from '../workspace-files.ts';
import { asText, parseObject, type ForeignObject } from './agent-json.ts';
import { openCodeProvider, readOpenCodeProvider } from './opencode-provider.ts';
import { resetOwnedJsonConfig, writeOwnedJsonConfig } from './owned-json.ts';

export const OPENCODE_CONFIG_PATH = 'opencode.json';
const OPENCODE_TUI_CONFIG_PATH = 'tui.json';
const OPENCODE_TUI_CONFIGC_PATH = 'tui.jsonc';
const OPENCODE_PROVIDER_NAME = 'workspace';

const projectConfig = {
  configPath: OPENCODE_CONFIG_PATH,
  statePath: '.opencode/brivora-provider.json',
  label: 'opencode project config',
};
const SCHEMA = ['$schema'];
const PROVIDER = ['provider', OPENCODE_PROVIDER_NAME];
const MODEL = ['model'];

export async function writeAiConfig(cwd: string, cred: WorkspaceAiCred): Promise<void> {
  const { baseUrl, apiKey, model } = cred;
  if (!baseUrl && !apiKey && !model) {
    await resetOwnedJsonConfig({ cwd, ...projectConfig, legacyOwnedPaths: [SCHEMA, PROVIDER, MODEL] });
    return;
  }
  await writeOwnedJsonConfig({
    cwd,
    ...projectConfig,
    entries: [
      { path: SCHEMA, value: 'https://opencode.ai/config.json' },
      { path: PROVIDER, value: openCodeProvider(cred, 'Brivora workspace provider') },
      { path: MODEL, value: model ? `${OPENCODE_PROVIDER_NAME}/${model}` : undefined },
    ],
  });
}

export async function readAiConfig(cwd: string): Promise<WorkspaceAiCred | undefined> {
  const config = await readConfig(cwd, OPENCODE_CONFIG_PATH);
  const model = asText(config?.['model'])?.replace(/^[^/]*\//, '') ?? null;
  return config && readOpenCodeProvider(asRecord(asRecord(config['provider'])?.[OPENCODE_PROVIDER_NAME]) ?? {}, model);
}

/** Undefined when the file holds no object; a missing one is empty. */
async function readConfig(cwd: string, path: string): Promise<ForeignObject | undefined> {
  return parseObject((await readWorkspaceFile(cwd, path)) ?? '{}');
}

/**
 * Lets opencode take the colours of the terminal, unless the user has a theme or a configuration that is not the workspace's own
 * or cannot be read.
 */
export async function syncOpenCodeWorkspaceTheme(cwd: string): Promise<void> {
  await excludeFromGit(cwd, [OPENCODE_TUI_CONFIG_PATH]);
  if (await fileExists(join(cwd, OPENCODE_TUI_CONFIGC_PATH))) return;
  const paths = [OPENCODE_TUI_CONFIG_PATH, OPENCODE_CONFIG_PATH];
  const [interfaceConfig, config] = await Promise.all(paths.map((path) => readConfig(cwd, path).catch(() => undefined)));
  if (interfaceConfig === undefined || config === undefined || 'theme' in interfaceConfig || 'theme' in config) return;
  const schema = interfaceConfig['$schema'] ?? 'https://opencode.ai/tui.json';
  await writeWorkspaceFile(cwd, OPENCODE_TUI_CONFIG_PATH, jsonText({ ...interfaceConfig, $schema: schema, theme: 'system' }));
}
