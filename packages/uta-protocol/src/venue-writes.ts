// What the trading mode "readonly" forbids: all that changes something at a venue. Preparing an order does not.

const writes = ['/wallet/push', '/wallet/place-order', '/wallet/close-position', '/wallet/cancel-order', '/simulate-price'];

/** Whether a request to the trading account service is such a write. */
export function isVenueWrite(method: string, path: string): boolean {
  if (['GET', 'HEAD'].includes(method.toUpperCase())) return false;
  const lower = path.toLowerCase();
  return writes.some((part) => lower.includes(part)) || lower.startsWith('/api/simulator') || lower.startsWith('/simulator');
}
