// A provider of the workspace's own. A model or an effort alone goes into the project's configuration, where the owner's
// values come back afterwards; an endpoint or a key needs a Codex home of its own.
import { asRecord } from '@corvask/base/is-record.ts';
import { rmdir } from 'node:fs/promises';
import { resolveInside } from '@corvask/base/inside-directory.ts';
import { inFileQueue } from '@corvask/base/write-queue.ts';
import { ifPossible } from '@corvask/base/error-code.ts';
import { OPENAI_API } from '#src/ai-providers/vendor-endpoints.ts';
import { excludeFromGit, UNFINISHED_FILES } from '../git-exclude.ts';
import type { WorkspaceAiCred } from '../launch/credential-projection.ts';
import { readWorkspaceFile, removeWorkspaceFile, writeWorkspaceFile } from '../workspace-files.ts';
import {
  CODEX_CONFIG_PATH,
  CODEX_ISOLATED_HOME_PATH,
  CODEX_KEY_ENV_NAME,
  CODEX_LEGACY_ENV_PATH,
  CODEX_PROVIDER_NAME,
  isLegacyIsolatedHome,
  isolatedHomePath,
  selectionOf,
} from './codex-home.ts';
import { asText, parseObject, type ForeignObject } from './agent-json.ts';
import { writeOrRemove } from './owned-file.ts';
import { joinToml, resetOwnedTomlConfig, splitToml, writeOwnedTomlConfig } from './owned-toml.ts';
import { isSameApartFrom, parseToml, tomlString } from './toml.ts';

const isolatedConfig = `${CODEX_ISOLATED_HOME_PATH}/config.toml`;
const isolatedEnv = `${CODEX_ISOLATED_HOME_PATH}/env.json`;
const projectKeys = ['model', 'model_reasoning_effort'];

export function writeAiConfig(cwd: string, { baseUrl, apiKey, model, reasoningEffort }: WorkspaceAiCred): Promise<void> {
  return inFileQueue(resolveInside(cwd, CODEX_ISOLATED_HOME_PATH), async () => {
    const legacyHome = isLegacyIsolatedHome(cwd);
    const legacyKeys = !legacyHome && (await readWorkspaceFile(cwd, CODEX_LEGACY_ENV_PATH)) !== undefined;
    const project = {
      cwd,
      configPath: CODEX_CONFIG_PATH,
      statePath: '.codex/brivora-provider.json',
      ...(legacyKeys && { legacyOwnedKeys: projectKeys }),
    };
    const modelLine = model ? tomlString(model) : undefined;
    const effortLine = reasoningEffort ? tomlString(reasoningEffort) : undefined;

    // The owner's configuration first: it may refuse the change, and then nothing may be gone yet.
    if (legacyHome) await resetLegacyIsolatedHome(cwd);
    if (baseUrl || apiKey || (!model && !reasoningEffort)) {
      await resetOwnedTomlConfig(project);
    } else {
      const entries = [
        { key: 'model', value: modelLine },
        { key: 'model_reasoning_effort', value: effortLine },
      ];
      await writeOwnedTomlConfig({ ...project, entries });
    }
    await removeWorkspaceFile(cwd, CODEX_LEGACY_ENV_PATH);

    if (!baseUrl && !apiKey) {
      await removeIsolatedHome(cwd);
      return;
    }
    const lines = [
      ...(modelLine ? [`model = ${modelLine}`] : []),
      ...(effortLine ? [`model_reasoning_effort = ${effortLine}`] : []),
      `model_provider = ${tomlString(CODEX_PROVIDER_NAME)}`,
      '',
      `[model_providers.${CODEX_PROVIDER_NAME}]`,
      'name = "Brivora workspace provider"',
      `base_url = ${tomlString(baseUrl || OPENAI_API)}`,
      `env_key = ${tomlString(CODEX_KEY_ENV_NAME)}`,
      'wire_api = "responses"',
    ];
    await excludeFromGit(cwd, [`/${isolatedEnv}`, UNFINISHED_FILES]);
    const env = apiKey ? { [CODEX_KEY_ENV_NAME]: apiKey } : {};
    await writeWorkspaceFile(cwd, isolatedEnv, `${JSON.stringify(env, null, 2)}\n`, { mode: 0o600 });
    await writeWorkspaceFile(cwd, isolatedConfig, `${lines.join('\n')}\n`);
  });
}

