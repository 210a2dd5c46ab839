// What came of orders that were sent.
import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { PushResult } from '@corvask/uta-protocol/ledger.ts';
import { post } from '../api.ts';
import { tell } from '../dialog.tsx';
import { accountPath } from '../trading-queries.ts';

/** A commit leaves the page once it was sent, also when a broker or a limit of the account refused a part of it. */
export async function tellRefusals(label: string, { submitted, rejected }: JsonForm<PushResult>): Promise<void> {
  if (rejected.length === 0) return;
  const title =
    submitted.length === 0 ? `${label} took nothing of it` : `${label} refused ${rejected.length} of ${submitted.length + rejected.length}`;
  const reasons = rejected.map(({ symbol, error }) => [symbol, error ?? 'refused without a reason'].filter(Boolean).join(': '));
  await tell(
    title,
    <ul>
      {reasons.map((reason, index) => (
        <li key={index}>{reason}</li>
      ))}
    </ul>,
  );
}

/** The owner's own order, sent at once: he has just confirmed it. */
export async function sendOwnOrder(
  accountId: string,
  verb: 'place-order' | 'close-position' | 'cancel-order',
  order: object,
): Promise<void> {
  const { submitted, rejected } = await post<JsonForm<PushResult>>(`${accountPath(accountId)}/wallet/${verb}`, order);
  if (submitted.length === 0) throw new Error(rejected[0]?.error ?? 'The broker refused it without a reason.');
}
