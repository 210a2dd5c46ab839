// Accounts of older releases name a broker engine and its settings; today's name a preset and the values filled into its form.
import { isRecord, membersOf } from '@corvask/base/is-record.ts';

export type LegacyUTA = Record<string, unknown> & { type: string };

/**
 * A string `presetId` settles it: such a record is already in today's form, even if it still
 * carries a `type`, and so is not migrated again.
 */
export const isLegacyUTA = (value: unknown): value is LegacyUTA =>
  isRecord(value) && typeof value['type'] === 'string' && typeof value['presetId'] !== 'string';

/** The account in today's form, undefined when its engine has no preset. */
export function migrateLegacyUTA(record: LegacyUTA): Record<string, unknown> | undefined {
  const settings = membersOf(record['brokerConfig']);
  const preset = presetOf(record.type, settings);
  if (preset === undefined) return undefined;
  // Only the fields named here survive. A numeric id of 7 becomes '7', and a missing one an empty
  // string. With `??`, an account stored as `enabled: false` stays disabled, while null counts as
  // absent.
  return {
    id: text(record['id']),
    ...(record['label'] !== undefined && { label: record['label'] }),
    presetId: preset[0],
    enabled: record['enabled'] ?? true,
    guards: record['guards'] ?? [],
    presetConfig: preset[1],
  };
}

type Preset = [presetId: string, presetConfig: Record<string, unknown>];

function presetOf(engine: string, settings: Record<string, unknown>): Preset | undefined {
  if (engine === 'ccxt') return exchangePreset(settings);
  if (engine === 'alpaca') {
    // Only a literal false means live. When `paper` is missing or anything else, the account comes
    // out as paper.
    return ['alpaca', { mode: settings['paper'] === false ? 'live' : 'paper', ...pick(settings, ['apiKey', 'apiSecret']) }];
  }
  if (engine === 'ibkr') return ['ibkr-tws', pick(settings, ['host', 'port', 'clientId', 'accountId'])];
  return undefined;
}

function exchangePreset(settings: Record<string, unknown>): Preset | undefined {
  const exchange = text(settings['exchange']).toLowerCase();
  const sandbox = Boolean(settings['sandbox']);
  const demoTrading = Boolean(settings['demoTrading']);
  // The secret may be stored under either name; `secret` wins unless it is empty.
  const keys = { ...settings, secret: settings['secret'] || settings['apiSecret'] };
  // Unlike `pick` alone, this also drops empty values, so a blank password leaves no field at all.
  const filled = (...names: string[]) => Object.fromEntries(Object.entries(pick(keys, names)).filter(([, value]) => Boolean(value)));
  switch (exchange) {
    case '':
      // Without an exchange there is no preset, and the whole migration gives undefined.
      return undefined;
    case 'okx':
    case 'bitget': // an account on test money must never come out as a live one
      return [exchange, { mode: sandbox || demoTrading ? 'demo' : 'live', ...filled('apiKey', 'secret', 'password') }];
    case 'bybit':
      // Sandbox is looked at first: with both flags set, the mode is testnet, not demo.
      return [exchange, { mode: sandbox ? 'testnet' : demoTrading ? 'demo' : 'live', ...filled('apiKey', 'secret') }];
    case 'hyperliquid':
      return [exchange, { mode: sandbox ? 'testnet' : 'live', ...filled('walletAddress', 'privateKey') }];
    default:
      // Any other exchange keeps its lowercased name and both flags as they are, since no single
      // mode is derived for it.
      return ['ccxt-custom', { exchange, sandbox, demoTrading, ...filled('apiKey', 'secret', 'password', 'walletAddress', 'privateKey') }];
  }
}

const text = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');

/**
 * Null passes through; only undefined and inherited members are left out.
 */
const pick = (from: Record<string, unknown>, names: string[]): Record<string, unknown> =>
  Object.fromEntries(names.filter((name) => Object.hasOwn(from, name) && from[name] !== undefined).map((name) => [name, from[name]]));