/** Without its two files the home is no longer used. Codex keeps the conversations held with it there, so those stay. */
async function removeIsolatedHome(cwd: string): Promise<void> {
  await removeWorkspaceFile(cwd, isolatedConfig);
  await removeWorkspaceFile(cwd, isolatedEnv);
  await rmdir(resolveInside(cwd, CODEX_ISOLATED_HOME_PATH)).catch(() => undefined);
}

/** Takes out of the project's configuration the provider that older versions wrote there. */
async function resetLegacyIsolatedHome(cwd: string): Promise<void> {
  const text = await readWorkspaceFile(cwd, CODEX_CONFIG_PATH);
  if (text === undefined) return;
  let table: string | undefined;
  const remainingLines = splitToml(text).filter((line) => {
    if (/^\s*\[/.test(line)) table = /^\s*\[([^[\]]+)\]/.exec(line)?.[1]?.trim() ?? '';
    if (table === undefined) return !/^\s*(?:model|model_reasoning_effort|model_provider)\s*=/.test(line);
    return !/^model_providers\.workspace(?:\.|$)/.test(table);
  });
  while (remainingLines.at(-1)?.trim() === '') remainingLines.pop();
  const edited = joinToml(remainingLines);
  const isProviderOnly = isSameApartFrom(text, edited, (config) => {
    for (const key of [...projectKeys, 'model_provider']) delete config[key];
    const providers = config['model_providers'];
    if (typeof providers !== 'object' || !('workspace' in providers)) return;
    delete providers['workspace'];
    if (Object.keys(providers).length === 0) delete config['model_providers'];
  });
  if (!isProviderOnly) {
    throw new Error(
      `The workspace provider cannot be taken out of ${resolveInside(cwd, CODEX_CONFIG_PATH)} without harm to the rest of it; remove [model_providers.workspace] and model_provider there by hand.`,
    );
  }
  await writeOrRemove(cwd, CODEX_CONFIG_PATH, edited);
}

export async function readAiConfig(cwd: string): Promise<WorkspaceAiCred | undefined> {
  const home = isolatedHomePath(cwd);
  const config = (await readWorkspaceFile(cwd, home === CODEX_ISOLATED_HOME_PATH ? isolatedConfig : CODEX_CONFIG_PATH)) ?? '';
  const env = home === undefined ? undefined : await readWorkspaceFile(cwd, `${home}/env.json`);
  const provider = providerTable(config);
  if (provider === undefined) return undefined;
  const { base_url: baseUrl, wire_api: wireApi } = provider;
  const { model = null, reasoningEffort } = selectionOf(config);
  const cred: WorkspaceAiCred = {
    baseUrl: asText(baseUrl) ?? null,
    apiKey: asText(parseObject(env ?? '')?.[CODEX_KEY_ENV_NAME]) ?? null,
    model,
    wireApi: wireApi === 'chat' || wireApi === 'responses' ? wireApi : undefined,
    wireShape: 'openai-responses',
    reasoningEffort,
  };
  return cred.baseUrl || cred.apiKey || cred.model || cred.wireApi || cred.reasoningEffort ? cred : undefined;
}

/** What a configuration says of the workspace's provider; undefined when it is no TOML, which Codex refuses too. */
const providerTable = (config: string): ForeignObject | undefined =>
  ifPossible(() => asRecord(asRecord(parseToml(config)['model_providers'])?.[CODEX_PROVIDER_NAME]) ?? {});
