// For tests: a trading account at the stand-in of the gateway.
import { openGateway } from '@corvask/uta-broker-ibkr/opened-gateway-fixture.ts';
import { eventually } from '@corvask/testing/eventually.ts';
import type { LimitSetting } from '@corvask/uta-protocol/limits.ts';
import { expect } from 'vitest';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';

export async function openAtGateway(
  options: Parameters<typeof openGateway>[0] = {},
  guards: LimitSetting[] = [],
  more: { recordsOrdersElsewhere?: boolean } = {},
) {
  const opened = await openGateway(options);
  const settings = { clock: opened.clock, log: { info: () => {}, warn: () => {} }, guards, ...more };
  const account = new UnifiedTradingAccount(opened.broker, settings);
  await account.connection.connect();
  await account.market.learnInstrument('ibkr|265598');
  const now = {
    ...opened,
    account,
    push: () => now.account.push(now.account.commit('test').hash),
    /** Goes on with what the ledger holds, after what has happened `meanwhile`. */
    async restart(meanwhile?: () => void) {
      await now.account.close();
      meanwhile?.();
      const ledger = { savedState: now.account.git.exportState() };
      now.account = new UnifiedTradingAccount(opened.connectAgain(), { ...settings, ledger });
      // Its old connection may just be ending, and then the first try fails.
      await eventually(() => expect(now.account.connection.getHealthInfo()).toMatchObject({ status: 'healthy', connecting: false }));
    },
    async [Symbol.asyncDispose]() {
      await now.account.close();
      await opened[Symbol.asyncDispose]();
    },
  };
  return now;
}
