// For tests: a trading account at the stand-in of OKX.
import { openOkx } from '@corvask/uta-broker-ccxt/opened-okx-fixture.ts';
import { UnifiedTradingAccount } from '../../../src/domain/trading/unified-trading-account.ts';

export async function openAccount(options: Parameters<typeof openOkx>[0] = {}) {
  const opened = await openOkx(options);
  const lines: string[] = [];
  const log = { info: (line: string) => void lines.push(line), warn: (line: string) => void lines.push(line) };
  const account = new UnifiedTradingAccount(opened.broker, { clock: opened.clock, log });
  await account.waitForConnect();
  const push = () => account.push(account.commit('test').hash);
  return { ...opened, account, push, lines, [Symbol.asyncDispose]: () => account.close() };
}
