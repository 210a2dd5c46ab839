// Positions that change without an order of the ledger: liquidated, assigned, exercised, expired, split, or traded elsewhere.
import type { Clock } from '@corvask/base/clock.ts';
import type { Contract } from '@corvask/ibkr/contract.ts';
import { Absences } from '@corvask/uta-protocol/absences.ts';
import type { OpenOrder, Position, Side } from '@corvask/uta-protocol/broker.ts';
import { decimalIfSet, isWorking, signedSize } from '@corvask/uta-protocol/holding.ts';
import type { GitState, PendingOrderRef } from '@corvask/uta-protocol/ledger.ts';
import { parseNerithId } from '@corvask/uta-protocol/nerith-id.ts';
import { goneAndCome, positionChangeWords, type PositionChange } from '@corvask/uta-protocol/position-change-words.ts';
import { isAtLiquidation, liquidationPriceOf } from '@corvask/uta-protocol/price-problem.ts';
import { Decimal } from 'decimal.js';
import type { CatchUp } from './catch-up.ts';
import { partialState } from './git/commit-record.ts';
import { signed } from './git/fills.ts';
import { openingCommit, positionChangesCommit } from './git/observation-commits.ts';
import { clientOrderIdOf, mayHaveMovedShares, statusOf, wasNeverHeld, type OrderRecord } from './git/order-record.ts';
import { isCounted, sizesOf } from './git/position-book.ts';
import type { TradingGit } from './git/trading-git.ts';
import type { Holdings } from './holdings.ts';
import { listLagMs } from './order-updates.ts';
import { toDecimal } from './position.ts';

export interface PositionChangesOptions {
  git: TradingGit;
  clock: Clock;
  holdings: Pick<Holdings, 'listed'>;
  catchUp: Pick<CatchUp, 'hasSlept'>;
  /** Whether it lies in a wallet, where `WalletPositions` sees to it. */
  isInWallet: (contract: Partial<Contract>) => boolean;
  /** The whole account, as a commit records it. */
  getState: () => Promise<GitState>;
  /** Instruments of which the ledger will hear of a fill in a moment. */
  unheardInstruments: () => { symbol: string }[];
  /** Orders that wait and have filled a part. */
  partlyFilledOrders: () => OpenOrder[];
  /** The other accounts here that are this one at the broker, or may be, under keys of their own. */
  twins: () => readonly Twin[];
  /** Whether this account has the order that another ledger has sent under its own name. */
  hasOrder: (clientOrderId: string, contract: Contract) => Promise<boolean>;
  /** Orders that the ledger follows, as the broker tells them now. */
  readPendingOrders: (pending: PendingOrderRef[]) => Promise<OpenOrder[]>;
  /** Undefined where the broker doesn't tell it now. */
  priceNow: (contract: Contract) => Promise<string | undefined>;
}

/** `isCertain`: the broker tells the same number of both. Else it may be another account at the same broker. */
export interface Twin {
  id: string;
  git: Pick<TradingGit, 'positionBook' | 'toldPosition' | 'orders'>;
  isCertain: boolean;
}

const derivativeTypes = ['CRYPTO_PERP', 'FUT', 'OPT', 'FOP'];
const isDerivative = (position: Pick<Position, 'contract'> | undefined): boolean =>
  position !== undefined && derivativeTypes.includes(position.contract.secType);
/** For so long the broker may list again what it had only left out, and the owner has just read that it is gone. */
const inDoubtMs = 15 * 60_000;
/** An exchange is never closed. What it lists after a night is so, unless something was traded a moment ago. */
const settledAfterNightMs = 8000;

const zero = new Decimal(0);
const lastOrderFor = (nerithId: string, { orders }: Pick<TradingGit, 'orders'>): OrderRecord | undefined =>
  orders.history.findLast((one): one is OrderRecord => 'origin' in one && one.origin?.contract.nerithId === nerithId);

