// The brokers that an account can be made for: the owner's form, and what the broker's engine gets from it.
// A form field that holds a secret has "key", "secret", "password" or "token" in its name; the settings mask by that.
import { createHash, randomUUID } from 'node:crypto';
import * as z from 'zod';
import { exchangeIdOf, triedExchanges } from './exchange-names.ts';

export interface BrokerPreset {
  id: string;
  label: string;
  description: string;
  engine: string;
  configSchema: z.ZodType<Record<string, unknown>>;
  /** Turns checked form values into the settings of the engine. */
  toEngineConfig: (form: Record<string, unknown>) => Record<string, unknown>;
  /** The form fields that tell one brokerage account from another. */
  identity: readonly string[];
}

/** Copied from a page, a key often brings a blank along, and would then count as another one. */
const trimmedText = z.string().trim();
const secret = trimmedText.min(1);
/** The one that was made up for the key, as exchanges call it. Their password is that of the login. */
const passphraseLabel = { title: 'Passphrase' };
/** Without a port in the form, no real money is traded. */
const paperGatewayPort = 7497;

function preset<S extends z.ZodObject>({
  form,
  toEngineConfig,
  ...rest
}: Omit<BrokerPreset, 'configSchema' | 'toEngineConfig' | 'identity'> & {
  form: S;
  identity: readonly (keyof z.output<S> & string)[];
  toEngineConfig: (form: z.output<S>) => Record<string, unknown>;
}): BrokerPreset {
  return { ...rest, configSchema: form, toEngineConfig: (values) => toEngineConfig(form.parse(values)) };
}

const presets: readonly BrokerPreset[] = [
  preset({
    id: 'mock-simulator',
    label: 'Simulator',
    description: 'A paper account inside Brivora. It needs no broker, no key and no network, and begins anew with each start.',
    engine: 'mock',
    form: z.object({
      cash: z.coerce.number().default(100_000).meta({ title: 'Starting cash (USD)' }),
      _instanceId: z.string().optional().meta({ readOnly: true }),
    }),
    identity: ['_instanceId'],
    toEngineConfig: ({ cash }) => ({ cash }),
  }),
  preset({
    id: 'okx',
    label: 'OKX',
    description: 'Crypto spot and derivatives.',
    engine: 'ccxt',
    form: z.object({ mode: z.enum(['live', 'demo']).default('live'), apiKey: secret, secret, password: secret.meta(passphraseLabel) }),
    identity: ['mode', 'apiKey'],
    // Either flag has meant the demo venue here, so both are given: a demo account never reaches the live one.
    toEngineConfig: ({ mode, ...keys }) => ({ exchange: 'okx', sandbox: mode === 'demo', demoTrading: mode === 'demo', ...keys }),
  }),
  preset({
    id: 'bybit',
    label: 'Bybit',
    description: 'Crypto spot and derivatives.',
    engine: 'ccxt',
    form: z.object({ mode: z.enum(['live', 'demo', 'testnet']).default('live'), apiKey: secret, secret }),
    identity: ['mode', 'apiKey'],
    toEngineConfig: ({ mode, ...keys }) => ({ exchange: 'bybit', sandbox: mode === 'testnet', demoTrading: mode === 'demo', ...keys }),
  }),
  preset({
    id: 'hyperliquid',
    label: 'Hyperliquid',
    description: 'On-chain perpetuals, signed with a wallet key.',
    engine: 'ccxt',
    form: z.object({ mode: z.enum(['live', 'testnet']).default('live'), walletAddress: trimmedText.min(1), privateKey: secret }),
    identity: ['mode', 'walletAddress'],
    toEngineConfig: ({ mode, ...keys }) => ({ exchange: 'hyperliquid', sandbox: mode === 'testnet', demoTrading: false, ...keys }),
  }),
  preset({
    id: 'bitget',
    label: 'Bitget',
    description: 'Crypto spot and derivatives.',
    engine: 'ccxt',
    form: z.object({ mode: z.enum(['live', 'demo']).default('live'), apiKey: secret, secret, password: secret.meta(passphraseLabel) }),
    identity: ['mode', 'apiKey'],
    toEngineConfig: ({ mode, ...keys }) => ({ exchange: 'bitget', sandbox: false, demoTrading: mode === 'demo', ...keys }),
  }),
  preset({
    id: 'ccxt-custom',
    label: 'Other crypto exchange',
    description: 'Any other exchange: coins only, by market and limit orders. At some of them only prices and worth can be read.',
    engine: 'ccxt',
    form: z.object({
      exchange: z.string().overwrite(exchangeIdOf).min(1).meta({ examples: triedExchanges }),
      sandbox: z.boolean().default(false),
      demoTrading: z.boolean().default(false),
      apiKey: trimmedText.optional(),
      secret: trimmedText.optional(),
      password: trimmedText.optional().meta(passphraseLabel),
      walletAddress: trimmedText.optional(),
      privateKey: trimmedText.optional(),
    }),
    identity: ['exchange', 'sandbox', 'demoTrading', 'apiKey', 'walletAddress'],
    toEngineConfig: (form) => form,
  }),
  preset({
    id: 'alpaca',
    label: 'Alpaca',
    description: 'US stocks and crypto.',
    engine: 'alpaca',
    form: z.object({ mode: z.enum(['paper', 'live']).default('paper'), apiKey: secret, apiSecret: secret }),
    identity: ['mode', 'apiKey'],
    toEngineConfig: ({ mode, ...keys }) => ({ paper: mode === 'paper', ...keys }),
  }),
  preset({
    id: 'ibkr-tws',
    label: 'IBKR',
    description: 'Stocks, options, futures and more, through the broker’s own program on this computer.',
    engine: 'ibkr',
    form: z.object({
      host: z.string().min(1).optional().meta({ description: 'Empty as long as TWS or IB Gateway runs on this computer.' }),
      port: z.coerce.number().int().min(1).max(65_535).optional().meta({
        description: 'In TWS 7496 for real money and 7497 for paper money, in IB Gateway 4001 and 4002. Empty: 7497.',
      }),
      clientId: z.coerce.number().int().min(0).optional().meta({ description: 'Empty: Brivora chooses one.' }),
      accountId: trimmedText.optional().meta({ description: 'For real money, such as U1234567. It stands in TWS, too.' }),
    }),
    identity: ['host', 'port', 'accountId'],
    toEngineConfig: ({ host = '127.0.0.1', port = paperGatewayPort, ...form }) => ({ host, port, ...form }),
  }),
];

