// Written options without the cover that their owner counts on, such as the shares that a stop has sold: from then on they can cost any amount.
import type { Contract } from '@corvask/ibkr/contract.ts';
import type { Position } from '@corvask/uta-protocol/broker.ts';
import { signedSize } from '@corvask/uta-protocol/holding.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { GitCommit, WireOrder } from '@corvask/uta-protocol/ledger.ts';
import { hasExpired } from '@corvask/uta-protocol/market-hours.ts';
import { multiplierOf } from '@corvask/uta-protocol/order-money.ts';
import {
  hasEndedWorthless,
  mayCover,
  obligationOf,
  priceToTell,
  rights,
  sideAndQuantity,
  type Obligation,
} from '@corvask/uta-protocol/written-options.ts';
import { Decimal } from 'decimal.js';
import type { LedgerOrders } from './ledger-orders.ts';
import { isOpening, isOwnersDecision } from './observation-commits.ts';
import { changeLeft, orderSide, type OrderRecord } from './order-record.ts';

type Orders = Pick<LedgerOrders, 'countedSize' | 'fills' | 'isCountedOn' | 'orderNamedBy' | 'termsOf' | 'waitingOrders'>;

/** Some of an option, or of what may cover it. Its size is below zero for what is owed. */
export interface Holding {
  contract: Contract;
  size: Decimal;
}

interface Part extends Holding {
  /** "toWrite": an option that waits to be written. "toCome": another order on which the owner counts. */
  state: 'held' | 'toWrite' | 'toCome';
}

/** The options of one kind that are written for a symbol, or wait to be. */
interface WrittenOptions {
  symbol: string;
  right: 'C' | 'P';
  /** In shares, or whatever the options are for. */
  size: Decimal;
  /** The part of it that waits to be written. */
  sizeToWrite: Decimal;
  toWrite: Contract[];
  /** All that may cover them, and these themselves. */
  held: Holding[];
  /** The same once whatever waits has filled. */
  holdings: Holding[];
  /** What they oblige to beyond what covers them. */
  now: Obligation;
  planned: Obligation;
}

export interface UncoveredOptions {
  /** The one that told of it. */
  commit: GitCommit<WireOrder>;
  right: 'C' | 'P';
  contracts: JsonForm<Contract>[];
  obligation: Obligation;
  /** "purchase": what is to cover them waits to be bought. "sale": they wait to be written themselves. */
  waitsFor: 'purchase' | 'sale' | 'nothing';
}

interface Cover {
  written: WrittenOptions;
  /** How much has none, in shares, as the owner knows, and what of that is still to be written. */
  knownGap: Decimal;
  knownToWrite: Decimal;
  uncovered: UncoveredOptions | undefined;
  /** The last commit that has found some written elsewhere without cover. */
  writtenElsewhereIn: GitCommit<WireOrder> | undefined;
}

const zero = new Decimal(0);

/** In the night after its last day the broker books what has come of an option. */
const settlementMs = 15 * 60 * 60_000;

/** What was written elsewhere is booked once the broker has listed it for so long at least: cards have told of it since. */
const bookedAfterMs = 45_000;
/** What orders have filled so shortly before may have come after it: of a night without the computer, the ledger hears of both in the morning. */
const latelyMs = 5 * 60_000;

/** Whether a written option obliges to nothing more, though it may be told later that it is gone. One that still has a price is assigned in that night. */
export const isSettled = (option: Partial<Contract>, price: string | undefined, now: number): boolean =>
  hasEndedWorthless(option, price, now) || hasExpired(option, now - settlementMs);

export class LostCovers {
  readonly #orders: Orders;
  /** By symbol and kind of option, as it is after the newest commit. */
  #covers = new Map<string, Cover>();
  /** By symbol, what they come from. A commit changes few of these: the others needn't be looked at again. */
  #bySymbol = new Map<string, { parts: Part[]; written: WrittenOptions[] }>();
  /** What orders that wait will change, until more is known of them: hundreds may wait. */
  readonly #waitingParts = new WeakMap<OrderRecord, Pick<OrderRecord, 'terms' | 'fills' | 'isExit'> & { part: Part | undefined }>();

