// The pack of the engine "ccxt": what the trading service loads.
import { systemClock } from '@corvask/base/clock.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { ccxtBroker } from './ccxt-broker.ts';
import { configSchema } from './exchange-settings.ts';

export const BROKER_PACK_API_VERSION = 1;
export { BROKER_ENGINE } from './ccxt-broker.ts';
export { configSchema };

export const createBroker = ({ id, label, brokerConfig }: { id: string; label: string; brokerConfig: unknown }): IBroker =>
  ccxtBroker({ id, label, settings: configSchema.parse(brokerConfig), fetch, clock: systemClock });
