import type { BarCandidate } from '../../src/domain/market-data/bars/bar.ts';
import { get } from './api.ts';

/** The instruments whose prices some source tells. */
export const searchQuery = (text: string) => ({
  queryKey: ['bar-sources', text],
  queryFn: () => get<{ candidates: BarCandidate[]; error?: string }>(`/bars/search?${new URLSearchParams({ query: text })}`),
  refetchInterval: false as const,
});
