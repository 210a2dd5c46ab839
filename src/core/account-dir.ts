import { resolve } from 'node:path';
import { userDataHome } from './paths.ts';

/** Where an account's ledger and snapshots lie. Throws for an id that could lead anywhere else. */
export function accountDir(accountId: string, home: string = userDataHome): string {
  // "|" separates the account id from the broker's key in every contract identity.
  if (/^\.{0,2}$|[/\\|\0]/.test(accountId)) {
    throw new Error(`"${accountId}" cannot be an account id: it must be a single file name without "|"`);
  }
  return resolve(home, 'data', 'trading', accountId);
}
