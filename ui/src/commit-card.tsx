import type { JsonForm } from '@corvask/uta-protocol/json-form.ts';
import type { PushResult, WalletStatus } from '@corvask/uta-protocol/ledger.ts';
import { useMutation, useQueryClient } from '@tanstack/preact-query';
import { ApiError, post } from './api.ts';
import { everyField } from './operation.ts';
import { useSettled } from './settled.ts';
import { StagedOperation } from './staged-operation.tsx';
import { accountPath, type Account } from './trading-queries.ts';
import { tellRefusals } from './trading/outcome.tsx';

/** A commit that waits for its owner, with exactly what will be sent. */
export function CommitCard({ account, wallet }: { account: Account; wallet: JsonForm<WalletStatus> }) {
  const { pendingHash: hash, pendingMessage, staged } = wallet;
  const client = useQueryClient();
  const isSettled = useSettled(hash);

  const decision = useMutation({
    async mutationFn(verb: 'push' | 'reject') {
      const path = `${accountPath(account.id)}/wallet/${verb}`;
      const result = await post<JsonForm<PushResult>>(path, { expectedPendingHash: hash });
      if (verb === 'push') void tellRefusals(account.label, result);
    },
    onSettled: () => client.invalidateQueries({ queryKey: ['trading'] }),
  });
  const isIdle = !isSettled || decision.isPending;
  const count = `${staged.length} operation${staged.length === 1 ? '' : 's'}`;

  return (
    <article class="card waits" aria-labelledby={`commit-${account.id}`}>
      <header>
        <h2 id={`commit-${account.id}`}>{account.label}</h2>
        <span class={account.isReal ? 'tag real' : 'tag'}>{account.money}</span>
        <code>{hash?.slice(0, 12)}</code>
      </header>
      <p>{pendingMessage}</p>
      <ul class="operations">
        {staged.map((operation, index) => (
          <li key={index}>
            <StagedOperation accountId={account.id} operation={operation} />
          </li>
        ))}
      </ul>
      <details>
        <summary>Every field</summary>
        <pre>{everyField({ hash, message: pendingMessage, operations: staged })}</pre>
      </details>
      {decision.error && <p role="alert">{whatHappened(decision.error)}</p>}
      <footer>
        <button type="button" disabled={isIdle} onClick={() => decision.mutate('reject')}>
          Reject
        </button>
        <button type="button" class="main" disabled={isIdle} onClick={() => decision.mutate('push')}>
          {decision.isPending ? 'Waiting for the answer' : `Send ${count} to ${account.label}`}
        </button>
      </footer>
    </article>
  );
}

function whatHappened(error: Error): string {
  const code = error instanceof ApiError ? error.answer['code'] : undefined;
  return code === 'PENDING_HASH_CONFLICT' ? 'This commit has changed. Nothing was sent.' : error.message;
}
