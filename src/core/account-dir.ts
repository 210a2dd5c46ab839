import { resolve } from 'node:path';

/** Whether a text can name an account: a single file name. "|" separates the account id from the broker's key in every contract identity. */
export const isAccountId = (text: string): boolean => !/^\.{0,2}$|[/\\|\0]/.test(text);

/** Where an account's ledger and snapshots lie. Throws for an id that could lead anywhere else. */
export function accountDir(accountId: string, home: string): string {
  if (!isAccountId(accountId)) {
    throw new Error(`"${accountId}" cannot be an account id: it must be a single file name without "|"`);
  }
  return resolve(home, 'data', 'trading', accountId);
}
