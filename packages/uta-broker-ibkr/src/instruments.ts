// The broker numbers its instruments, and these numbers are the native keys. An issuer of bonds has none: it is a directory.
import { WriteQueue } from '@corvask/base/write-queue.ts';
import { Contract, copyContract, type ContractDescription } from '@corvask/ibkr/contract.ts';
import type { ContractExpansion, ExpandFilters, OpenOrder, OptionGridRow } from '@corvask/uta-protocol/broker.ts';
import type { OrderSteps } from '@corvask/uta-protocol/order-sending.ts';
import {
  EventName,
  type Contract as LibraryContract,
  type ContractDescription as LibraryDescription,
  type ContractDetails as LibraryDetails,
  type PriceIncrement,
  SecType,
} from '@stoqey/ib';
import { Decimal } from 'decimal.js';
import type { GatewayLink } from './gateway-link.ts';
import { GatewayRefusal } from './gateway-session.ts';

const issuerPrefix = 'issuer:';
const smartExchange = 'SMART';
/** No instrument fits the question. */
const unknownContractCode = 200;
const defaultContractCount = 60;
const optionSecTypes = new Set<string>(['OPT', 'FOP', 'WAR', 'IOPT']);

export const nativeKeyOf = ({ conId, localSymbol, symbol }: Contract): string => (conId > 0 ? String(conId) : localSymbol || symbol);

function contractOfKey(key: string): Contract {
  if (!/^[1-9]\d{0,11}$/.test(key)) throw new Error(`"${key}" names nothing to trade: search for it, and expand a directory`);
  return Object.assign(new Contract(), { conId: Number(key), exchange: smartExchange });
}

export function contractOf(libraryContract: LibraryContract): Contract {
  const {
    conId = 0,
    symbol = '',
    secType = '',
    currency = '',
    primaryExch = '',
    tradingClass = '',
    description = '',
    issuerId,
    comboLegs,
  } = libraryContract;
  const isOption = optionSecTypes.has(secType);
  const ownSymbol = secType === SecType.BAG ? '' : libraryContract.localSymbol; // a number that all combinations share
  return Object.assign(new Contract(), {
    conId,
    symbol,
    secType,
    currency,
    exchange: libraryContract.exchange || smartExchange,
    localSymbol: ownSymbol || (issuerId ? issuerPrefix + issuerId : symbol),
    // Some gateways add the time of the day.
    lastTradeDateOrContractMonth: /^\d*/.exec(libraryContract.lastTradeDateOrContractMonth ?? '')?.[0] ?? '',
    ...(isOption && { strike: libraryContract.strike ?? 0, right: libraryContract.right ?? '' }),
    multiplier: libraryContract.multiplier ? String(libraryContract.multiplier) : '',
    primaryExchange: primaryExch,
    tradingClass,
    description,
    ...(comboLegs && { legs: comboLegs.map(({ conId: leg = 0, action = '', ratio = 1 }) => ({ conId: leg, action, ratio })) }),
  });
}

export interface Instrument {
  contract: Contract;
  details: LibraryDetails;
}

/** The gateway names steps of less than a share, and then takes no order for a part of one. */
function stepsForOrders({ contract, sizeIncrement = 1, minSize = 1 }: LibraryDetails) {
  if (contract.secType !== SecType.STK) return {};
  return { sizeIncrement: Math.max(1, sizeIncrement), minSize: Math.max(1, minSize) };
}

/** In the unit in which prices are quoted, such as cents: a contract is worth its multiplier of these. */
const inQuotedUnit = (contract: Contract, magnifier: number): Contract =>
  magnifier === 1
    ? contract
    : Object.assign(new Contract(), contract, { multiplier: new Decimal(contract.multiplier || 1).div(magnifier).toFixed() });

const byDate = ({ contract: a }: Instrument, { contract: b }: Instrument): number =>
  a.lastTradeDateOrContractMonth.localeCompare(b.lastTradeDateOrContractMonth) || a.strike - b.strike || a.right.localeCompare(b.right);

type ContractQuery = Partial<Record<keyof LibraryContract, string | number>>;

