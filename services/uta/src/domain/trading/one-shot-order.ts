import { errorMessage } from '@corvask/base/error-code.ts';
import type { PushResult, WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import { inWords } from '@corvask/uta-protocol/order-words.ts';
import type { UnifiedTradingAccount } from './unified-trading-account.ts';

export type OneShotOutcome = { ok: true; result: PushResult } | { ok: false; phase: 'stage' | 'commit' | 'push'; error: string };

/** Stages, commits and pushes one operation. It never takes along what somebody else has staged. */
export async function executeOneShotOrder(
  account: Pick<UnifiedTradingAccount, 'learnInstrument' | 'status' | 'commit' | 'push'>,
  message: string,
  stage: () => unknown,
  /** What an order is for. */
  nerithId?: string,
): Promise<OneShotOutcome> {
  let phase: 'stage' | 'commit' | 'push' = 'stage';
  try {
    if (nerithId !== undefined) await account.learnInstrument(nerithId);
    assertNothingStaged(account.status());
    stage();
    phase = 'commit';
    const { hash } = account.commit(message);
    phase = 'push';
    return { ok: true, result: await account.push(hash) };
  } catch (error) {
    return { ok: false, phase, error: errorMessage(error) };
  }
}

function assertNothingStaged({ staged, pendingHash }: WalletStatus): void {
  if (staged.length === 0 || pendingHash !== null) return; // a pending commit refuses by itself
  throw new Error(
    `Other operations are staged and would be sent too: ${staged.map((operation) => inWords(operation)).join('; ')}. Commit them, then push or reject that commit first.`,
  );
}
