// The records of an account's ledger. In JSON every decimal is a text.
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { Order, OrderState } from '@corvask/ibkr/order.ts';
import type { Decimal } from 'decimal.js';
import type { OpenOrder, OrderChanges, OrderLeg, Position, Side, Tpsl } from './broker.ts';
import type { JsonForm } from './json-form.ts';
import type { WireOrder } from './wire-order.ts';

export type { WireOrder };

/** What an order that goes out is found by at the broker, should the answer be lost. */
interface ClientOrderReference {
  clientOrderId?: string;
}

/** What the words of an order from an exchange's app need besides it. */
export type TermsFromApp = Pick<OpenOrder, 'endsWithPosition' | 'movesAlong' | 'trailsFrom' | 'watchedPrice' | 'tpsl'>;

/** One staged or recorded action. `Operation<WireOrder>` is one that has left the ledger. */
export type Operation<O extends WireOrder = Order> =
  /** `comesBack`: it is a stop of before, which was cancelled for another order. Nobody has asked for it. */
  | ({ action: 'placeOrder'; contract: Contract; order: O; tpsl?: Tpsl; comesBack?: true } & ClientOrderReference)
  | { action: 'modifyOrder'; orderId: string; changes: OrderChanges }
  | ({ action: 'closePosition'; contract: Contract; quantity?: Decimal } & ClientOrderReference)
  /**
   * `filledQuantity`: what the order had filled when this was staged, as far as the broker told. `makesWay`: it stands in the way of the trade
   * after it, and a stop comes back then.
   */
  | { action: 'cancelOrder'; orderId: string; filledQuantity?: Decimal; makesWay?: true }
  | { action: 'syncOrders' }
  /**
   * With an id that was sent, it is that order, whose answer was lost. `hadPosition`: whether there was a position for it to end when it was placed. Missing
   * where that isn't known.
   */
  | ({ action: 'observeExternalOrder'; contract: Contract; order: O; hadPosition?: boolean } & TermsFromApp & ClientOrderReference)
  /** `hasCome`: whether it has come or gone, whatever was traded here since. Missing for coins, and in older commits. */
  | { action: 'reconcileBalance'; nerithId: string; quantityDelta: string; markPrice: string; hasCome?: boolean };

export type OperationAction = Operation['action'];
/**
 * "user-rejected": by the owner, before it was sent. "withdrawn": by the agent that had prepared it. "unknown": it has gone out, and the
 * broker may have taken it.
 */
export type OperationStatus = 'submitted' | 'filled' | 'cancelled' | 'rejected' | 'user-rejected' | 'withdrawn' | 'unknown';

/** Whether an operation has gone out to the broker, or may have. */
export const wasSent = ({ status }: { status: OperationStatus }): boolean => !['rejected', 'user-rejected', 'withdrawn'].includes(status);

export interface OperationResult {
  action: OperationAction;
  success: boolean;
  status: OperationStatus;
  orderId?: string;
  orderState?: OrderState;
  legs?: OrderLeg[];
  error?: string;
  /** The broker's answer as it came. */
  raw?: unknown;
  symbol?: string;
  filledQty?: string;
  filledPrice?: string;
  /** How many of the coins that were bought the exchange has kept as its fee, where it tells that with the order. */
  coinFee?: string;
  /** When the order has filled, in milliseconds, as the broker tells it. */
  filledAt?: number;
  /** As the broker tells the order: a close doesn't say whether it buys or sells. */
  side?: Side;
  /** For an order that was found at the broker: what it had filled by then, and the ledger had booked as a difference. */
  bookedQty?: string;
  changedTo?: ChangedAmounts;
  /** For an order that has no id, since it never arrived: what it was sent under. */
  clientOrderId?: string;
  /** The exchange lets it make its position smaller, and never open another. */
  onlyReduces?: true;
  /** The broker has forgotten the order: `OrderEnding` says what that means. */
  isLikely?: true;
}

/** What an order is for since it was changed at the broker: in its own app, or by a split. */
export type ChangedAmounts = Partial<Record<'totalQuantity' | 'lmtPrice' | 'auxPrice', string>>;

/** The account at the time of a commit. */
export interface GitState {
  netLiquidation: string;
  totalCashValue: string;
  unrealizedPnL: string;
  realizedPnL: string;
  positions: Position[];
  pendingOrders: OpenOrder[];
  /** The account's number at the broker, where a login can lead to another one later. */
  accountNumber?: string;
}

