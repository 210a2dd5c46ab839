import { isSettled } from '../api.ts';
import { useReady } from '../late.ts';
import { lazyComponent } from '../lazy-component.tsx';
import { useInterfacePreferences } from '../appearance.ts';
import { useClosedAccounts, useStoredAccounts } from '../trading-queries.ts';
import { useWaiting } from '../waiting-queries.ts';
import { Overview } from './overview.tsx';

const Guide = lazyComponent(async () => (await import('./later-pages.ts')).Guide);

/** Where the owner arrives: in a new home the first steps, from then on what waits for him. */
export function Start() {
  const { data, isPending } = useInterfacePreferences();
  if (isPending) return null; // rather than one after the other
  return (data?.guideLeft ?? true) ? <Overview /> : <Newcomer />;
}

/** The guide is for homes without accounts. An older home may have accounts and no record of the guide. */
function Newcomer() {
  const stored = useStoredAccounts();
  const isReady = useReady(isSettled(stored));
  const closed = useClosedAccounts().data;
  const { total } = useWaiting();
  if (!isReady) return null;
  if (stored.data?.length !== 0 || closed?.length !== 0) return <Overview />;
  return <Guide>{total > 0 && <Overview />}</Guide>;
}
