// What an account had when its broker told it last, for as long as that is silent. Only files are asked, so a restart forgets nothing.
import { Contract } from '@corvask/ibkr/contract.ts';
import type { AccountInfo, Position } from '@corvask/uta-protocol/broker.ts';
import type { GitState } from '@corvask/uta-protocol/ledger.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { parseNerithId } from '@corvask/uta-protocol/nerith-id.ts';
import { jsonFormOf, lastKnownState, tellsAccount } from '../git/commit-record.ts';
import type { TradingGit } from '../git/trading-git.ts';
import { addCosts, withOpenGains, type CostLedger } from '../wallet-positions.ts';
import type { AccountSnapshot } from './account-snapshot.ts';

export interface LastWorth {
  at: string;
  account: Pick<AccountInfo, 'baseCurrency' | 'netLiquidation' | 'totalCashValue' | 'unrealizedPnL' | 'hasUnknownGains' | 'realizedPnL'>;
}

export interface LastKnown extends LastWorth {
  positions: JsonForm<Position>[];
}

interface Source {
  git: CostLedger & Pick<TradingGit, 'exportState'>;
  /** The newest one. */
  snapshot: AccountSnapshot;
}

/** The account after what was carried out since the snapshot. The ledger keeps what the broker has told, which knows no cost of coins. */
function laterStateOf({ git, snapshot }: Source): (LastWorth & Pick<GitState, 'positions'>) | undefined {
  const newest = git.exportState().commits.findLast(tellsAccount);
  if (newest === undefined || newest.timestamp <= snapshot.timestamp) return undefined;
  const { positions: told, pendingOrders: _, accountNumber: __, ...sums } = newest.stateAfter;
  const positions = told.map((position) => ({ ...position }));
  addCosts(positions, git);
  return { at: newest.timestamp, account: withOpenGains({ baseCurrency: snapshot.account.baseCurrency, ...sums }, positions), positions };
}

export function lastWorthOf(source: Source): LastWorth {
  const { timestamp, account } = source.snapshot;
  const later = laterStateOf(source);
  return later ? { at: later.at, account: later.account } : { at: timestamp, account };
}

export function lastKnownOf(source: Source): LastKnown {
  const later = laterStateOf(source);
  return { ...lastWorthOf(source), positions: later ? jsonFormOf(later.positions) : positionsIn(source) };
}

/** A snapshot has only the ids of instruments: what they are knows the ledger. */
function positionsIn({ git, snapshot }: Source): JsonForm<Position>[] {
  const contracts = new Map(lastKnownState(git.exportState().commits).positions.map(({ contract }) => [contract.nerithId, contract]));
  return snapshot.positions.map(({ nerithId, secType = '', multiplier = '1', ...told }) => {
    const symbol = parseNerithId(nerithId)?.nativeKey ?? nerithId;
    const unknown = { nerithId, symbol, localSymbol: symbol, secType, currency: told.currency, multiplier };
    return { ...told, multiplier, contract: jsonFormOf(contracts.get(nerithId) ?? Object.assign(new Contract(), unknown)) };
  });
}
