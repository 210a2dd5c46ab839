/** An address as it is compared: without zone index and IPv4-mapped prefix. */
export const normalizeIp = (address: string): string => (address.split('%')[0] ?? '').replace(/^::ffff:/, '');

export function isLoopbackIp(address: string | undefined): boolean {
  const plain = normalizeIp(address ?? '');
  return plain === '::1' || /^127(\.\d{1,3}){3}$/.test(plain);
}
