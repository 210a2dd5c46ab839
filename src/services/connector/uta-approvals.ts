// Carries out the owner's decisions in chat about waiting commits. Money moves here: each decision is about the very commit that
// he saw and is valid for a minute, and he learns its result, also when an answer was lost on the way.
import type { Clock } from '@corvask/base/clock.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { plainInChat } from '@corvask/base/plain-words.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';
import { ConnectorRefusedError, type ConnectorClient } from '@corvask/connector-protocol/connector-client.ts';
import { isConnectorActionExpired } from '@corvask/connector-protocol/chat-request.ts';
import {
  maxUtaOperationsInChat,
  utaFailureMessage,
  type ConnectorUtaFailureReason,
  type ConnectorUtaRequest,
  type ConnectorUtaResult,
} from '@corvask/connector-protocol/uta-review.ts';
import type { OperationStatus } from '@corvask/uta-protocol/ledger.ts';
import { neutralFormats as formats, withoutNumbers } from '@corvask/uta-protocol/number-formats.ts';
import type { OutcomeReport } from '@corvask/uta-protocol/outcome-words.ts';
import { UTAHttpError } from '@corvask/uta-protocol/uta-http-error.ts';
import { WRITE_TOO_LATE } from '@corvask/uta-protocol/venue-writes.ts';
import type { Weighed } from '@corvask/uta-protocol/weigh.ts';
import { ordersMakingWayIn, warningLines } from '@corvask/uta-protocol/weighed-words.ts';
import { describeTradingMode, type TradingModePolicy } from '../trading-mode.ts';
import type { UTAAccountSDK } from '../uta-client/uta-account-sdk.ts';
import { readOutcomes, weighOperations, type ReportingAccount } from '../uta-client/worded-operations.ts';
import { buildConnectorUtaReview, linesThatFit, shortLine, type FindHeldUpPlan, type ReviewedAccounts } from './uta-review.ts';

/** For so long the result of a decision is sent again when the owner's chat can't be reached, and one that isn't known is looked for. */
const resultDeliveryMs = 60 * 60_000;
/** A broker may take no requests for minutes. After so long the owner's other requests go on, and this one is looked at again. */
const maxPushMs = 10_000;
/** The same for each later look at what came of an order whose answer was lost: its broker may stay silent. */
const maxLookMs = 1000;

type DecidedAccount = NonNullable<Awaited<ReturnType<ReviewedAccounts['get']>>> &
  ReportingAccount &
  Pick<UTAAccountSDK, 'id' | 'label' | 'push' | 'reject'>;

export interface UtaRequestOptions {
  accounts: Pick<ReviewedAccounts, 'listUTAs'> & { get(id: string): Promise<DecidedAccount | undefined> };
  tradingModePolicy: () => Promise<Pick<TradingModePolicy, 'mode'>>;
  heldUpPlan?: FindHeldUpPlan | undefined;
  client: Pick<ConnectorClient, 'presentUta' | 'failUta'>;
  clock: Clock;
  warn: (text: string) => void;
}

/** A request that is not carried out, and what the owner reads. */
class Refusal extends Error {
  readonly reason: ConnectorUtaFailureReason;
  constructor(reason: ConnectorUtaFailureReason, message = utaFailureMessage(reason)) {
    super(message);
    this.reason = reason;
  }
}

/**
 * Gives a function that carries out a request and tells whether it is finished; else it is to be tried again, at once or "later".
 */
