import { useClosedAccounts } from '../trading-queries.ts';

/** Lists of accounts whose key is lost: the owner may have it in a backup. */
export function ClosedAccounts() {
  const { data = [] } = useClosedAccounts();
  return data.map((path) => (
    <p key={path}>
      Earlier accounts could not be opened with this home's key. They are kept as <code>{path}</code>, and come back once the{' '}
      <code>sealing.key</code> of that time lies in the home again, as from a backup. If you don't need them any more, delete the file.
    </p>
  ));
}
