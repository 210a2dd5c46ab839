// What changes something at a venue. The trading mode "readonly" forbids it; preparing an order is none.

const venueWritePaths = [
  '/wallet/push',
  '/wallet/place-order',
  '/wallet/close-position',
  '/wallet/modify-order',
  '/wallet/cancel-order',
  '/simulate-price',
];

/** Whether a request to the trading account service is such a write. */
export function isVenueMutation(method: string, path: string): boolean {
  if (['GET', 'HEAD'].includes(method.toUpperCase())) return false;
  const lower = path.toLowerCase();
  return venueWritePaths.some((part) => lower.includes(part)) || lower.startsWith('/api/simulator') || lower.startsWith('/simulator');
}

/**
 * Names the time until which the owner's word holds, by this machine's clock: a request that lay about on its way moves no money
 * when he has long given up on it.
 */
export const VALID_UNTIL_HEADER = 'x-valid-until';
/** The code of a refusal for this reason. */
export const WRITE_TOO_LATE = 'WRITE_TOO_LATE';
export const validForMs = 60_000;
/** A request without the header has only just come. */
export const validUntil = (header: string | undefined, now: number): number =>
  header === undefined ? now + validForMs : Date.parse(header);

/** Has the owner's approval end a minute after `now`. */
export const validUntilHeader = (now: number): Record<string, string> => ({
  [VALID_UNTIL_HEADER]: new Date(now + validForMs).toISOString(),
});
