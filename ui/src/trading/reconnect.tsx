import { Action } from '../action.tsx';
import { post } from '../api.ts';
import { accountPath, confirmReconnect, type Account } from '../trading-queries.ts';
import { accountSettings, accountState } from '../waiting-lines.ts';

export function Reconnect({ accountId }: { accountId: string }) {
  const reconnect = async () => {
    if (await confirmReconnect(accountId)) await post(`${accountPath(accountId)}/reconnect`);
  };
  return (
    <Action run={reconnect} refresh={['trading']}>
      Reconnect
    </Action>
  );
}

/** The button that brings an account back: where its key is refused, connecting anew doesn't help. */
export const AccountHelp = ({ account }: { account: Account }) =>
  accountState(account).help === 'settings' ? (
    <a class="button" href={accountSettings(account.id)}>
      Settings
    </a>
  ) : (
    <Reconnect accountId={account.id} />
  );
