import { errorMessage } from '@corvask/base/error-code.ts';
import type { PushResult } from '@corvask/uta-protocol/ledger.ts';
import type { UnifiedTradingAccount } from './unified-trading-account.ts';

export type OneShotOutcome = { ok: true; result: PushResult } | { ok: false; phase: 'stage' | 'commit' | 'push'; error: string };

/** Stages, commits and pushes one operation. What an agent has staged neither goes along nor stands in its way. */
export async function executeOneShotOrder(
  account: Pick<UnifiedTradingAccount, 'market' | 'git' | 'commit' | 'push'>,
  message: string,
  stage: () => unknown,
  /** What an order is for. */
  nerithId?: string,
): Promise<OneShotOutcome> {
  let phase: 'stage' | 'commit' | 'push' = 'stage';
  let takeBack: (() => void) | undefined;
  try {
    if (nerithId !== undefined) await account.market.learnInstrument(nerithId);
    takeBack = account.git.setAside();
    stage();
    phase = 'commit';
    const { hash } = account.commit(message);
    phase = 'push';
    return { ok: true, result: await account.push(hash) };
  } catch (error) {
    takeBack?.();
    return { ok: false, phase, error: errorMessage(error) };
  }
}
