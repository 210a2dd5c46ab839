import { Action } from '../action.tsx';
import { post } from '../api.ts';
import { accountPath, confirmReconnect } from '../trading-queries.ts';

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