export function instrumentCatalog(link: GatewayLink) {
  /** By `conId`. What the gateway says of an instrument stays true for the day, and so does a connection. */
  const instrumentsBySession = new WeakMap<object, Map<number, Promise<Instrument | undefined>>>();
  /** By `conId`, as the broker last described them. */
  const describedContracts = new Map<number, Contract>();
  /** How many of the unit in which an instrument is quoted are one of its currency. */
  const magnifiers = new Map<number, number>();
  /** Hundreds of options may be held: each is asked for once, one after another, so that all else that is asked gets its turn between them. */
  const descriptionQueue = new WriteQueue();
  const optionsAskedFor = new Set<number>();

  async function fetchInstruments(query: ContractQuery): Promise<Instrument[]> {
    try {
      return await link.ask<Instrument[]>(({ api, id, onAnswer, end }) => {
        const instruments: Instrument[] = [];
        const add = (details: LibraryDetails) => {
          const routes = details.validExchanges?.split(',') ?? [];
          const given = contractOf({ ...details.contract, ...(routes.includes(smartExchange) && { exchange: smartExchange }) });
          const magnifier = details.priceMagnifier || 1;
          magnifiers.set(given.conId, magnifier);
          const contract = inQuotedUnit(given, magnifier);
          if (given.secType === 'OPT' && details.underSecType === SecType.IND) contract.isCashSettled = true;
          if (instruments.some(({ contract: other }) => other.conId === contract.conId)) return;
          instruments.push({ contract, details: { ...details, ...stepsForOrders(details) } });
        };
        onAnswer(EventName.contractDetails, add);
        onAnswer(EventName.bondContractDetails, add);
        onAnswer(EventName.contractDetailsEnd, () => end(instruments));
        api.reqContractDetails(id, query as object);
      });
    } catch (error) {
      if (error instanceof GatewayRefusal && error.code === unknownContractCode) return [];
      throw error;
    }
  }

  async function findByConId(conId: number): Promise<Instrument | undefined> {
    const session = await link.session();
    const instrumentsOfSession = instrumentsBySession.get(session) ?? new Map<number, Promise<Instrument | undefined>>();
    instrumentsBySession.set(session, instrumentsOfSession);
    const running = instrumentsOfSession.get(conId) ?? fetchInstruments({ conId }).then(([found]) => found);
    instrumentsOfSession.set(conId, running);
    running.then(
      (found) => (found === undefined ? instrumentsOfSession.delete(conId) : describedContracts.set(conId, found.contract)),
      () => instrumentsOfSession.delete(conId),
    );
    return running;
  }

  /** Grains and some indices are quoted in cents, shares in London in pence. What is told of positions and orders doesn't say so. */
  async function fetchMagnifier({ conId, secType, currency }: Contract): Promise<number> {
    if (currency === 'USD' && !['FUT', 'FOP'].includes(secType)) return 1;
    if (!magnifiers.has(conId)) await findByConId(conId);
    return magnifiers.get(conId) ?? 1;
  }

  /** Positions and orders don't say whether an option is settled in money. A later look knows it: none waits for what is only for words. */
  function withSettlement(contract: Contract): Contract {
    const { conId, secType } = contract;
    const described = describedContracts.get(conId);
    if (secType === 'OPT' && !described && !optionsAskedFor.has(conId)) {
      optionsAskedFor.add(conId);
      const describe = async () => optionsAskedFor.has(conId) && findByConId(conId);
      descriptionQueue.run(describe).catch(() => optionsAskedFor.clear()); // the next look begins anew
    }
    return described?.isCashSettled ? Object.assign(copyContract(contract), { isCashSettled: true }) : contract;
  }

  /** An order as it is quoted: its fills are told in the currency itself. */
  async function orderInQuotedUnit(open: OpenOrder): Promise<OpenOrder> {
    const magnifier = await fetchMagnifier(open.contract);
    const { avgFillPrice } = open;
    return {
      ...open,
      contract: withSettlement(inQuotedUnit(open.contract, magnifier)),
      ...(avgFillPrice !== undefined && { avgFillPrice: new Decimal(avgFillPrice).mul(magnifier).toFixed() }),
    };
  }

  /** The contract of a position as it is quoted. While the gateway doesn't describe it, prices are in the currency. */
  async function contractInQuotedUnit(contract: Contract): Promise<Contract> {
    return withSettlement(inQuotedUnit(contract, await fetchMagnifier(contract).catch(() => 1)));
  }

  const search = (pattern: string): Promise<ContractDescription[]> =>
    link.ask(({ api, id, onAnswer, end }) => {
      onAnswer(EventName.symbolSamples, (samples: LibraryDescription[]) => {
        end(
          samples.map(({ contract = {}, derivativeSecTypes = [] }) => ({
            contract: contractOf(contract),
            ...(derivativeSecTypes.length > 0 && { derivativeSecTypes: derivativeSecTypes.map(String) }),
          })),
        );
      });
      api.reqMatchingSymbols(id, pattern);
    });

  /** By its number, or by a symbol, which means a share in dollars unless the contract says more. Of several that fit, the first. */
  async function findByContract({ conId, symbol, secType, currency, exchange }: Contract): Promise<Instrument | undefined> {
    if (conId > 0) return findByConId(conId);
    if (symbol === '') return undefined;
    const query = { symbol, secType: secType || 'STK', currency: currency || 'USD', exchange: exchange || smartExchange };
    return (await fetchInstruments(query))[0];
  }

  /** Which price steps hold depends on the exchange and on the price itself. */
  async function fetchOrderSteps({ contract, details }: Instrument): Promise<OrderSteps> {
    const { minTick, minSize, sizeIncrement, validExchanges = '', marketRuleIds = '' } = details;
    const rule = Number(marketRuleIds.split(',')[validExchanges.split(',').indexOf(contract.exchange)]);
    const increments = rule > 0 ? await readRule(rule) : [];
    const usual = String(minTick ?? 0);
    const priceStep = (price: Decimal) => String(increments.findLast(({ lowEdge }) => price.abs().gte(lowEdge))?.increment ?? usual);
    return { priceStep, quantityStep: sizeIncrement?.toString(), minQuantity: minSize?.toString() };
  }

  const readRule = (rule: number): Promise<PriceIncrement[]> =>
    link.askShared(`rule ${rule}`, ({ api, on, end }) => {
      on(EventName.marketRule, (about: number, increments: PriceIncrement[]) => about === rule && end(increments));
      api.reqMarketRule(rule);
    });

  const contractExpansion = (found: Instrument[], limit = defaultContractCount): ContractExpansion => ({
    kind: 'contracts',
    total: found.length,
    contracts: found.slice(0, limit).map(({ contract }) => contract),
    ...(found.length > limit && { hint: `The first ${limit} of ${found.length}: ask for less, or set a higher limit` }),
  });

  async function expand(key: string, filters: ExpandFilters): Promise<ContractExpansion> {
    const { expiry, right, strikeMin = -Infinity, strikeMax = Infinity, secType = 'OPT', limit } = filters;
    const isWanted = (strike = 0) => strike >= strikeMin && strike <= strikeMax;
    if (key.startsWith(issuerPrefix)) {
      return contractExpansion(await fetchInstruments({ secType: 'BOND', issuerId: key.slice(issuerPrefix.length) }), limit);
    }
    const underlying = await findByConId(contractOfKey(key).conId);
    if (underlying === undefined) throw new Error(`The broker knows no instrument ${key}`);
    const { symbol, currency, conId, secType: ofUnderlying, exchange } = underlying.contract;
    if (secType === 'FUT') {
      const months = await fetchInstruments({ symbol, currency, secType: 'FUT', ...(expiry && { lastTradeDateOrContractMonth: expiry }) });
      return contractExpansion(months.toSorted(byDate), limit);
    }
    const ofFuture = ofUnderlying === 'FUT';
    if (expiry !== undefined) {
      const query = {
        symbol,
        currency,
        secType: ofFuture ? 'FOP' : 'OPT',
        exchange: ofFuture ? exchange : smartExchange,
        lastTradeDateOrContractMonth: expiry,
        ...(right && { right }),
      };
      const found = await fetchInstruments(query);
      const fitting = found.filter(({ contract, details }) => isWanted(contract.strike) && (!ofFuture || details.underConId === conId));
      return contractExpansion(fitting.toSorted(byDate), limit);
    }
    const grid = await link.ask<OptionGridRow[]>(({ api, id, onAnswer, end }) => {
      const rows: OptionGridRow[] = [];
      type Row = [exchange: string, of: number, tradingClass: string, multiplier: number, dates: string[], strikes: number[]];
      onAnswer(EventName.securityDefinitionOptionParameter, (...[market, , tradingClass, multiplier, dates, strikes]: Row) => {
        const row = { exchange: market, tradingClass, multiplier: String(multiplier) };
        rows.push({ ...row, expirations: dates.toSorted(), strikes: strikes.filter(isWanted).toSorted((a, b) => a - b) });
      });
      onAnswer(EventName.securityDefinitionOptionParameterEnd, () => end(rows));
      api.reqSecDefOptParams(id, symbol, ofFuture ? exchange : '', underlying.details.contract.secType ?? SecType.STK, conId);
    });
    return { kind: 'grid', grid, hint: 'Give an expiry to see its contracts' };
  }

  /** The contract of a native key: no more than its number until the broker has described it. */
  function tradedContractOf(key: string): Contract {
    const contract = contractOfKey(key);
    return describedContracts.get(contract.conId) ?? contract;
  }

  return { findByConId, tradedContractOf, findByContract, search, fetchOrderSteps, expand, orderInQuotedUnit, contractInQuotedUnit };
}
export type InstrumentCatalog = ReturnType<typeof instrumentCatalog>;