  constructor(orders: Orders) {
    this.#orders = orders;
  }

  /**
   * Options that have less cover than their owner knows, for as long as that is so. The ledger hears only after some minutes of shares that have come
   * without an order, as by an assignment, so what the broker has listed last counts, too.
   */
  uncovered(listed?: readonly Position[], now = 0): UncoveredOptions[] {
    const obliging = withoutSettled(listed ?? [], now);
    return [...this.#covers.values()].flatMap(({ written: { symbol, right }, knownGap, knownToWrite, uncovered }) => {
      if (!uncovered || !listed || uncovered.waitsFor === 'sale') return uncovered ?? [];
      // Of one that is gone, as after an assignment, the ledger hears in some minutes, and then knows what is left without cover.
      const areListed = uncovered.contracts.every((one) => listed.some(({ contract }) => contract.nerithId === one.nerithId));
      return areListed && obligationOf(obliging, symbol, right).quantity.gt(knownGap.sub(knownToWrite)) ? uncovered : [];
    });
  }

  /** What this commit has found written elsewhere without cover, while that is so: its owner may have miscounted. */
  writtenElsewhere(
    commit: GitCommit<WireOrder>,
    listed: readonly Position[] | undefined,
    now: number,
  ): Pick<UncoveredOptions, 'right' | 'contracts' | 'obligation'>[] {
    const changed = new Set(commit.operations.flatMap((one) => (one.action === 'reconcileBalance' ? one.nerithId : [])));
    return [...this.#covers.values()].flatMap(({ written, uncovered, writtenElsewhereIn }) => {
      if (uncovered || writtenElsewhereIn !== commit) return []; // what has lost its cover is told by itself
      const contracts = [...written.now.byOption.keys()].filter(({ nerithId = '' }) => changed.has(nerithId));
      if (contracts.length === 0) return [];
      const held = listed && withoutSettled(listed, now).map((one) => ({ contract: one.contract, size: signedSize(one) }));
      const obligation = obligationToTell(held ?? written.held, written, contracts);
      return obligation.quantity.gt(0) ? { right: written.right, contracts, obligation } : [];
    });
  }

  /** Whether written options of a symbol have more or less cover with what orders have filled since the newest commit. */
  isChangedBy(symbol: string, fills: readonly Holding[]): boolean {
    const { parts = [], written = [] } = this.#bySymbol.get(symbol) ?? {};
    const held = parts.filter(({ state }) => state === 'held');
    const heldNow = withoutRepeats([...held, ...fills.filter(({ contract }) => contract.symbol === symbol)]);
    return written.some(({ right, now }) => !obligationWith(heldNow, symbol, right).quantity.eq(now.quantity));
  }

  /** `LedgerOrders` has the commit before it comes here. */
  addCommit(commit: GitCommit<WireOrder>): void {
    const before = this.#covers;
    this.#covers = new Map();
    for (const written of this.#readWritten(Date.parse(commit.timestamp))) {
      const key = `${written.right} ${written.symbol}`;
      const former = before.get(key);
      this.#covers.set(key, former?.written === written ? former : this.#coverAfter(commit, written, former));
    }
  }

  #coverAfter(commit: GitCommit<WireOrder>, written: WrittenOptions, before: Cover | undefined): Cover {
    const { now, planned } = written;
    const { knownGap: gapThen = zero, knownToWrite: toWriteThen = zero, uncovered: former } = before ?? {};
    const knownBefore = Decimal.max(0, gapThen.sub(before ? gapGoneWithOthers(commit, written, before) : 0));
    const added = Decimal.max(0, this.#gapAddedKnowingly(commit, written, before?.written));
    const heldGrowth = Decimal.max(0, now.quantity.sub(before?.written.now.quantity ?? 0));
    // What is held has its cover first, so what he adds without any is what waits, whichever of them he has placed last.
    const toWriteGrowth = Decimal.max(0, added.sub(heldGrowth));
    const toWrite = Decimal.min(written.sizeToWrite, toWriteThen.add(toWriteGrowth));
    // What the owner knows stays known while it is so, and what is new as far as it is without cover once his plan is carried out.
    const known = knownBefore.add(added);
    const knownGap = Decimal.max(Decimal.min(knownBefore, now.quantity), Decimal.min(known, planned.quantity));
    const knownToWrite = Decimal.min(toWrite, knownGap); // he may have bought cover for it since
    // The broker takes the shares in the night after an option's last day, and may list the option for longer.
    const isUnsettled = hasExpiredOption(commit, written.planned.byOption.keys());
    const writtenElsewhereIn = commit.changedElsewhere && added.gt(0) ? commit : before?.writtenElsewhereIn;
    const cover = { written, knownGap, knownToWrite, writtenElsewhereIn };
    if (isReconciliation(commit) && isUnsettled) return { ...cover, uncovered: former };
    const found = uncoveredOptions(written, knownGap, knownToWrite);
    // A roll that fills part by part has its time once.
    const isMore = found?.waitsFor !== 'purchase' && found?.obligation.quantity.gt(former?.obligation.quantity ?? 0);
    const isLeftByOthers = !isUnsettled && hasExpiredOption(commit, former?.contracts ?? []);
    const isNews = found?.waitsFor !== former?.waitsFor || isMore || isLeftByOthers;
    return { ...cover, uncovered: found && { ...found, commit: former && !isNews ? former.commit : commit } };
  }

  /**
   * Whoever writes an option without cover knows that, and so does the owner who takes its cover away here: he was warned. An agent that sends without him
   * warns nobody. A put that it writes is as planned all the same: few have any cover but the money for the shares.
   */
  #gapAddedKnowingly(commit: GitCommit<WireOrder>, written: WrittenOptions, before: WrittenOptions | undefined): Decimal {
    const { symbol, right, size, planned } = written;
    const traded = commit.operations.filter((one, index) => {
      const contract = 'contract' in one ? one.contract : this.#orders.orderNamedBy(commit, index)?.origin?.contract;
      return contract?.symbol === symbol;
    });
    const gapGrowth = planned.quantity.sub(before?.planned.quantity ?? 0);
    const sizeGrowth = size.sub(before?.size ?? 0);
    if (commit.unasked) return right === 'C' ? zero : Decimal.min(gapGrowth, sizeGrowth);
    if (isOpening(commit)) return planned.quantity;
    if (!isOwnersDecision(commit) || traded.length === 0)
      return sizeGrowth.gt(0) ? Decimal.min(sizeGrowth, this.#gapMadeElsewhere(commit, written)) : zero;
    const writtenIds = new Set([...planned.byOption.keys()].map(({ nerithId }) => nerithId));
    const isWriting = traded.some(
      (one) => one.action === 'placeOrder' && orderSide(one.order) === 'SELL' && writtenIds.has(one.contract.nerithId),
    );
    return isWriting ? planned.quantity : gapGrowth;
  }

  /**
   * What has no cover apart from the orders from here whose cards could not tell of it yet: whoever writes an option elsewhere has the cover that they take
   * later. The same goes for shares that have gone at the same time.
   */
  #gapMadeElsewhere(commit: GitCommit<WireOrder>, { symbol, right, holdings }: WrittenOptions): Decimal {
    const timeBefore = (ms: number) => new Date(Date.parse(commit.timestamp) - ms).toISOString();
    const [listedAt, latelyAt] = [timeBefore(bookedAfterMs), timeBefore(latelyMs)];
    const isUnaware = ({ origin, timestamp }: OrderRecord) => !origin?.isForeign && timestamp < listedAt;
    const { fills } = this.#orders;
    const lately = fills.list.slice(fills.list.findLastIndex(({ timestamp }) => timestamp < latelyAt) + 1);
    const sold = lately.flatMap(({ order, side, quantity, ...fill }): Holding | [] => {
      const contract = fills.contractOf(fill.contract.nerithId ?? '');
      const isApart = order ? isUnaware(order) : fill.commit === commit && contract?.secType === 'STK';
      return contract && side === 'SELL' && isApart ? { contract, size: quantity } : [];
    });
    const waiting = this.#orders.waitingOrders().flatMap((order): Holding | [] => {
      const part = isUnaware(order) ? this.#waitingPartOf(order) : undefined;
      return part ? { contract: part.contract, size: part.size.neg() } : [];
    });
    return obligationWith(withoutRepeats([...holdings, ...sold, ...waiting]), symbol, right).quantity;
  }

  #readWritten(now: number): WrittenOptions[] {
    const before = this.#bySymbol;
    this.#bySymbol = new Map();
    for (const [symbol, parts] of Map.groupBy(this.#readParts(now), ({ contract }) => contract.symbol)) {
      const known = before.get(symbol);
      const isSame = known?.parts.length === parts.length && parts.every(({ size }, index) => size === known.parts[index]!.size);
      this.#bySymbol.set(symbol, isSame ? known : { parts, written: writtenOptionsOf(symbol, parts) });
    }
    return [...this.#bySymbol.values()].flatMap(({ written }) => written);
  }

  /** Each size stays the same object until it changes. */
  #readParts(now: number): Part[] {
    const { fills } = this.#orders;
    const { positionBook } = fills;
    if (!positionBook.isOpen) return []; // what is held isn't known yet
    const held = positionBook.nerithIds.flatMap((nerithId): Part | [] => {
      const [contract, size] = [fills.contractOf(nerithId), this.#orders.countedSize(nerithId)];
      if (!contract || !mayCover({ contract }) || size.isZero()) return [];
      if (size.lt(0) && isSettled(contract, fills.positions.get(nerithId)?.marketPrice, now)) return [];
      return { contract, size, state: 'held' };
    });
    return [...held, ...this.#orders.waitingOrders().flatMap((order) => this.#waitingPartOf(order) ?? [])];
  }

  #waitingPartOf(order: OrderRecord): Part | undefined {
    const { terms, fills, isExit } = order;
    const known = this.#waitingParts.get(order);
    if (known && known.terms === terms && known.fills === fills && known.isExit === isExit) return known.part;
    const part = this.#readWaitingPart(order);
    this.#waitingParts.set(order, { terms, fills, isExit, part });
    return part;
  }

  #readWaitingPart(order: OrderRecord): Part | undefined {
    const terms = this.#orders.termsOf(order);
    if (!terms || !mayCover(terms)) return undefined;
    const { contract } = terms;
    const side = orderSide(terms.order);
    const isWriting = side === 'SELL' && Boolean(contract.right) && !order.isExit;
    if (!isWriting && !this.#orders.isCountedOn(order, terms)) return undefined;
    return { contract, size: changeLeft(order, terms), state: isWriting ? 'toWrite' : 'toCome' };
  }
}

