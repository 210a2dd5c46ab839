// How fresh a source's bars are by its own account. Unknown words rank as no word at all.
const FRESHNESS_RANK = new Map(Object.entries({ realtime: 0, iex: 1, subscription: 2, delayed: 3, free: 4, simulated: 6 }));

/** Lower is fresher. Made-up prices come last. */
export const capabilityRank = (capability: string | undefined): number => FRESHNESS_RANK.get(capability ?? '') ?? 5;

/** The prices of paper accounts are made up, and must not be taken for the market's. */
export const isSimulated = ({ barCapability }: { barCapability?: string }): boolean => barCapability === 'simulated';

const delayedVendors = new Set(['yfinance', 'fmp', 'eastmoney', 'twse']);
export const vendorCapability = (provider: string): string | undefined => (delayedVendors.has(provider) ? 'delayed' : undefined);
