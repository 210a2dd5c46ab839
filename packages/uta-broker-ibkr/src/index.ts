// The pack of the engine "ibkr": what the trading service loads.
import { systemClock } from '@corvask/base/clock.ts';
import type { IBroker } from '@corvask/uta-protocol/broker.ts';
import { configSchema } from './gateway-settings.ts';
import { ibkrBroker } from './ibkr-broker.ts';

export const BROKER_PACK_API_VERSION = 1;
export { BROKER_ENGINE } from './ibkr-broker.ts';
export { configSchema };

export const createBroker = ({ id, label, brokerConfig }: { id: string; label: string; brokerConfig: unknown }): IBroker =>
  ibkrBroker({ id, label, settings: configSchema.parse(brokerConfig), clock: systemClock });