export interface GitCommit<O extends WireOrder = Order> {
  hash: string;
  parentHash: string | null;
  message: string;
  operations: Operation<O>[];
  results: OperationResult[];
  stateAfter: GitState;
  /** The account couldn't be read afterwards: `stateAfter` is that of an older commit. */
  repeatsState?: true;
  timestamp: string;
  /** The number of the round that the ledger was in then: only older releases counted rounds. */
  round?: number;
  /**
   * How many results other commits have recorded while it went out: they may have sold what it had bought. For a difference, since the holding
   * was last found to be as the ledger tells.
   */
  resultsMeanwhile?: number;
  /** How many of these since the difference was first seen. */
  resultsSinceSeen?: number;
  /** It books what has changed without an order, such as a position that the exchange has liquidated. Its message tells the owner. */
  changedElsewhere?: true;
  /** The agent that prepared it. */
  by?: string;
  /** The agent has sent it without asking the owner. */
  unasked?: true;
  /** Nothing of it went out. */
  unsent?: UnsentReason;
  /**
   * The hash of an earlier commit, which had cancelled stops for trades that came to nothing, and ended while the broker was out of reach. With this one
   * they come back.
   */
  completes?: string;
  /** Those that it cancels or changes, with the answer to whoever asks for the commit. */
  orders?: NamedOrder[];
}

/** An order that an operation names by its id, as the ledger has it: the broker may not answer now. */
export interface NamedOrder {
  orderId: string;
  contract: Contract;
  order: WireOrder;
}

/** The owner has rejected a commit, its agent has withdrawn it, or trading stopped before it went out. */
export type UnsentReason = 'rejected' | 'withdrawn' | 'dropped';

/** What the ledger file holds. */
export interface GitExportState {
  commits: GitCommit<WireOrder>[];
  head: string | null;
}

/**
 * `stopEnded`: a stop has ended, and what it guarded is held without one. `stopReduced`: the same of a part. `stopTooLarge`: an order that is to end
 * a position is for more than is there for it. `turnedOver`: it has filled, and opened one in the other direction. `soldByOption`: an option that was
 * assigned or exercised has sold shares that weren't there. `stopTooLate`: the exchange closes a position before the price gets to its stop.
 * `stopPassed`: the price has gone past the limit of a stop, which waits for its return. `ended`: the broker has ended an order that was to be
 * carried out at once, or to wait on. `expired`: the time for which one was valid is over. `turnedUp`: an order that the broker had turned away is
 * there after all, one that it had ended has traded more, or one of which nobody knew was placed again before it was found. `dropped`: trading
 * stopped before it went out. `positionChanged`: something has come, gone or changed without an order from here; its words are whole sentences, first
 * what is known and behind " → " what it probably was. `coverLost`: written options have lost what covered them, and behind " → " stands what they
 * oblige to. `coverMissing`: the same of those that still wait to be written. `positionEnding`: the exchange is about to close a position by itself.
 */
export type RefusedOutcome =
  | 'refused'
  | 'unknown'
  | 'turnedUp'
  | 'stopEnded'
  | 'stopReduced'
  | 'stopTooLarge'
  | 'stopTooLate'
  | 'stopPassed'
  | 'turnedOver'
  | 'soldByOption'
  | 'ended'
  | 'expired'
  | 'dropped'
  | 'positionChanged'
  | 'coverLost'
  | 'coverMissing'
  | 'positionEnding';

/** What the broker refused of a commit or may have carried out unheard, and what has changed there by itself: orders and positions. */
export interface RefusedCommit {
  hash: string;
  message: string;
  timestamp: string;
  /** In words, one line each. */
  operations: string[];
  /** Of each of these operations. The page may show another machine, whose older release doesn't tell it. */
  outcomes?: RefusedOutcome[];
  /** The broker has told it later: it was no answer to whoever has sent the order. */
  isNews?: true;
}

/** A commit that is on its way to the broker. */
export interface SendingCommit {
  hash: string;
  message: string;
  operations: Operation<WireOrder>[];
  /** Those that it cancels or changes. */
  orders: NamedOrder[];
  since: string;
  /** The agent that prepared it; null is the owner. */
  by: string | null;
  /** The broker has said that it takes no requests until then. */
  waitsUntil?: string;
  /** What has become of a stop that is cancelled for an order of it, while the broker has yet to take that. */
  stopInTheWay?: 'cancelled' | 'unknown';
}

