import { Hono } from 'hono';
import type { WorkspaceService } from '../../workspaces/service/workspace-service.ts';

/** Names the commits that agents have prepared, by their runs and Sessions: the accounts' ledgers tell what became of them. */
export const createTradeDecisionRoutes = ({ provenanceStore }: Pick<WorkspaceService, 'provenanceStore'>) =>
  new Hono().get('/', (c) => {
    const decisions = (c.req.query('of') ?? '').split(',').map((id) => [id, provenanceStore.tradeDecisionsOf(id)] as const);
    return c.json(Object.fromEntries(decisions));
  });