const isReconciliation = ({ operations }: GitCommit<WireOrder>): boolean => operations[0]?.action === 'reconcileBalance';

const hasExpiredOption = ({ timestamp }: GitCommit<WireOrder>, options: Iterable<Partial<Contract>>): boolean =>
  [...options].some((option) => hasExpired(option, Date.parse(timestamp)));

/**
 * How much had no cover only beside others that are gone by now: next month's calls are written for the shares that this month's leave. Whoever buys some
 * back, or cancels the order for them, chooses which of the others he keeps, but not what still waits to be written.
 */
function gapGoneWithOthers(commit: GitCommit<WireOrder>, written: WrittenOptions, { written: then, knownToWrite }: Cover): Decimal {
  const heldOf = ({ size, sizeToWrite }: WrittenOptions) => size.sub(sizeToWrite);
  if (heldOf(written).lt(heldOf(then)) && written.right === 'P') return zero; // shares cover no puts
  const withSharesThen = [
    ...written.holdings.filter(({ contract }) => contract.right),
    ...then.holdings.filter(({ contract }) => !contract.right),
  ];
  const gone = Decimal.max(0, then.planned.quantity.sub(obligationWith(withSharesThen, written.symbol, written.right).quantity));
  const areEndedByOrder = !isReconciliation(commit) && !hasExpiredOption(commit, then.planned.byOption.keys());
  return areEndedByOrder ? Decimal.min(gone, knownToWrite) : gone;
}