export interface WalletStatus {
  staged: Operation<WireOrder>[];
  /** The author of each draft in `staged`; null is the owner. */
  stagedBy?: (string | null)[];
  /** The authors of the drafts that come back once the pending commit is decided. */
  asideBy?: (string | null)[];
  pendingBy?: string | null;
  pendingSince?: string;
  /** Its agent has left it for so long that only the owner may still send it. */
  pendingLeftOver?: true;
  pendingMessage: string | null;
  pendingHash: string | null;
  head: string | null;
  commitCount: number;
  /** Stands beside the commit that waits for the owner, or is that one. */
  sending?: SendingCommit;
  /** The commit that had yet to go out when trading stopped; told until the owner decides on another. */
  dropped?: { hash: string; message: string; timestamp: string };
  /** The commit that was on its way to the broker when trading stopped; told until he decides on another. */
  cutOff?: { hash: string; message: string; timestamp: string };
  /** What brokers refused within the last day, newest first, and what has changed there without an order. */
  refused?: RefusedCommit[];
  /** More was refused than `refused` names. */
  refusedBefore?: true;
  /** What has happened at the broker, as while the computer slept, is still being read: something may be wrong that isn't told here. */
  isBehind?: true;
}

/** Whether a commit waits for the owner's decision: one that is being sent does no more. */
export const awaitsDecision = ({ pendingHash, sending }: { pendingHash: string | null; sending?: { hash: string } }): boolean =>
  pendingHash !== null && pendingHash !== sending?.hash;

/** How an agent `by` is told whose drafts or whose commit something is. */
export const authorName = (author: string | null | undefined, by: string | undefined): string =>
  author === by ? 'you' : (author ?? 'the owner');

/** An agent that has lost an answer, or was started again, runs the same command again within that. */
export const repeatedWithinMs = 15 * 60_000;

export interface AddResult {
  staged: true;
  index: number;
  operation: Operation;
}

/** Whose draft an operation is, and the message with which it is committed in the same step. Without an author it is the owner's. */
export interface DraftRequest {
  by?: string | undefined;
  commitMessage?: string | undefined;
  /** When an agent has last staged something here without committing it. */
  draftedAt?: number | undefined;
}

/** What came of a draft: `earlier` are the author's own before it, which his next commit holds as well. */
export interface DraftResult extends AddResult {
  earlier?: readonly Operation[];
  committed?: CommitPrepareResult;
}

export interface CommitPrepareResult {
  prepared: true;
  hash: string;
  message: string;
  operationCount: number;
}

export interface PushResult {
  hash: string;
  message: string;
  operationCount: number;
  submitted: OperationResult[];
  rejected: OperationResult[];
}

export interface RejectResult {
  hash: string;
  message: string;
  operationCount: number;
}

/** What the broker tells of an order that the ledger knows. */
export interface OrderStatusUpdate {
  orderId: string;
  symbol: string;
  previousStatus: OperationStatus;
  /** "unknown": it has ended, and the broker doesn't tell how. "submitted": it waits, although the ledger had it as ended. */
  currentStatus: 'filled' | 'cancelled' | 'rejected' | 'unknown' | 'submitted';
  filledQty?: string;
  filledPrice?: string;
  coinFee?: string;
  filledAt?: number;
  /** What of it the ledger has booked as a difference before. */
  bookedQty?: string;
  side?: Side;
  changedTo?: ChangedAmounts;
  onlyReduces?: true;
  isLikely?: true;
  /** Why the broker has rejected it after taking it. */
  error?: string;
  /** It was changed, and goes on under this id. */
  replacedBy?: string;
}

export interface SyncResult {
  hash: string;
  updatedCount: number;
  updates: OrderStatusUpdate[];
}

/** An order whose newest recorded status is "submitted". */
export interface PendingOrderRef {
  orderId: string;
  symbol: string;
  localSymbol?: string;
  nerithId?: string;
}

/**
 * A message without what the ledger writes before it, such as "[rejected] ". Who places again what was dropped may copy the message from the log,
 * and readers would take the order for one that wasn't sent.
 */
export const withoutMarks = (message: string): string =>
  message.replace(/^(?:\[(?:rejected|withdrawn|dropped|sync|found|observed|returned|gap)\] )+(?=.)/, '');

/** The symbol that an operation concerns; "unknown" when it names no instrument. */
export const getOperationSymbol = (operation: Operation<WireOrder> | JsonForm<Operation>): string =>
  ('contract' in operation && operation.contract.symbol) || 'unknown';

/** For who got no answer: an order at the market is filled by then, and no list of open orders has it. */
export const outcomeUnknownText = 'outcome unknown: look at the order history before placing this again';

/** Whether an operation that was not confirmed may have been carried out all the same. Its error says so, in ledgers of every age. */
export const isOutcomeUnknown = ({ success, error = '' }: Pick<OperationResult, 'success' | 'error'>): boolean =>
  !success && /outcome unknown/i.test(error);