export function createUtaRequests({ accounts, tradingModePolicy, heldUpPlan, client, clock, warn }: UtaRequestOptions) {
  const assertFresh = ({ createdAt }: ConnectorUtaRequest) => {
    if (isConnectorActionExpired(createdAt, clock.now())) throw new Refusal('expired');
  };

  const decide = async (request: ConnectorUtaRequest, wasUnknown: boolean): Promise<ConnectorUtaResult | 'underway' | undefined> => {
    const { action, utaId } = request;
    if (action === 'review') {
      assertFresh(request);
      return undefined;
    }
    const { mode } = await tradingModePolicy();
    if (mode === 'lite') throw new Refusal('unavailable', describeTradingMode('lite'));
    if (!utaId) throw new Refusal('not_found');
    const { pendingHash, endedPositionsText } = request;
    if (!pendingHash) throw new Refusal('conflict');
    const account = await accounts.get(utaId);
    if (account === undefined) throw new Refusal('not_found');
    const error = (message: string): ConnectorUtaResult => ({ kind: 'error', utaId, message });
    const { pendingMessage, pendingHash: currentHash, staged, sending } = await account.status();
    // It may have been carried out before, with the answer lost. Then he gets the result, so that he doesn't order the same again.
    if (currentHash !== pendingHash) {
      const [hash = ''] = pendingHash.split('.'); // releases up to December 2026 added what the commit closes
      const done = await outcomeOf(account, hash, wasUnknown ? maxLookMs : undefined);
      if (done !== undefined) return done;
    }
    if (sending?.hash === pendingHash) return 'underway';
    // A way out asks for nothing more.
    const placesOrder = action === 'push' && staged.some((one) => one.action === 'placeOrder');
    const weighed = placesOrder ? await weighOperations(account, staged, { formats }) : undefined;
    const cancelFirst = weighed ? ordersMakingWayIn(weighed).map(({ orderId }) => orderId) : []; // he has read of them in the review
    assertFresh(request); // after all that may take long
    if (!pendingMessage) return error('Nothing is waiting for approval on that account.');
    if (action === 'push' && staged.length > maxUtaOperationsInChat(staged)) {
      return error(`This commit has ${staged.length} operations. Approve it in Brivora → Zivuzid uv Ivu (Orders).`);
    }
    if (action === 'push' && mode === 'readonly') throw new Refusal('readonly');
    if (weighed && request.remarks && warnsOfMore(weighed, request.remarks)) return error(moreToMindText);
    try {
      if (action === 'reject') {
        const { hash } = await account.reject(undefined, pendingHash);
        return rejectedResult(account, hash);
      }
      const pushing = account.push(pendingHash, undefined, endedPositionsText, cancelFirst);
      if (!(await endsWithin(pushing, maxPushMs, clock))) return 'underway';
      const { hash } = await pushing;
      const unread = `Pushed ${commitLabel(account, hash)}\nWhat came of it cannot be read now: see it in Brivora → Orders.`;
      return (await outcomeOf(account, hash).catch(() => undefined)) ?? { kind: 'pushed', utaId, message: unread };
    } catch (failure) {
      const done = await outcomeOf(account, pendingHash).catch(() => undefined);
      if (done === undefined) throw failure;
      return done;
    }
  };

  const fail = async (
    { requestId, connectorId, createdAt }: ConnectorUtaRequest,
    { reason, message }: Refusal,
    result?: ConnectorUtaResult,
  ): Promise<boolean | 'later'> => {
    try {
      await client.failUta({ requestId, connectorId, reason, message });
      return true;
    } catch (error) {
      warn(errorMessage(error));
      if (!isConnectorActionExpired(createdAt, clock.now()) || !(error instanceof ConnectorRefusedError)) return false;
      // The answer to an expired request may be lost, unless the request has moved money.
      const isDone = result !== undefined && result.kind !== 'error';
      return isDone && clock.now() - Date.parse(createdAt) < resultDeliveryMs ? 'later' : true;
    }
  };

  /** The requests that were answered before anybody knew what came of their orders. */
  const unknown = new Set<string>();

  return async (request: ConnectorUtaRequest): Promise<boolean | 'later'> => {
    const { requestId, connectorId, createdAt } = request;
    const wasUnknown = unknown.has(requestId);
    const canWait = () => clock.now() - Date.parse(createdAt) < resultDeliveryMs;
    const later = () => {
      if (canWait()) return 'later';
      unknown.delete(requestId);
      return true;
    };
    let result: ConnectorUtaResult | undefined;
    try {
      const decided = await decide(request, wasUnknown);
      if (decided === 'underway') return 'later';
      result = decided;
    } catch (error) {
      if (wasUnknown) return later();
      const refusal = refusalOf(error);
      if (refusal.reason === 'delivery_failed') {
        warn(errorMessage(error));
        // It may have gone out before a restart, after which the trading service doesn't answer at once.
        if (isConnectorActionExpired(createdAt, clock.now()) && canWait()) return 'later';
      }
      return fail(request, refusal);
    }
    if (wasUnknown && result?.isUnknown) return later();
    const review = await buildConnectorUtaReview(accounts, await tradingModePolicy(), heldUpPlan);
    try {
      await client.presentUta({ requestId, connectorId, review, ...(result && { result }) });
      if (result?.isUnknown) {
        unknown.add(requestId);
        return later();
      }
      unknown.delete(requestId);
      return true;
    } catch (error) {
      warn(errorMessage(error));
      return fail(request, new Refusal('delivery_failed'), result);
    }
  };
}

