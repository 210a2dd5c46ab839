/*
 * Builds an account's broker in a fixed order: the preset checks the settings and turns them into
 * the engine's config, the engine is loaded, checks that config itself and creates the broker. An
 * exchange-rate converter is handed over last, if there is one and the broker takes it.
 */
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import type { FxConverter } from '@corvask/uta-protocol/fx.ts';
import { getBrokerPreset } from '@corvask/uta-protocol/presets.ts';
import * as z from 'zod';
import { accountIdStorage } from '../current-account.ts';
import type { LoadBrokerEngine } from './engine-loader.ts';

export interface BrokerAccountConfig {
  id: string;
  label?: string | undefined;
  presetId: string;
  presetConfig: Record<string, unknown>;
  keyless?: boolean;
}

/** The broker of an account, not yet connected. Fails on settings that its preset or its engine refuses. */
export async function createBroker(
  { id, label = id, presetId, presetConfig, keyless = false }: BrokerAccountConfig,
  { loadBrokerEngine, fxService }: { loadBrokerEngine: LoadBrokerEngine; fxService?: FxConverter },
): Promise<IBroker> {
  const preset = getBrokerPreset(presetId);
  const form = preset.configSchema.safeParse(presetConfig);
  if (!form.success) throw new Error(`The settings do not fit ${preset.label}: ${z.prettifyError(form.error)}`);
  const engineConfig = preset.toEngineConfig(form.data);
  const engine = await loadBrokerEngine(preset.engine);
  // Called only for its throw; the engine is given `engineConfig` as it stands, not the parsed
  // result.
  engine.configSchema.parse(engineConfig);
  // `keyless` is added after the check, so the engine's schema never sees it.
  const broker = accountIdStorage.run(id, () => engine.createBroker({ id, label, brokerConfig: { ...engineConfig, keyless } }));
  if (fxService !== undefined) broker.setFxService?.(fxService);
  return broker;
}
