// Records which Session has decided on a trade, so that the author of a ledger's commit can be looked up later.
import * as z from 'zod';
import type { SessionOrigin } from '../core/provenance.ts';
import type { ArtifactProvenanceStore } from '../core/provenance-store.ts';
import type { McpContentBlock } from '../core/tool-execution.ts';

const text = z.string().min(1);
const commit = z.object({ source: text, hash: text });
/** An order that was committed as it was staged. */
const committedOrder = z
  .object({ source: text, committed: z.object({ hash: text }) })
  .transform(({ source, committed: { hash } }) => ({ source, hash }));

/** The answers of the tools that commit. */
const answers = new Map<string, z.ZodType<z.infer<typeof commit>>>([
  ['tradingCommit', commit],
  ...['placeOrder', 'modifyOrder', 'closePosition', 'cancelOrder'].map((tool) => [tool, committedOrder] as const),
]);

export async function recordTradeDecisions(
  provenanceStore: Pick<ArtifactProvenanceStore, 'append'>,
  { tool, content: [block], origin, at }: { tool: string; content: McpContentBlock[]; origin: SessionOrigin; at: number },
): Promise<void> {
  const answer = answers.get(tool);
  if (answer === undefined || block?.type !== 'text') return;
  const given = [JSON.parse(block.text) as unknown].flat();
  for (const { source: accountId, hash: decisionId } of given.flatMap((value) => answer.safeParse(value).data ?? [])) {
    await provenanceStore.append({
      artifact: { kind: 'trade-decision', accountId, decisionId },
      action: 'decided',
      origin,
      at,
      fingerprint: `trade-decision:${accountId}:${decisionId}:decided`,
    });
  }
}