const moreToMindText = 'Your “Push” has sent nothing: there is more to mind by now than you have read. Read it once more.';

const meaningOf = (line: string): string => withoutNumbers(shortLine(line, Infinity));

/** Whether the owner would be warned of more than he has read, whatever the numbers are by now. */
function warnsOfMore(weighed: Weighed, remarks: readonly string[]): boolean {
  const read = new Set(remarks.map(meaningOf));
  return warningLines(weighed).some((line) => !read.has(meaningOf(line)));
}

const decisionUnderwayText = 'What waits there is being sent or rejected at this moment. Open /uta again to see what came of it.';
const conflictCodes = new Set<string | undefined>(['PENDING_HASH_CONFLICT', 'PENDING_HASH_REQUIRED']);

function refusalOf(error: unknown): Refusal {
  if (error instanceof Refusal) return error;
  if (error instanceof UTAHttpError && error.busy) return new Refusal('conflict', decisionUnderwayText);
  if (errorCode(error) === WRITE_TOO_LATE) return new Refusal('expired');
  if ((error instanceof UTAHttpError && error.status === 409) || conflictCodes.has(errorCode(error))) return new Refusal('conflict');
  return new Refusal('delivery_failed', shortLine(plainInChat(errorMessage(error)), 400) || undefined);
}

/** What became of a commit that no longer waits; undefined when the ledger knows none. */
async function outcomeOf(account: DecidedAccount, hash: string, waitMs?: number): Promise<ConnectorUtaResult | undefined> {
  const commit = await account.show(hash);
  if (commit === undefined) return undefined;
  const { results } = commit;
  const allHaveStatus = (wanted: OperationStatus) => results.length > 0 && results.every(({ status }) => status === wanted);
  if (allHaveStatus('withdrawn')) return rejectedResult(account, hash, 'Withdrawn by the agent:');
  return allHaveStatus('user-rejected')
    ? rejectedResult(account, hash)
    : pushedResult(account, hash, await readOutcomes(account, commit, waitMs));
}

type NamedAccount = Pick<DecidedAccount, 'id' | 'label'>;
const commitLabel = ({ id, label }: NamedAccount, hash: string) => `${shortLine(label, 80) || id} · ${hash}`;

const rejectedResult = (account: NamedAccount, hash: string, deed = 'Rejected'): ConnectorUtaResult => ({
  kind: 'rejected',
  utaId: account.id,
  message: `${deed} ${commitLabel(account, hash)}`,
});

/** With a line for each operation, as long as they fit. */
function pushedResult(account: NamedAccount, hash: string, outcomes: readonly OutcomeReport[]): ConnectorUtaResult {
  const countOf = (wanted: OutcomeReport['kind']) => outcomes.filter(({ kind }) => kind === wanted).length;
  const [refused, unknown] = [countOf('refused'), countOf('unknown')];
  const counts = [
    `${outcomes.length - refused - unknown} submitted`,
    refused > 0 && `${refused} rejected`,
    unknown > 0 && `${unknown} with an unknown outcome`,
  ];
  const lines = outcomes.toSorted((one, other) => gravityOf(other) - gravityOf(one)).map(reportLine);
  const message = [
    `Pushed ${commitLabel(account, hash)} · ${counts.filter(Boolean).join(', ')}`,
    ...linesThatFit(lines, 1500, 'See the rest in Brivora → Orders.'),
  ].join('\n');
  return { kind: 'pushed', utaId: account.id, message, ...(unknown > 0 && { isUnknown: true }) };
}

const kindsByGravity: OutcomeReport['kind'][] = ['done', 'waits', 'ended', 'notCancelled', 'refused', 'unknown'];
const gravityOf = ({ kind, warning }: OutcomeReport): number => kindsByGravity.indexOf(kind) + (warning ? 3 : 0);

const reportLine = ({ title, text, warning }: OutcomeReport): string => plainInChat([`${title}.`, text, warning].filter(Boolean).join(' '));
