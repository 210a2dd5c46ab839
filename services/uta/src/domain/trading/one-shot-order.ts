// The owner's own orders, which he has read on the page that sends them.
import { errorMessage } from '@corvask/base/error-code.ts';
import { inQueue } from '@corvask/base/write-queue.ts';
import type { OpenOrder } from '@corvask/uta-protocol/broker.ts';
import type { Operation, PushResult } from '@corvask/uta-protocol/ledger.ts';
import type { CloseAtOnceParams } from '@corvask/uta-protocol/order-params.ts';
import { withWayMade } from './making-way.ts';
import type { UnifiedTradingAccount } from './unified-trading-account.ts';

type Phase = 'stage' | 'commit' | 'push';
export type OneShotOutcome = { ok: true; result: PushResult } | { ok: false; phase: Phase; error: string };

interface OneShotOptions {
  /** What the order is for. */
  nerithId?: string;
  /** An order of this name goes out once: asked for again, it gives what has become of it. */
  clientOrderId?: string | undefined;
  /** Throws when the order would do something else by now than its owner has read. One that has gone out isn't asked. */
  assertAsRead?: () => Promise<void>;
  /** Gives those that make way for a purchase, and throws when they can't. */
  readOrdersMakingWay?: () => Promise<OpenOrder[]>;
  /** Gives the order itself where it only ends what is held: that goes past a commit that waits. */
  prepareWayOut?: () => Operation | undefined;
  /** After this time a way out isn't sent. */
  until?: number;
}

/**
 * Stages, commits and pushes one operation. What an agent has staged neither goes along nor stands in its way. A commit that waits for the
 * owner does, unless the order ends a position: he decides on that one first.
 */
export function executeOneShotOrder(
  account: Pick<UnifiedTradingAccount, 'market' | 'git' | 'commit' | 'push' | 'sendAheadOfPending'>,
  message: string,
  stage: () => unknown,
  { nerithId, clientOrderId, readOrdersMakingWay, assertAsRead, prepareWayOut, until = Infinity }: OneShotOptions = {},
): Promise<OneShotOutcome> {
  return sendOnce(account, clientOrderId, async (enterPhase) => {
    if (nerithId !== undefined) await account.market.learnInstrument(nerithId);
    const makingWay = (await readOrdersMakingWay?.()) ?? [];
    await assertAsRead?.();
    const { git } = account;
    const { staged, pendingHash } = git.status();
    const isOwn = clientOrderId !== undefined && staged.some((one) => 'clientOrderId' in one && one.clientOrderId === clientOrderId);
    if (pendingHash !== null && isOwn) {
      enterPhase('push');
      return account.push(pendingHash, undefined, makingWay); // it could not be sent before
    }
    const hasMoreGoneOut = sendingNotedFrom(git);
    const wayOut = pendingHash === null ? undefined : prepareWayOut?.();
    if (wayOut) {
      const operations = withWayMade([wayOut], makingWay);
      const decide = async () => {
        if (hasMoreGoneOut()) await assertAsRead?.(); // it may have ended the position
        enterPhase('push');
        return operations;
      };
      return account.sendAheadOfPending(operations, message, until, decide);
    }
    const { hash } = git.withoutDrafts(() => {
      stage();
      enterPhase('commit');
      return account.commit(message);
    });
    enterPhase('push');
    return account.push(hash, undefined, makingWay);
  });
}

/** Ends a position before any pending commit. After the time `until` nothing is sent. */
export const closeAtOnce = (
  account: Pick<UnifiedTradingAccount, 'git' | 'prepareClose' | 'sendAheadOfPending'>,
  message: string,
  params: CloseAtOnceParams,
  until: number,
  assertAsRead?: OneShotOptions['assertAsRead'],
): Promise<OneShotOutcome> =>
  sendOnce(account, params.clientOrderId, async (enterPhase) => {
    const hasMoreGoneOut = sendingNotedFrom(account.git);
    // Both ask the broker. What he has just bought may not be listed yet: `assertAsRead` waits for that.
    const preparing = account.prepareClose(params).catch(() => undefined);
    await assertAsRead?.();
    const operations = (await preparing) ?? (await account.prepareClose(params));
    enterPhase('push');
    // How much a stop has left to guard depends on what has gone out meanwhile, such as from another window.
    const decide = async () => {
      if (!params.reduceFirst?.length || !hasMoreGoneOut()) return operations;
      enterPhase('stage');
      const operationsNow = await account.prepareClose(params);
      enterPhase('push');
      return operationsNow;
    };
    return account.sendAheadOfPending(operations, message, until, decide);
  });

/** Tells later whether other orders have gone out since, or are on their way. */
function sendingNotedFrom(git: UnifiedTradingAccount['git']): () => boolean {
  const { commitCount } = git;
  return () => git.commitCount !== commitCount || git.status().sending !== undefined;
}

/**
 * A second request for an order that is on its way waits for the first, and finds its outcome in the ledger. `enterPhase` notes the phase
 * that a failure belongs to.
 */
async function sendOnce(
  { git }: Pick<UnifiedTradingAccount, 'git'>,
  clientOrderId: string | undefined,
  send: (enterPhase: (phase: Phase) => void) => Promise<PushResult>,
): Promise<OneShotOutcome> {
  let phase: Phase = 'stage';
  const run = () => send((next) => (phase = next));
  try {
    const result =
      clientOrderId === undefined ? run() : inQueue(`order ${clientOrderId}`, async () => git.outcomeOf(clientOrderId) ?? run());
    return { ok: true, result: await result };
  } catch (error) {
    return { ok: false, phase, error: errorMessage(error) };
  }
}
