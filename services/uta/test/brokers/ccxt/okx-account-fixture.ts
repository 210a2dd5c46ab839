// For tests: a trading account at the stand-in of OKX.
import { openOkx } from '@corvask/uta-broker-ccxt/opened-okx-fixture.ts';
import { UnifiedTradingAccount, type UnifiedTradingAccountOptions } from '../../../src/domain/trading/unified-trading-account.ts';

export async function openAtOkx(options: Parameters<typeof openOkx>[0] = {}) {
  const opened = await openOkx(options);
  const lines: string[] = [];
  const log = { info: (line: string) => void lines.push(line), warn: (line: string) => void lines.push(line) };
  const { clock } = opened;
  const account = new UnifiedTradingAccount(opened.broker, { clock, log });
  await account.connection.connect();
  const now = {
    ...opened,
    account,
    lines,
    push: () => now.account.push(now.account.commit('test').hash),
    /** Goes on with what the ledger holds. */
    async restart(known: Pick<UnifiedTradingAccountOptions, 'newerSnapshot'> = {}) {
      await now.account.close();
      const ledger = { savedState: now.account.git.exportState() };
      now.broker = opened.connectAgain();
      now.account = new UnifiedTradingAccount(now.broker, { ...known, clock, log, ledger });
      await now.account.connection.connect();
    },
    [Symbol.asyncDispose]: () => now.account.close(),
  };
  return now;
}
