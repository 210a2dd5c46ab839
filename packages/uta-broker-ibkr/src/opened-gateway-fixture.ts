// For tests: a broker at the stand-in of the gateway.
import { ibkrGateway } from '@corvask/testing/ibkr-gateway.ts';
import { eagerClock } from '@corvask/testing/manual-clock.ts';
import { configSchema } from './gateway-settings.ts';
import { ibkrBroker } from './ibkr-broker.ts';

type Options = Parameters<typeof ibkrGateway>[0];

/** Not connected yet. */
export async function unopenedGateway(options: Options = {}) {
  const clock = eagerClock();
  const gateway = await ibkrGateway({ clock, ...options });
  /** One more connection to the same gateway. */
  const connectAgain = (settings: { clientId?: number } = {}) => {
    const parsed = configSchema.parse({ host: '127.0.0.1', port: gateway.port, ...settings });
    return ibkrBroker({ id: 'ibkr', label: 'IBKR', settings: parsed, clock });
  };
  const broker = connectAgain();
  return {
    gateway,
    clock,
    broker,
    connectAgain,
    async [Symbol.asyncDispose]() {
      await broker.close();
      await gateway[Symbol.asyncDispose]();
    },
  };
}

export async function openGateway(options: Options = {}) {
  const opened = await unopenedGateway(options);
  await opened.broker.init();
  return opened;
}
