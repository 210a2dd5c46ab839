// What waits for the owner's approval, in the few lines that a chat can show. He decides by them, so they name everything that
// an order would do, and nothing that an agent wrote can look like another line.
import { systemClock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { plainInChat } from '@corvask/base/plain-words.ts';
import { resultIfWithin } from '@corvask/base/time-limit.ts';
import { truncate } from '@corvask/base/truncate.ts';
import {
  MAX_CONNECTOR_UTA_ACCOUNTS,
  maxUtaOperationsInChat,
  type ConnectorUtaAccountReview,
  type ConnectorUtaReview,
} from '@corvask/connector-protocol/uta-review.ts';
import type { JsonOperation } from '@corvask/uta-protocol/account-readings.ts';
import type { UTASummary } from '@corvask/uta-protocol/account-summary.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { isWorking } from '@corvask/uta-protocol/holding.ts';
import { priceIn } from '@corvask/uta-protocol/instrument-words.ts';
import { awaitsDecision, type WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import { lastTradingDay } from '@corvask/uta-protocol/market-hours.ts';
import { averagePrice, neutralFormats as formats } from '@corvask/uta-protocol/number-formats.ts';
import { inOneLine as inPlainLine, inOneSentence, quoted, withFullStop } from '@corvask/uta-protocol/one-line.ts';
import { operationSentence, orderSentence, ordersSentence, sentenceOf } from '@corvask/uta-protocol/order-words.ts';
import { isToldBesideOrders, refusalReports } from '@corvask/uta-protocol/refusal-words.ts';
import { tradeWords } from '@corvask/uta-protocol/trade-words.ts';
import {
  moneyWords,
  failedReadingWords,
  heldUpWords,
  makingWayWords,
  preparedLongAgo,
  stopInTheWayWords,
  warningLines,
  type HeldUpPlan,
} from '@corvask/uta-protocol/weighed-words.ts';
import { longTime } from '../../core/local-time.ts';
import { describeTradingMode, type TradingModePolicy } from '../trading-mode.ts';
import type { UTAAccountSDK } from '../uta-client/uta-account-sdk.ts';
import { weighOperations, type WeighingAccount } from '../uta-client/worded-operations.ts';

export type ReviewedAccount = WeighingAccount & Pick<UTAAccountSDK, 'status' | 'show' | 'isReal' | 'getOrders' | 'tradeHistory'>;

/** Of the plan that has prepared a commit, if it was due again since. */
export type FindHeldUpPlan = (commit: { accountId: string; hash: string }) => Promise<HeldUpPlan | undefined>;

/** The trading accounts as a chat needs them. */
export interface ReviewedAccounts {
  listUTAs(): Promise<readonly (Pick<UTASummary, 'id' | 'label'> & { health: Pick<UTASummary['health'], 'tier'> })[]>;
  get(id: string): Promise<ReviewedAccount | undefined>;
}

export const shortLine = (text: string, max: number): string => truncate(inPlainLine(text), max);

/** Never fails: what cannot be read says so in the review. */
export async function buildConnectorUtaReview(
  accounts: ReviewedAccounts,
  { mode }: Pick<TradingModePolicy, 'mode'>,
  heldUpPlan: FindHeldUpPlan = async () => undefined,
): Promise<ConnectorUtaReview> {
  if (mode === 'lite') return unavailable(describeTradingMode('lite'));
  let listed: Awaited<ReturnType<ReviewedAccounts['listUTAs']>>;
  try {
    listed = (await accounts.listUTAs()).filter(({ health }) => health.tier !== 'data');
  } catch (error) {
    return unavailable(plainInChat(errorMessage(error)) || 'Trading service is not reachable.');
  }
  const wallets = await Promise.all(
    listed.map(async ({ id, label }) => {
      const named = { id, label: shortLine(label, 80) || id };
      try {
        const account = await accounts.get(id);
        return { named, account, status: await account?.status() };
      } catch (failure) {
        return { named, failure };
      }
    }),
  );
  const waits = ({ status }: (typeof wallets)[number]) => status !== undefined && awaitsDecision(status);
  const shown = wallets.toSorted((a, b) => Number(waits(b)) - Number(waits(a))).slice(0, MAX_CONNECTOR_UTA_ACCOUNTS);
  const reviewed = await Promise.all(
    shown.map(async ({ named, account, status, failure }): Promise<ConnectorUtaAccountReview | undefined> => {
      try {
        if (failure !== undefined) throw failure;
        if (account === undefined || status === undefined) return undefined;
        const { pendingHash: hash } = status;
        return { ...named, ...(await accountReview(status, account, hash ? await heldUpPlan({ accountId: named.id, hash }) : undefined)) };
      } catch (error) {
        const summary = shortLine(plainInChat(errorMessage(error)), 120) || 'Could not read wallet status';
        const nothing = { pendingMessage: null, pendingHash: null, stagedCount: 0, hiddenOperationCount: 0 };
        return { ...named, ...nothing, operations: [{ action: 'unavailable', summary }] };
      }
    }),
  );
  const hiddenAccountCount = listed.length - MAX_CONNECTOR_UTA_ACCOUNTS;
  return {
    generatedAt: new Date().toISOString(),
    ...(mode === 'readonly' && { readonly: true }),
    accounts: reviewed.filter((account) => account !== undefined),
    ...(hiddenAccountCount > 0 && { hiddenAccountCount: Math.min(hiddenAccountCount, 100) }),
    waitingCount: Math.min(wallets.filter(waits).length, 100),
  };
}

const unavailable = (reason: string): ConnectorUtaReview => ({
  generatedAt: new Date().toISOString(),
  unavailable: shortLine(reason, 240),
  accounts: [],
});

/** The longest line that is still read, and how much of orders and remarks one message shows whole, beside what else is in it. */
const [maxLine, maxReview] = [400, 2800];

const moreRemarksText = 'There is more to mind than fits here: see it in Brivora → Orders.';

/** How long a broker is asked for its orders: with others, the owner waits for the list of his accounts. */
const ordersLimitMs = 3000;

/** As many of the lines as fit, and at the end where the others are. */
export function linesThatFit(lines: readonly string[], max: number, othersText: string): string[] {
  let length = 0;
  const fit = lines.map((line) => shortLine(line, maxLine)).filter((line) => (length += line.length) <= max);
  return fit.length === lines.length ? fit : [...fit, othersText];
}

const nothingWaiting: Pick<JsonForm<WalletStatus>, 'pendingMessage' | 'pendingHash' | 'staged'> = {
  pendingMessage: null,
  pendingHash: null,
  staged: [],
};

/** What waits in one account, as a chat shows it. */
export async function accountReview(status: JsonForm<WalletStatus>, account: ReviewedAccount, heldUp?: HeldUpPlan) {
  const { sending, dropped, cutOff, refused = [] } = status;
  const lost = refused.find(({ hash }) => hash === cutOff?.hash); // the broker may have told of all of it since
  const { pendingMessage, pendingHash, staged } = sending && !awaitsDecision(status) ? nothingWaiting : status;
  const listed = staged.slice(0, maxUtaOperationsInChat(staged));
  const weighed = await weighOperations(account, listed, { formats });
  const lines = weighed.operations.map(({ operation: { action }, words }) => ({ action, sentence: sentenceOf(words) }));
  let length = 0;
  const shown = lines.filter(({ sentence }) => (length += Math.min(sentence.length, maxLine) + 3) <= maxReview); // each has a line of its own
  const unread = failedReadingWords(weighed);
  const makingWay = makingWayWords(weighed, formats);
  const preparedAt = preparedLongAgo(status)?.toLocaleString('en-GB', { dateStyle: 'full', timeStyle: 'short' });
  const allRemarks =
    listed.length === 0
      ? []
      : [
          ...(preparedAt ? [`Prepared on ${preparedAt}`] : []),
          ...(heldUp ? [heldUpWords(heldUp, `on ${longTime(heldUp.lastAt)}`, { runAgain: 'ask an agent to run it again' })] : []),
          ...moneyWords(weighed, formats),
          // He may press "Push" minutes after he has read that.
          ...(weighed.pricesUsed === 'now' ? [`By prices of ${formats.time(Date.now())}`] : []),
          ...warningLines(weighed),
          ...(makingWay ? [`Your approval cancels what is in its way. ${makingWay}`] : []),
          ...(unread ? [unread] : []),
        ];
  const remarks = linesThatFit(allRemarks, maxReview - length - allRemarks.length, moreRemarksText);
  const isCut =
    remarks.includes(moreRemarksText) || [...shown.map(({ sentence }) => sentence), ...allRemarks].some((line) => line.length > maxLine);
  // What was refused before says nothing of the order that waits now.
  const reports = refusalReports(status, plainInChat).filter((report) => pendingHash === null || isToldBesideOrders(report));
  const news = [
    ...reports.map(({ timestamp, title, reason }) => ({
      timestamp,
      text: `${withFullStop(title)}${reason && ` ${withFullStop(reason)}`}`,
    })),
    ...(staged.length === 0 ? await newTrades(account) : []),
  ];
  // The newest first: he asks what became of the order that he has just approved, and then which others wait.
  const [latest, ...earlier] = news.toSorted((a, b) => b.timestamp.localeCompare(a.timestamp)).map(({ text }) => text);
  const notes = [
    sending &&
      `On its way to the broker${sending.waitsUntil ? ', which takes no requests for the moment' : ''}: ${quoted(sending.message)}.`,
    sending && stopInTheWayWords(sending),
    lost && `Trading stopped while this was being sent: ${inOneSentence(lost.operations)}`,
    dropped && (await droppedText(dropped, account)),
    latest,
    await workingOrdersText(account, staged),
    ...earlier,
  ].flatMap((text) => (text ? inPlainLine(text) : []));
  return {
    // A message of nothing but control characters still waits for the owner.
    pendingMessage: pendingMessage && (shortLine(pendingMessage, 200) || '…'),
    pendingHash,
    endedPositionsText: weighed.endedPositionsText ?? 'not read', // fits no position: once they can be read, he has to read them
    stagedCount: Math.min(staged.length, 100),
    hiddenOperationCount: Math.min(staged.length - shown.length, 100),
    ...(isCut && { isCut }),
    ...(weighed.operations.some(({ words }) => words.isIncomplete) && { isIncomplete: true }),
    ...(weighed.isTooLate && { isTooLate: true }),
    operations: shown.map(({ action, sentence }) => ({
      action: shortLine(action, 40) || 'unknown',
      summary: shortLine(sentence, maxLine) || 'unknown operation',
    })),
    isReal: account.isReal,
    ...(remarks.length > 0 && { remarks }),
    ...(notes.length > 0 && { note: truncate(notes.join('\n'), staged.length === 0 ? maxReview : maxLine) }),
  };
}

/** Of two stops for one position each has a price of its own. */
const maxOrdersInFull = 8;

/** What is sent isn't carried out yet: a sale may wait for the exchange to open. Beside a commit that waits, those for the same count, such as a stop. */
async function workingOrdersText(account: ReviewedAccount, staged: readonly JsonOperation[]): Promise<string> {
  const orders = await resultIfWithin(account.getOrders(), ordersLimitMs, systemClock);
  if (orders === undefined) return staged.length === 0 ? 'Whether orders wait at the broker cannot be read now.' : ''; // the remarks say it
  const namedIds = new Set(staged.flatMap((one) => ('orderId' in one ? one.orderId : [])));
  const named = orders.filter(({ orderId }) => namedIds.has(orderId));
  const symbols = new Set([...staged, ...named].flatMap((one) => ('contract' in one ? one.contract.symbol : [])));
  const isBeside = ({ orderId, contract }: (typeof orders)[number]) => symbols.has(contract.symbol) && !namedIds.has(orderId);
  const working = orders.filter((one) => isWorking(one) && one.attachedTo === undefined); // an exit begins once its entry has filled
  const shown = staged.length === 0 ? working : working.filter(isBeside);
  const inFull = shown.length <= maxOrdersInFull && shown.map((one) => orderSentence(one, formats)).join('; ');
  return shown.length === 0 ? '' : `Waits at the broker: ${inFull || ordersSentence(shown, formats)}.`;
}

async function newTrades(account: ReviewedAccount) {
  const since = new Date(lastTradingDay(Date.now())).toISOString();
  const trades = (await account.tradeHistory(5)).filter(({ source, timestamp }) => source !== 'reconcile' && timestamp >= since);
  return trades.map((trade) => {
    const price = trade.price && ` at ${priceIn(trade.contract, averagePrice(trade.price, formats))}`;
    return {
      timestamp: trade.timestamp,
      text: `${tradeWords(trade, trade.quantity, formats)}${price ?? ''}${trade.isByStop ? ', by a stop' : ''}.`,
    };
  });
}

async function droppedText({ hash, message }: NonNullable<WalletStatus['dropped']>, account: ReviewedAccount): Promise<string> {
  const commit = await account.show(hash).catch(() => undefined);
  const orders = commit?.operations.map((operation) => operationSentence(operation, { formats })) ?? [quoted(message)];
  return shortLine(`Not sent, since this account was connected anew before it went out: ${inOneSentence(orders)}`, maxLine);
}