/** Each instrument once, with all that there is of it. */
const withoutRepeats = (holdings: readonly Holding[]): Holding[] =>
  [...Map.groupBy(holdings, ({ contract }) => contract.nerithId).values()].map((same) => ({
    contract: same[0]!.contract,
    size: Decimal.sum(...same.map(({ size }) => size)),
  }));

function obligationWith(holdings: readonly Holding[], symbol: string, right: 'C' | 'P'): Obligation {
  const positions = holdings.map(({ contract, size }) => ({ contract, ...sideAndQuantity(size) }));
  return obligationOf(positions, symbol, right);
}

/** `options` have taken the cover, or lost it. */
function obligationToTell(
  holdings: readonly Holding[],
  { symbol, right }: Pick<WrittenOptions, 'symbol' | 'right'>,
  options: readonly JsonForm<Contract>[],
): Obligation {
  const without = (option: Pick<Contract, 'nerithId'>) => holdings.filter(({ contract }) => contract.nerithId !== option.nerithId);
  const obligation = obligationWith(holdings, symbol, right);
  return { ...obligation, price: priceToTell(obligation, options, (option) => obligationWith(without(option), symbol, right)) };
}

const withoutSettled = (positions: readonly Position[], now: number): Position[] =>
  positions.filter(({ side, contract, marketPrice }) => side === 'long' || !isSettled(contract, marketPrice, now));

