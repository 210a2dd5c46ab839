// What became of the orders that an agent speaks of, such as "It waits for your approval". Its own words stay as they are.
import { historyPartOf, type OrderHistoryEntry } from '@corvask/uta-protocol/history.ts';
import { outcomeReport, type OutcomeReport } from '@corvask/uta-protocol/outcome-words.ts';
import { useQuery } from '@tanstack/preact-query';
import type { TradeDecision } from '../../../src/core/provenance.ts';
import { every, get, LATER } from '../api.ts';
import { wordFormats } from '../format.ts';
import { joinedReader } from '../joined-reader.ts';
import { accountPath, commitQuery, useWallets, type Account } from '../trading-queries.ts';

const readDecisions = joinedReader((ids) => get<Record<string, TradeDecision[]>>(`/trade-decisions?of=${ids.join()}`));

/** The commits that a run has prepared, or a Session, which is named by its `resumeId` and may prepare more. */
export const useTradeDecisions = (id: string, { isOver = false } = {}): TradeDecision[] | undefined =>
  useQuery({
    queryKey: ['trade decisions', id],
    queryFn: async () => (await readDecisions(id)) ?? [],
    refetchInterval: isOver ? false : every(LATER),
  }).data;

/** Below the last words of a run. */
export const OutcomeOfRun = ({ id }: { id: string }) => <OutcomeNote decisions={useTradeDecisions(id, { isOver: true })} />;

/** Nothing, for as long as the orders wait for the owner. */
export function OutcomeNote({ decisions = [] }: { decisions?: readonly TradeDecision[] | undefined }) {
  const wallets = useWallets().data ?? [];
  return decisions.map(({ accountId, decisionId }) => {
    const { account, wallet } = wallets.find((one) => one.account.id === accountId) ?? {};
    const isDecided = wallet !== undefined && wallet.pendingHash !== decisionId && wallet.sending?.hash !== decisionId;
    return account && isDecided && <Outcome key={decisionId} account={account} hash={decisionId} />;
  });
}

const isFinal: Record<OutcomeReport['kind'], boolean> = {
  done: true,
  ended: true,
  refused: true,
  waits: false,
  notCancelled: false,
  unknown: false,
};

function Outcome({ account, hash }: { account: Account; hash: string }) {
  const { data: reports = [] } = useQuery({
    queryKey: ['trading', 'outcome', account.id, hash],
    queryFn: () => readOutcome(account, hash),
    refetchInterval: (query) => !query.state.data?.every(({ kind }) => isFinal[kind]) && every(LATER)(query),
  });
  const titles = new Set(reports.map(({ title }) => title));
  return titles.size > 0 && <span class="block quiet outcome-note">By now: {[...titles].join('. ')}.</span>;
}

/** From the ledger alone: no broker is asked. */
async function readOutcome({ id, simulated }: Account, hash: string): Promise<OutcomeReport[]> {
  const commit = await commitQuery(id, hash).queryFn();
  if (commit.unasked) return []; // the agent has sent it, and says so
  const { limit, before } = historyPartOf(commit);
  const { orders: history } = await get<{ orders: OrderHistoryEntry[] }>(
    `${accountPath(id)}/order-history?limit=${limit}&before=${before}`,
  );
  const readings = { history, orders: commit.orders ?? [], isPaper: simulated === true, formats: wordFormats() };
  return commit.operations.map((operation, index) => outcomeReport(operation, { ...readings, result: commit.results[index] }));
}
