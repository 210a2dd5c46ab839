import { OFFICIAL_ENDPOINTS } from '../ai-providers/vendor-endpoints.ts';
import { credentialWires, type Credential, type CredentialWireShape, type WireMap } from '../core/credential.ts';
import { readCredentials } from '../core/credential-vault.ts';
import { isMasked, maskSecret } from '../core/secret-fields.ts';

/** Where `storedKeyFor` gives none. */
export const KEY_NEEDED = 'Enter the API key again: a stored key is only sent to its own endpoint.';

/**
 * The key to send to the endpoints in `wires`. A masked one stands for a stored key only where its credential has these
 * very endpoints, so that no stored key reaches another address; otherwise there is none.
 */
export async function storedKeyFor(masked: string, wires: WireMap, home: string): Promise<string | undefined> {
  if (!isMasked(masked)) return masked;
  return Object.values(await readCredentials(home)).find(
    (credential) => hasEndpoints(credential, wires) && credential.apiKey !== undefined && maskSecret(credential.apiKey) === masked,
  )?.apiKey;
}

/** Whether a credential's key would go to another address than before. */
export const sendsKeyElsewhere = (stored: Credential, edited: Credential): boolean =>
  !hasEndpoints(stored, credentialWires(edited)) || (edited.baseUrl !== undefined && edited.baseUrl !== stored.baseUrl);

/** Whether a credential's key goes to all of these already. */
function hasEndpoints(credential: Credential, wires: WireMap): boolean {
  const own = credentialWires(credential);
  const shapes = Object.keys(wires) as CredentialWireShape[];
  return shapes.every((shape) => own[shape] !== undefined && endpointOf(shape, own[shape]) === endpointOf(shape, wires[shape]));
}

const endpointOf = (shape: CredentialWireShape, address = ''): string => (address.trim() || OFFICIAL_ENDPOINTS[shape]).replace(/\/+$/, '');
