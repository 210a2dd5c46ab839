// The pack of the engine "alpaca": what the trading service loads.
import { systemClock } from '@corvask/base/clock.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { alpacaBroker } from './alpaca-broker.ts';
import { configSchema } from './alpaca-settings.ts';

/**
 * A plain constant beside `createBroker`; nothing in this package reads it.
 */
export const BROKER_PACK_API_VERSION = 1;
export { BROKER_ENGINE } from './alpaca-broker.ts';
export { configSchema };

/**
 * Parsing comes first, so a blank key throws before a client exists. Settings that don't mention
 * `paper` give a paper account.
 */
export const createBroker = ({ id, label, brokerConfig }: { id: string; label: string; brokerConfig: unknown }): IBroker =>
  alpacaBroker({ id, label, settings: configSchema.parse(brokerConfig), fetch, clock: systemClock });
