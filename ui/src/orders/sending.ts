// What became of an order or a decision is what the ledger says, whatever became of the answer.
import { errorMessage, ifPossible } from '@corvask/base/error-code.ts';
import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import { validForMs } from '@corvask/uta-protocol/venue-writes.ts';
import { ApiError, get, noAnswerText, queryClient, TRADING_UNREACHABLE } from '../api.ts';
import { showMessage } from '../dialog.tsx';
import { accountPath, commitQuery } from '../trading-queries.ts';

/** What was sent may be on its way, or carried out. */
export class UnansweredError extends Error {
  override name = 'UnansweredError';
}

/** What was sent without an answer. */
interface LostAnswer {
  /** The name of the order, or the hash of the commit, by which the ledger knows it. */
  name: string;
  at: number;
  message: string;
  /** The owner's own trade in words, and where it was to go. What he has approved of others stays on the page until it is sent. */
  own?: { accountId: string; what: string } | undefined;
}

/** The browser keeps them, since the owner may ask for the same once more in another window, or after he has loaded the page anew. */
const storage: Record<string, string> = ifPossible(() => localStorage) ?? {};
const storageKey = 'lost-answers';
const maxAgeMs = 24 * 60 * 60_000;
const readLostAnswers = () =>
  new Map(
    Object.entries(ifPossible(() => JSON.parse(storage[storageKey] ?? '{}') as Record<string, LostAnswer>) ?? {}).filter(
      ([, { at }]) => Date.now() - at < maxAgeMs,
    ),
  );
/** Undefined forgets it. */
function keepLostAnswer(asked: string, lost: LostAnswer | undefined): void {
  const { [asked]: _before, ...others } = Object.fromEntries(readLostAnswers());
  ifPossible(() => (storage[storageKey] = JSON.stringify({ ...others, ...(lost && { [asked]: lost }) })));
}

/** What was sent without an answer for the same. `error` says so for as long as it may still arrive. */
export function lostAnswerTo(asked: string): { name: string; error: UnansweredError | undefined } | undefined {
  const lost = readLostAnswers().get(asked);
  return lost && { name: lost.name, error: Date.now() - lost.at < validForMs ? new UnansweredError(lost.message) : undefined };
}

/** The owner has read what became of it: whoever asks for the same again means another one. */
export const forgetLostAnswer = (asked: string): void => keepLostAnswer(asked, undefined);

/** Of own orders whose answer was lost, and of which the owner has read here that they never went out. */
export const namesUnsent = new Set<string>();

/**
 * Tells of own orders that never went out, though their owner may believe it: he has loaded the page anew while they were on their way, or Brivora has ended
 * then.
 */
export function tellOfUnsentOrders(): void {
  for (const [asked, lost] of readLostAnswers()) tellLaterIfUnsent(asked, lost);
}

/** Once it can't arrive any more. */
function tellLaterIfUnsent(asked: string, { name, at, own }: LostAnswer): void {
  if (!own) return;
  const tellIfUnsent = async (): Promise<void> => {
    if (readLostAnswers().get(asked)?.at !== at) return; // told in another window, or sent once more since
    const error: unknown = await assertSent(own.accountId, name).catch((problem: unknown) => problem);
    if (error instanceof ApiError && error.answer['error'] === 'Commit not found') {
      forgetLostAnswer(asked);
      namesUnsent.add(name);
      await showMessage('An order of yours was not sent', own.what);
    } else if (error) setTimeout(() => void tellIfUnsent(), 10_000); // trading is away, or the broker takes its time
  };
  setTimeout(() => void tellIfUnsent(), at + validForMs - Date.now());
}

/** Throws also while the order is on its way, or may go out yet: it has a commit once the broker has answered. */
async function assertSent(accountId: string, name: string): Promise<void> {
  const { staged, sending } = await get<JsonForm<WalletStatus>>(`${accountPath(accountId)}/wallet/status`);
  if ([...staged, ...(sending?.operations ?? [])].some(isNamed(name))) throw new UnansweredError(noAnswerText);
  await queryClient.fetchQuery({ ...commitQuery(accountId, name), staleTime: 0 });
}

/** Whether an operation is the order of this name. */
export const isNamed =
  (name: string) =>
  (one: JsonOperation): boolean =>
    'clientOrderId' in one && one.clientOrderId === name;

/** The commits of own orders whose end the owner has read where he sent them. Another card would tell it again, for as long as he stays on the page. */
export const outcomesRead = new Set<string>();

/** Whether trading was away. It may have taken an earlier request of the same order before. */
const isTradingAway = (error: unknown): boolean => error instanceof ApiError && error.answer['error'] === TRADING_UNREACHABLE;

/** What the owner reads above an order that he could send. */
export const sentNote = (error: unknown): string =>
  error instanceof UnansweredError ? 'Nobody knows yet whether it was sent' : 'Nothing is sent yet';

/** Whether the system has said that nothing was sent. */
const saysNothingSent = (error: unknown): boolean =>
  error instanceof ApiError && (error.status < 500 || error.answer['phase'] !== undefined || isTradingAway(error));

/**
 * Sends the commit of this hash, or the order of this name, and gives its commit. After a failure the ledger is asked: the error counts
 * only where that knows nothing of it, or where the commit is no longer the one that the owner has read. `asked` is the same for all that
 * ask for the same, and `what` the owner's own trade in words.
 */
export async function sendAndFindCommit(
  accountId: string,
  name: string,
  send: () => Promise<{ hash: string }>,
  { asked = name, what }: { asked?: string; what?: string } = {},
): Promise<{ hash: string }> {
  const earlier = readLostAnswers().get(asked);
  namesUnsent.delete(name);
  // Before it goes out: the owner may load the page anew while he waits.
  const own = what === undefined ? undefined : { accountId, what };
  keepLostAnswer(asked, { name, at: Date.now(), message: noAnswerText, own });
  try {
    const commit = await send();
    forgetLostAnswer(asked);
    await queryClient.prefetchQuery(commitQuery(accountId, commit.hash)); // else the card would be empty for a moment
    return commit;
  } catch (error) {
    const hasChanged = error instanceof ApiError && error.answer['code'] === 'PENDING_HASH_CONFLICT' && error.answer['busy'] !== true;
    const commit = hasChanged
      ? undefined
      : await queryClient.fetchQuery({ ...commitQuery(accountId, name), staleTime: 0 }).catch(() => undefined);
    if (commit !== undefined) {
      forgetLostAnswer(asked);
      return commit;
    }
    if (hasChanged || saysNothingSent(error)) {
      keepLostAnswer(asked, earlier);
      throw earlier && isTradingAway(error) ? new UnansweredError(earlier.message) : error;
    }
    const message = errorMessage(error);
    const lost = { name, at: Date.now(), message, own };
    keepLostAnswer(asked, lost);
    tellLaterIfUnsent(asked, lost);
    throw new UnansweredError(message);
  }
}
