// For tests: a trading account at the stand-in of Alpaca.
import { openAlpaca } from '@corvask/uta-broker-alpaca/opened-alpaca-fixture.ts';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';

export async function openAtAlpaca(options: Parameters<typeof openAlpaca>[0] = {}) {
  const opened = await openAlpaca(options);
  const account = new UnifiedTradingAccount(opened.broker, { clock: opened.clock, log: { info: () => {}, warn: () => {} } });
  await account.connection.connect();
  const push = () => account.push(account.commit('test').hash);
  // The spread comes first, so these three win over anything of the same name in opened. With
  // await using, the account is closed when the test's block ends, also after a failure.
  return { ...opened, account, push, [Symbol.asyncDispose]: () => account.close() };
}
