// For tests: a trading account at the stand-in of the gateway.
import { openGateway } from '@corvask/uta-broker-ibkr/opened-gateway-fixture.ts';
import type { LimitSetting } from '@corvask/uta-protocol/limits.ts';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';

export async function openAtGateway(options: Parameters<typeof openGateway>[0] = {}, guards: LimitSetting[] = []) {
  const opened = await openGateway(options);
  const account = new UnifiedTradingAccount(opened.broker, { clock: opened.clock, log: { info: () => {}, warn: () => {} }, guards });
  await account.connection.connect();
  await account.market.learnInstrument('ibkr|265598');
  return {
    ...opened,
    account,
    push: () => account.push(account.commit('test').hash),
    async [Symbol.asyncDispose]() {
      await account.close();
      await opened[Symbol.asyncDispose]();
    },
  };
}
