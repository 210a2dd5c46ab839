import { BUILTIN_BROKER_PRESETS } from './presets.ts';

/** The preset of an account, and what its owner has entered in the fields of that preset. */
interface EnteredAccount {
  presetId: string;
  presetConfig: Record<string, unknown>;
}

/** Money counts as real unless the account is simulated or its settings clearly name a test mode. */
export function isRealMoney({ presetId, presetConfig }: EnteredAccount): boolean {
  const preset = BUILTIN_BROKER_PRESETS.find(({ id }) => id === presetId);
  const usual = preset?.schema.properties?.['mode'];
  const mode = presetConfig['mode'] ?? (typeof usual === 'object' ? usual.default : undefined);
  const isTest = presetConfig['sandbox'] === true || presetConfig['demoTrading'] === true || (typeof mode === 'string' && mode !== 'live');
  return preset?.engine !== 'mock' && !isTest;
}
