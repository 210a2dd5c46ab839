import { OFFICIAL_ENDPOINTS } from '../ai-providers/vendor-endpoints.ts';
import { credentialWires, type CredentialWireShape, type WireMap } from '../core/credential.ts';
import { readCredentials } from '../core/credential-vault.ts';
import { isMasked, maskSecret } from '../core/secret-fields.ts';

/**
 * The key to send to the endpoints in `wires`. A masked one stands for a stored key only where its credential has these
 * very endpoints, so that no stored key reaches another address; otherwise there is none.
 */
export async function storedKeyFor(given: string, wires: WireMap, home: string): Promise<string | undefined> {
  if (!isMasked(given)) return given;
  const shapes = Object.keys(wires) as CredentialWireShape[];
  return Object.values(await readCredentials(home)).find((credential) => {
    const own = credentialWires(credential);
    const owned = shapes.every((shape) => own[shape] !== undefined && endpointOf(shape, own[shape]) === endpointOf(shape, wires[shape]));
    return owned && credential.apiKey !== undefined && maskSecret(credential.apiKey) === given;
  })?.apiKey;
}

const endpointOf = (shape: CredentialWireShape, address = ''): string => (address.trim() || OFFICIAL_ENDPOINTS[shape]).replace(/\/+$/, '');