/** Whether the broker says how much an order has filled: of one that has filled whole it may tell that later. */
const tellsFill = (open: OpenOrder): boolean => isWorking(open) || open.orderState.status === 'Cancelled';

interface FoundChange extends PositionChange {
  /** The same in each look until more changes, whatever is traded here meanwhile. */
  name: string;
  held: Decimal;
  /** The owner knows of it. */
  isKnown: boolean;
  /** As the ledger was told of it last. */
  positionBefore: Position | undefined;
}

const sizeName = ({ nerithId }: Partial<Contract>, size: Decimal): string => `${nerithId} ${size.toFixed()}`;
/** Equal as long as the same is held. */
export const sizesName = (positions: readonly Position[]): string =>
  positions
    .map((position) => sizeName(position.contract, signedSize(position)))
    .toSorted()
    .join();

export class PositionChanges {
  readonly #options: PositionChangesOptions;
  /** A broker may leave something out of its answers, and tell of a position before it tells of the order. */
  readonly #absences: Absences;
  /** What the last look has found, by its name. */
  #found = new Map<string, { contract?: Contract; before?: Decimal }>();
  /** The names of those that another key to this account has traded: they are booked once more looks agree, and leave nobody in doubt. */
  #toldByTwin = new Set<string>();
  /** When a derivative was booked last as gone, or as come. */
  #derivativeBookedAt = -Infinity;

  constructor(options: PositionChangesOptions) {
    this.#options = options;
    this.#absences = new Absences(options.clock);
  }

  /** Whether something has changed, and more looks have to tell the same before it is booked. */
  get isUndecided(): boolean {
    return this.#found.size > 0;
  }