const writtenSizeOf = (some: readonly Part[]): Decimal =>
  Decimal.sum(0, ...some.map(({ contract, size }) => size.neg().mul(multiplierOf(contract.multiplier))));

function writtenOptionsOf(symbol: string, parts: readonly Part[]): WrittenOptions[] {
  const held = parts.filter(({ state }) => state === 'held');
  const planned = withoutRepeats(parts);
  return rights.flatMap((right) => {
    const written = parts.filter(({ contract, size, state }) => contract.right?.startsWith(right) && size.lt(0) && state !== 'toCome');
    if (written.length === 0) return [];
    const waiting = written.filter(({ state }) => state === 'toWrite');
    return [
      {
        symbol,
        right,
        size: writtenSizeOf(written),
        sizeToWrite: writtenSizeOf(waiting),
        toWrite: waiting.map(({ contract }) => contract),
        held,
        holdings: planned,
        now: obligationWith(held, symbol, right),
        planned: obligationWith(planned, symbol, right),
      },
    ];
  });
}

/** Where more has no cover than the owner knows, or will have none. */
function uncoveredOptions(written: WrittenOptions, knownGap: Decimal, knownToWrite: Decimal): Omit<UncoveredOptions, 'commit'> | undefined {
  const { right, toWrite, held, holdings, now, planned } = written;
  const isPlannedSo = planned.quantity.gt(knownGap);
  if (now.quantity.lte(knownGap.sub(knownToWrite))) {
    const obligation = obligationToTell(holdings, written, toWrite);
    return isPlannedSo && toWrite.length > 0 ? { right, contracts: toWrite, obligation, waitsFor: 'sale' } : undefined;
  }
  // Shares cover any call: which one has none then is for the owner to say, who may have wanted the older ones alone.
  const contracts = [...now.byOption].flatMap(([contract, { barePart }]) => (barePart.isZero() && right === 'P' ? [] : contract));
  // Of a roll the owner has read what the new one obliges to, which is to be left.
  const staying = new Set([...planned.byOption.keys()].map(({ nerithId }) => nerithId));
  const toStay = isPlannedSo ? contracts : contracts.filter(({ nerithId }) => staying.has(nerithId));
  const obligation = obligationToTell(held, written, toStay);
  const soonestFirst = contracts
    .toReversed()
    .toSorted((a, b) => a.lastTradeDateOrContractMonth.localeCompare(b.lastTradeDateOrContractMonth));
  return { right, contracts: soonestFirst, obligation, waitsFor: isPlannedSo ? 'nothing' : 'purchase' };
}
