// What an account had when its broker told it last, for as long as that is silent. After a restart the files know it.
import { Contract } from '@corvask/ibkr/contract.ts';
import type { AccountInfo, Position } from '@corvask/uta-protocol/broker.ts';
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import { parseNerithId } from '@corvask/uta-protocol/nerith-id.ts';
import { jsonFormOf, lastKnownState, tellsAccount } from '../git/commit-record.ts';
import type { TradingGit } from '../git/trading-git.ts';
import { addCosts, withOpenGains, type CostLedger } from '../wallet-positions.ts';
import type { AccountReader } from '../account-reader.ts';
import type { AccountSnapshot } from './account-snapshot.ts';

export interface LastWorth {
  at: string;
  account: Pick<AccountInfo, 'baseCurrency' | 'netLiquidation' | 'totalCashValue' | 'unrealizedPnL' | 'hasUnknownGains' | 'realizedPnL'>;
}

export interface LastKnown extends LastWorth {
  positions: JsonForm<Position>[];
}

interface Account {
  git: CostLedger & Pick<TradingGit, 'exportState'>;
  reader: Pick<AccountReader, 'lastTold'>;
}

/** The account as it was told since the snapshot. Of what was carried out the ledger keeps what the broker has told, which knows no cost of coins. */
function laterStateOf(
  { git, reader: { lastTold } }: Account,
  snapshot: AccountSnapshot,
): (LastWorth & { positions: readonly Position[] }) | undefined {
  const newest = git.exportState().commits.findLast(tellsAccount);
  if (lastTold && [snapshot, newest].every((one) => !one || one.timestamp <= lastTold.at)) return lastTold;
  if (newest === undefined || newest.timestamp <= snapshot.timestamp) return undefined;
  const { positions: told, pendingOrders: _, accountNumber: __, ...sums } = newest.stateAfter;
  const positions = told.map((position) => ({ ...position }));
  addCosts(positions, git);
  return { at: newest.timestamp, account: withOpenGains({ baseCurrency: snapshot.account.baseCurrency, ...sums }, positions), positions };
}

/** `snapshot` is the newest one. */
export function lastWorthOf(account: Account, snapshot: AccountSnapshot): LastWorth {
  const later = laterStateOf(account, snapshot);
  return later ? { at: later.at, account: later.account } : { at: snapshot.timestamp, account: snapshot.account };
}

export function lastKnownOf(account: Account, snapshot: AccountSnapshot): LastKnown {
  const later = laterStateOf(account, snapshot);
  return { ...lastWorthOf(account, snapshot), positions: later ? jsonFormOf(later.positions) : positionsIn(account, snapshot) };
}

/** A snapshot has only the ids of instruments: what they are knows the ledger. */
function positionsIn({ git }: Account, snapshot: AccountSnapshot): JsonForm<Position>[] {
  const contracts = new Map(lastKnownState(git.exportState().commits).positions.map(({ contract }) => [contract.nerithId, contract]));
  return snapshot.positions.map(({ nerithId, secType = '', multiplier = '1', ...told }) => {
    const symbol = parseNerithId(nerithId)?.nativeKey ?? nerithId;
    const unknown = { nerithId, symbol, localSymbol: symbol, secType, currency: told.currency, multiplier };
    return { ...told, multiplier, contract: jsonFormOf(contracts.get(nerithId) ?? Object.assign(new Contract(), unknown)) };
  });
}