  /** The same of what its owner may lose more with each minute, unless the ledger has heard since why. */
  get isInDoubt(): boolean {
    const { git, holdings } = this.#options;
    const isUnexplained = (contract: Contract) => git.positionBook.driftOf(contract, holdings.listed ?? [])?.isZero() === false;
    const isInDoubt = ([name, { contract }]: [string, { contract?: Contract }]) =>
      contract !== undefined && !this.#toldByTwin.has(name) && isUnexplained(contract);
    return this.holdsDerivatives && [...this.#found].some(isInDoubt);
  }

  /**
   * Whether the account holds something that can be liquidated or assigned, by the broker's list or the ledger, or did until a moment ago.
   * Its owner may lose more with each minute, so a minute has to do where other changes take five.
   */
  get holdsDerivatives(): boolean {
    const { git, holdings, clock } = this.#options;
    if (clock.elapsed() - this.#derivativeBookedAt < inDoubtMs) return true;
    return holdings.listed?.some(isDerivative) || git.positionBook.nerithIds.some((nerithId) => isDerivative(git.toldPosition(nerithId)));
  }

  /** Books what has changed, as long as `isCurrent`: these are all positions, and no order or commit has outdated them. */
  async compare(all: readonly Position[], isCurrent: () => boolean): Promise<void> {
    if (!isCurrent()) return;
    const { git } = this.#options;
    const { positionBook } = git;
    const positions = this.#countedOf(all);
    if (!positionBook.isOpen && positions.length === 0 && !git.hadPositions) positionBook.open([]);
    const changes = positionBook.isOpen ? this.#changesIn(positions) : [];
    if (changes.length === 0 && positions.length > 0 && !positionBook.storedAt) {
      // Derivatives that were bought here since nothing was held need no more looks: trading may stop before them, and a liquidation would be told nowhere.
      const isCertain = this.holdsDerivatives && positionBook.accountsFor(positions);
      if (isCertain || this.#lastingOf([{ name: sizesName(positions) }]).length > 0) await this.#beginWith(positions, isCurrent);
      return;
    }
    const agreed = this.#lastingOf(changes);
    const toldByTwin = await Promise.all(changes.map(async (change) => ((await this.#isToldByTwin(change)) ? change.name : [])));
    this.#toldByTwin = new Set(toldByTwin.flat());
    // An option that was assigned and its shares may be listed one after the other, and explain each other.
    const changing = new Set(changes.flatMap((one) => (agreed.includes(one) ? [] : one.contract.symbol)));
    const lasting = agreed.filter(({ contract }) => !changing.has(contract.symbol));
    if (lasting.length === 0) return;
    if (await this.#mayBeFills(lasting)) {
      this.#lastingOf([]);
      for (const { name, contract } of changes) this.#found.set(name, { contract }); // looked at from the beginning, and still in doubt
      return;
    }
    const untold = lasting.filter(({ name }) => !this.#toldByTwin.has(name));
    // What was ended here at once is no news, unless an option that is gone has brought it: the shares of an assignment may be sold already.
    const goneOptions = untold.filter((one) => one.contract.secType === 'OPT' && !goneAndCome(one).gone.isZero());
    const isByOption = ({ contract: { secType, symbol } }: FoundChange) =>
      secType === 'STK' && goneOptions.some(({ contract }) => contract.symbol === symbol);
    const news = await Promise.all(
      untold
        .filter((change) => !change.isKnown || isByOption(change))
        .map(async (change) => ((await this.#isAtLiquidation(change)) ? { ...change, isAtLiquidation: true as const } : change)),
    );
    if (isCurrent()) await this.#book(lasting, news, all);
  }

  #countedOf(positions: readonly Position[]): Position[] {
    return positions.filter((position) => isCounted(position) && !this.#options.isInWallet(position.contract));
  }

  /** What is held at the first look hasn't come. */
  async #beginWith(positions: readonly Position[], isCurrent: () => boolean): Promise<void> {
    const { git, getState } = this.#options;
    this.#lastingOf([]);
    const state = await getState().catch(() => undefined);
    const isSame = state && sizesName(this.#countedOf(state.positions)) === sizesName(positions);
    if (isSame && isCurrent()) await git.record(openingCommit(positions), state);
  }

  /** Whether an order has ended, or may have, that the ledger still has as waiting, or has filled one more part, as it may before each look. */
  async #mayBeFills(changes: readonly PositionChange[]): Promise<boolean> {
    const { git, readPendingOrders, partlyFilledOrders } = this.#options;
    const symbols = new Set(changes.map(({ contract }) => contract.symbol));
    const waiting = git.orders.waitingOrders().flatMap(({ ref }) => (symbols.has(ref.symbol) ? [ref] : []));
    if (waiting.length === 0) return false;
    const uncountedIn = (open: OpenOrder) => git.orders.uncountedFill(open).quantity;
    const uncountedBefore = new Map(partlyFilledOrders().map((open) => [open.orderId, uncountedIn(open)]));
    const orders = await readPendingOrders(waiting).catch((): OpenOrder[] => []);
    const isAsBefore = (open: OpenOrder) => tellsFill(open) && uncountedIn(open).lte(uncountedBefore.get(open.orderId) ?? 0);
    return orders.length < waiting.length || !orders.every(isAsBefore);
  }

  async #book(changes: readonly FoundChange[], news: readonly FoundChange[], positions: readonly Position[]): Promise<void> {
    const { git, clock } = this.#options;
    const words = news.length > 0 ? positionChangeWords(news, clock.now()) : undefined;
    const differences = changes.flatMap((change) => {
      const { nerithId = '' } = change.contract;
      const { gone, come } = goneAndCome(change);
      const position = positions.find(({ contract }) => contract.nerithId === nerithId);
      // What has come and isn't there any more has been ended from here.
      const lastPrice = come.isZero() ? git.toldPosition(nerithId)?.marketPrice : git.lastFilledOrder(nerithId)?.told?.filledPrice;
      const markPrice = toDecimal(position?.marketPrice ?? lastPrice);
      const parts = [
        { quantityDelta: gone.neg(), hasCome: false },
        { quantityDelta: come, hasCome: true },
      ];
      return parts.flatMap((part) => (part.quantityDelta.isZero() ? [] : [{ nerithId, markPrice, ...part }]));
    });
    await git.record(positionChangesCommit(words, differences), partialState([...positions]));
    if (changes.some(isDerivative)) this.#derivativeBookedAt = clock.elapsed();
    for (const { name } of changes) {
      this.#absences.forget(name);
      this.#found.delete(name);
    }
  }

  async #isAtLiquidation({ contract, before, positionBefore }: FoundChange): Promise<boolean> {
    const isSame = positionBefore && signedSize(positionBefore).mul(before).gt(0);
    if (!isSame || !liquidationPriceOf(positionBefore)) return false;
    const price = decimalIfSet(await this.#options.priceNow(contract));
    return price !== undefined && isAtLiquidation(price, positionBefore);
  }

  /** Whether another ledger here accounts for what is held now: an order from there has done it, or its owner has read of it there. */
  async #isToldByTwin({ contract, held }: FoundChange): Promise<boolean> {
    const { twins, hasOrder } = this.#options;
    for (const { id, git, isCertain } of twins()) {
      const name = `${id}|${parseNerithId(contract.nerithId ?? '')?.nativeKey}`;
      if (!git.positionBook.isOpen || !git.toldPosition(name) || !git.positionBook.sizeOf(name).eq(held)) continue;
      const sentAs = isCertain ? undefined : clientOrderIdOf(lastOrderFor(name, git));
      if (isCertain || (sentAs && (await hasOrder(sentAs, contract)))) return true;
    }
    return false;
  }

  #changesIn(positions: readonly Position[]): FoundChange[] {
    const { git, isInWallet, unheardInstruments, partlyFilledOrders } = this.#options;
    const sizes = sizesOf(positions);
    const { own = [], foreign = [] } = Object.groupBy(partlyFilledOrders(), ({ orderId }) =>
      git.orders.find(orderId) ? 'own' : 'foreign',
    );
    // Of an order from elsewhere it isn't known how much of its fills was there before.
    const unheardSymbols = new Set([...unheardInstruments(), ...foreign.map(({ contract }) => contract)].map(({ symbol }) => symbol));
    const uncounted = Map.groupBy(own, ({ contract }) => contract.nerithId);
    return [...new Set([...git.positionBook.nerithIds, ...sizes.keys()])].flatMap((nerithId) => {
      const filled = (uncounted.get(nerithId) ?? []).map((open) => signed(open.order.action, git.orders.uncountedFill(open).quantity));
      const counted = Decimal.sum(git.positionBook.sizeOf(nerithId), ...filled);
      const held = sizes.get(nerithId) ?? zero;
      if (counted.eq(held)) return [];
      const position = positions.find(({ contract }) => contract.nerithId === nerithId);
      const change = this.#changeOf(nerithId, { counted, held, position });
      return change && !isInWallet(change.contract) && !unheardSymbols.has(change.contract.symbol) ? [change] : [];
    });
  }

  #changeOf(
    nerithId: string,
    { counted, held, position }: { counted: Decimal; held: Decimal; position: Position | undefined },
  ): FoundChange | undefined {
    const { git } = this.#options;
    const told = git.toldPosition(nerithId);
    const lastOrder = git.lastFilledOrder(nerithId);
    const contract = position?.contract ?? told?.contract ?? lastOrder?.origin?.contract;
    if (!contract) return undefined;
    const lastFill = signed(lastOrder?.origin?.side, lastOrder?.told?.filledQty ?? '0');
    const isUnheld = wasNeverHeld(counted, { lastOrder, told });
    const difference = held.sub(counted);
    const name = sizeName(contract, difference);
    // The position was changed as it was then: what was traded here since is no part of it, such as all that is held, bought right after a night.
    const hasTurnedOver = lastOrder !== undefined && git.hasTurnedOver(lastOrder) && counted.mul(lastFill).lte(0);
    const likelyBefore = isUnheld ? zero : hasTurnedOver ? counted.sub(lastFill) : counted;
    // Where the ledger was never told of so large a position, orders from here may have traded before or after it.
    const isUnsure =
      likelyBefore.mul(difference).lt(0) && !git.toldPositionOf(nerithId, likelyBefore, hasTurnedOver ? '' : lastOrder?.timestamp);
    // What had turned round before the last order from here is told as it was then: the ledger has counted that order on top of it.
    const sizeBefore = counted.sub(lastFill);
    const hasTurned =
      (isUnsure || isUnheld) &&
      lastOrder !== undefined &&
      sizeBefore.mul(sizeBefore.add(difference)).lt(0) &&
      git.hasToldAround(lastOrder, sizeBefore, held);
    // What has gone stands apart from the rest then, unless it is more than there was.
    const isApart = isUnsure && difference.abs().lte(Decimal.max(likelyBefore.abs(), sizeBefore.abs()));
    const before = this.#found.get(name)?.before ?? (hasTurned ? sizeBefore : isApart ? difference.neg() : likelyBefore);
    const after = before.add(difference);
    const hasCome = after.mul(difference).gt(0);
    const side = after.gt(before) ? 'BUY' : 'SELL';
    const untoldOrders = this.#untoldOrders(nerithId, side);
    const isByUntoldOrder = untoldOrders.some(({ origin }) => origin?.contract.nerithId === nerithId && origin.side === side);
    const untoldOption = untoldOrders.find((order) => mayHaveMovedShares(order, contract, difference))?.origin;
    // A commit may have told already of what has just come: that says nothing of what was there before.
    const lost = git.lostPosition(nerithId);
    const returned = lost && signedSize(lost).eq(after) ? lost : undefined;
    const positionBefore = before.isZero() ? returned : (git.toldPositionOf(nerithId, before) ?? told);
    return {
      name,
      contract,
      held,
      isKnown: hasCome && held.isZero(),
      positionBefore,
      before,
      after,
      costBefore: toDecimal(positionBefore?.avgCost),
      costAfter: toDecimal(position?.avgCost),
      ...(isByUntoldOrder && { isByUntoldOrder }),
      ...(untoldOption && { untoldOption }),
    };
  }

  /** The orders from here that have ended, and the broker doesn't tell how. They explain the first change of a position after that. */
  #untoldOrders(nerithId: string, side: Side): OrderRecord[] {
    const { git } = this.#options;
    const { endedOrders, unansweredOrders } = git.orders;
    const untold = [...endedOrders, ...unansweredOrders.values()].filter((order) => statusOf(order) === 'unknown');
    if (untold.length === 0) return [];
    const lastChange = git.lastDifference(nerithId, side)?.timestamp ?? '';
    return untold.filter(({ endedIn, timestamp }) => lastChange < (endedIn?.timestamp ?? timestamp));
  }

  /** Of what a look has found, what the looks before have told alike for long enough. All else is forgotten, and tried again in some minutes. */
  #lastingOf<T extends { name: string; before?: Decimal; contract?: Contract; isByUntoldOrder?: true }>(found: readonly T[]): T[] {
    const changes = new Map<string, { contract?: Contract; before?: Decimal }>(found.map((one) => [one.name, one]));
    for (const name of this.#found.keys()) if (!changes.has(name)) this.#absences.forget(name);
    this.#found = changes;
    const isUrgent = found.length > 0 && this.holdsDerivatives;
    return found.filter(({ name, contract, isByUntoldOrder }) => {
      const isOld = this.#options.catchUp.hasSlept && contract?.secType === 'CRYPTO_PERP';
      return this.#absences.noteMissing(name, isOld ? settledAfterNightMs : isUrgent || isByUntoldOrder ? listLagMs : undefined);
    });
  }
}