/** The presets as the settings show them, with their forms as JSON Schema. */
export const BUILTIN_BROKER_PRESETS = presets.map(({ id, label, description, engine, configSchema }) => ({
  id,
  label,
  description,
  engine,
  // Worked out when it is asked for: every process loads this, and hardly any shows a form.
  get schema() {
    return z.toJSONSchema(configSchema, { io: 'input' });
  },
}));

export function getBrokerPreset(id: string): BrokerPreset {
  const found = presets.find((candidate) => candidate.id === id);
  if (found === undefined) throw new Error(`Unknown broker preset: ${id}`);
  return found;
}

/** The account id of a broker identity: the preset's id and a digest, so other keys for one account make another id. */
export function deriveUtaId({ id, identity, configSchema }: BrokerPreset, presetConfig: Record<string, unknown>): string {
  const form = configSchema.safeParse(presetConfig).data ?? presetConfig; // defaults filled in where the form is whole
  const digest = createHash('sha256').update(JSON.stringify(identity.map((field) => form[field] ?? null)));
  return `${id}-${digest.digest('hex').slice(0, 8)}`;
}

/** Names the account at the broker, whatever preset and spelling lead there. One that cannot be reached yet has its id's identity. */
export function brokerageAccountKey(broker: BrokerPreset, presetConfig: Record<string, unknown>): string {
  const form = broker.configSchema.safeParse(presetConfig);
  if (!form.success || broker.engine === 'mock') return deriveUtaId(broker, presetConfig);
  const { exchange, sandbox, demoTrading, paper, apiKey, walletAddress, host, port, accountId } = broker.toEngineConfig(form.data);
  const real = !sandbox && !demoTrading && !paper; // no key is good for two venues without real money
  const machine = /^(localhost|\[?::1\]?)$/i.test(String(host)) ? '127.0.0.1' : host;
  const wallet = /^0x[\da-f]+$/i.test(String(walletAddress)) ? String(walletAddress).toLowerCase() : walletAddress;
  return JSON.stringify([broker.engine, exchange, real, apiKey, wallet, machine, port, accountId].map((part) => part ?? ''));
}

/** Tells one simulated account from the next: goes into the form as `_instanceId`. */
export const mintInstanceId = (): string => randomUUID();
