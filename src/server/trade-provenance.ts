// Records which Session has decided on a trade, so that the author of a ledger's commit can be looked up later.
import type { SessionOrigin } from '../core/provenance.ts';
import type { ArtifactProvenanceStore } from '../core/provenance-store.ts';

export interface TradeCommit {
  accountId: string;
  hash: string;
}

export async function recordTradeDecisions(
  provenanceStore: Pick<ArtifactProvenanceStore, 'append'>,
  { commits, origin, at }: { commits: readonly TradeCommit[]; origin: SessionOrigin; at: number },
): Promise<void> {
  for (const { accountId, hash: decisionId } of commits) {
    await provenanceStore.append({
      artifact: { kind: 'trade-decision', accountId, decisionId },
      action: 'decided',
      origin,
      at,
      fingerprint: `trade-decision:${accountId}:${decisionId}:decided`,
    });
  }
}
