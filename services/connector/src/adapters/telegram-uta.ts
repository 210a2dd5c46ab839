// What the owner sees of his trading accounts on Telegram, and what each press on such a page leads to. He decides about money
// here: a press counts only on the page that has its button, and each review is decided about once.
import { hash } from 'node:crypto';
import { truncate } from '@corvask/base/truncate.ts';
import { CONNECTOR_REVIEW_TTL_MS, isConnectorActionExpired } from '@corvask/connector-protocol/chat-request.ts';
import {
  isReadWhole,
  waitingCountOf,
  type ConnectorUtaAccountReview,
  type ConnectorUtaPresentation,
  type ConnectorUtaResult,
  type ConnectorUtaReview,
  type UtaRequestFields,
} from '@corvask/connector-protocol/uta-review.ts';
import { button, fitPageText, TELEGRAM_CALLBACK_DATA_MAX, type TelegramForm } from './telegram-form.ts';

export type TelegramUtaControl =
  | { kind: 'refresh' | 'back' | 'push' | 'reject' | 'cancel' }
  /** Says yes to this question, as `questionOf` names it. */
  | { kind: 'confirm'; question: string }
  | { kind: 'account'; account: number };

type Decision = 'push' | 'reject';

interface WantedPage {
  decision?: { kind: Decision; pendingHash: string };
  accountId?: string;
}

export type TelegramUtaView =
  /** What the owner wants to see comes next in its newest state: the commit that he decides on, or an account. */
  | ({ kind: 'loading'; reason: string } & WantedPage)
  | { kind: 'list' }
  | { kind: 'detail' | 'confirm-push' | 'confirm-reject'; account: number };

/** What a page shows. */
export interface TelegramUtaSession {
  view: TelegramUtaView;
  /** Absent until the first answer. */
  review?: ConnectorUtaReview | undefined;
  /** What became of the last decision. */
  result?: ConnectorUtaResult | undefined;
}

export type TelegramUtaTransition =
  /** A press that came too late, or on a page that is no longer in memory. */
  | { kind: 'ignored' }
  | { kind: 'expired' }
  /** The page changes, and with `request` the runtime is asked for something. */
  | { kind: 'show'; session: TelegramUtaSession; form: TelegramForm; request?: UtaRequestFields };

/** A page that waits for the runtime. */
type TelegramUtaQuestion = TelegramUtaTransition & { kind: 'show'; request: UtaRequestFields };

const controls = new Map<string, TelegramUtaControl>([
  ['u:r', { kind: 'refresh' }],
  ['u:b', { kind: 'back' }],
  ['u:p', { kind: 'push' }],
  ['u:x', { kind: 'reject' }],
  ['u:c', { kind: 'cancel' }],
]);

const confirmPrefix = 'u:y:';

/** He may have sold a part on the page while he read this one, or have sent all of it: what he is asked must not be older. */
const questionAgeMs = 5000;

/**
 * What a confirmation page asks. Its buttons say so: the owner may have the page on two phones, and the one that he holds may
 * still show another question than the one that was asked last.
 */
const questionOf = (decision: Decision, { pendingHash, endedPositionsText }: ConnectorUtaAccountReview): string =>
  `${decision}:${pendingHash}${endedPositionsText ? `:${hash('sha256', endedPositionsText).slice(0, 8)}` : ''}`;

export function parseTelegramUtaControl(data: string): TelegramUtaControl | undefined {
  if (data.length > TELEGRAM_CALLBACK_DATA_MAX) return undefined;
  const [, account] = /^u:a:([0-7])$/.exec(data) ?? [];
  if (account !== undefined) return { kind: 'account', account: Number(account) };
  return data.startsWith(confirmPrefix) ? { kind: 'confirm', question: data.slice(confirmPrefix.length) } : controls.get(data);
}

/** The page while the runtime is asked for the newest review. */
export const loadingReview = (review?: ConnectorUtaReview, wanted?: WantedPage): TelegramUtaQuestion =>
  loading('Asking Brivora for the current UTA review…', { action: 'review' }, review, wanted);

const notAskedText = (decision: Decision): string =>
  `Your “${decision === 'push' ? 'Approve' : 'Reject'}” has done nothing: what waits has changed since you saw it, or cannot be read now.`;

/** The page that an answer leads to. */
export function answeredPage(
  asked: TelegramUtaSession | undefined,
  { review, result }: Pick<ConnectorUtaPresentation, 'review' | 'result'>,
): Pick<TelegramUtaTransition & { kind: 'show' }, 'session' | 'form'> {
  const { decision, accountId }: WantedPage = asked?.view.kind === 'loading' ? asked.view : {};
  const openedIndex = review.accounts.findIndex(({ id }) => id === accountId);
  const opened = review.accounts[openedIndex];
  if (opened) {
    const form = formatTelegramUtaDetailPage(opened, review.readonly);
    return { session: { view: { kind: 'detail', account: openedIndex }, review }, form };
  }
  const index = review.accounts.findIndex(({ pendingHash }) => decision && pendingHash === decision.pendingHash);
  const account = review.accounts[index];
  if (decision && account && isRemoteActionable(account, decision.kind, review.readonly)) {
    const form = formatTelegramUtaConfirmPage(account, decision.kind);
    return { session: { view: { kind: `confirm-${decision.kind}`, account: index }, review }, form };
  }
  const last = decision ? ({ kind: 'error', message: notAskedText(decision.kind) } as const) : result;
  return { session: { view: { kind: 'list' }, review, result: last }, form: formatTelegramUtaListPage(review, last) };
}

export function transitionTelegramUta(
  session: TelegramUtaSession | undefined,
  control: TelegramUtaControl,
  now: number,
): TelegramUtaTransition {
  const { view, review, result } = session ?? {};
  if (control.kind === 'refresh') return loadingReview(review);
  if (view === undefined || review === undefined) return { kind: 'expired' };
  if (view.kind === 'loading') return { kind: 'ignored' };
  if (isConnectorActionExpired(review.generatedAt, now, CONNECTOR_REVIEW_TTL_MS)) {
    return control.kind === 'confirm' ? { kind: 'expired' } : loadingReview(review);
  }
  const show = (next: TelegramUtaView, form: TelegramForm): TelegramUtaTransition => ({
    kind: 'show',
    session: { view: next, review, result },
    form,
  });
  if (control.kind === 'back') return show({ kind: 'list' }, formatTelegramUtaListPage(review, result));

  const index = control.kind === 'account' ? control.account : 'account' in view ? view.account : -1;
  const account = review.accounts[index];
  if (account === undefined) return { kind: 'expired' };
  const isOutdated = isConnectorActionExpired(review.generatedAt, now, questionAgeMs);
  const detail = () => show({ kind: 'detail', account: index }, formatTelegramUtaDetailPage(account, review.readonly));
  switch (control.kind) {
    case 'account':
    case 'cancel':
      // The page of an account doesn't say of when it is, and he may have decided elsewhere since.
      return isOutdated ? loadingReview(review, { accountId: account.id }) : detail();
    case 'push':
    case 'reject': {
      // Two quick presses, on "Reject" and "Approve", must not leave him on one question while the other is asked.
      if (view.kind !== 'detail') return { kind: 'ignored' };
      if (!isRemoteActionable(account, control.kind, review.readonly)) return detail();
      if (isOutdated) return loadingReview(review, { decision: { kind: control.kind, pendingHash: account.pendingHash } });
      return show({ kind: `confirm-${control.kind}`, account: index }, formatTelegramUtaConfirmPage(account, control.kind));
    }
    default: {
      if (control.kind !== 'confirm' || (view.kind !== 'confirm-push' && view.kind !== 'confirm-reject')) return { kind: 'expired' };
      const action = view.kind === 'confirm-push' ? 'push' : 'reject';
      if (!isRemoteActionable(account, action, review.readonly) || control.question !== questionOf(action, account))
        return { kind: 'expired' };
      const reason = action === 'push' ? 'Pushing to the broker…' : 'Rejecting the pending commit…';
      const { id: utaId, pendingHash, endedPositionsText, remarks } = account;
      return loading(reason, { action, utaId, pendingHash, endedPositionsText, remarks }, review);
    }
  }
}

/** Until its answer is there, the page takes no other press. */
const loading = (reason: string, request: UtaRequestFields, review?: ConnectorUtaReview, wanted?: WantedPage): TelegramUtaQuestion => ({
  kind: 'show',
  session: { view: { kind: 'loading', reason, ...wanted }, review },
  form: { text: `UTA\n\n${reason}`, actions: [] },
  request,
});

/** Whether the owner can decide so here. He approves only what he sees whole, and what can still go out; a rejection sends nothing. */
const isRemoteActionable = (
  account: ConnectorUtaAccountReview,
  decision: Decision,
  readonly = false,
): account is ConnectorUtaAccountReview & { pendingMessage: string; pendingHash: string } =>
  Boolean(account.pendingMessage && account.pendingHash) &&
  (decision === 'reject' || (!readonly && isReadWhole(account) && !account.isTooLate));

const refresh = [button('Refresh', 'u:r')];

/** The page of the account has all of it. */
const maxStatusInList = 400;

export function formatTelegramUtaListPage(review: ConnectorUtaReview, result?: ConnectorUtaResult): TelegramForm {
  const { accounts, unavailable, readonly, generatedAt, hiddenAccountCount = 0 } = review;
  const last = result === undefined ? [] : ['', `Last: ${result.message}`];
  if (unavailable || accounts.length === 0) {
    const text = unavailable || 'No trading accounts. Add one in Brivora → Trading.';
    return { text: fitPageText(['UTA', '', text, ...last].join('\n')), actions: [refresh] };
  }
  const waiting = waitingCountOf(review);
  const nothing = accounts.some(isUnread) ? 'not all can be read' : 'nothing waiting';
  const lines = [`UTA · ${waiting > 0 ? `${waiting} waiting` : nothing}`, `Updated ${formatWhen(generatedAt)}`];
  if (readonly) lines.push('Readonly mode: reject is available, push is not.');
  lines.push(...last, '');
  for (const [index, account] of accounts.entries()) {
    const { label, operations } = account;
    lines.push(`${index + 1}. ${label}`, truncate(accountStatusLine(account).replaceAll('\n', ' '), maxStatusInList));
    if (account.hiddenOperationCount > 0) lines.push(`   ${hiddenOperationsText(account)}`);
    if (operations[0] !== undefined) lines.push(`   ${operations[0].summary}`);
    if (operations.length > 1) lines.push(`   and ${operations.length - 1} more`);
    lines.push('');
  }
  if (hiddenAccountCount > 0) lines.push(`And ${hiddenAccountCount} more in Brivora → Zivuzid uv Ivu (Orders).`);
  const rows = accounts.map(({ label }, index) => [button(`${index + 1} · ${label}`, `u:a:${index}`)]);
  return { text: fitPageText(lines.join('\n')), actions: [...rows, refresh] };
}

export function formatTelegramUtaDetailPage(account: ConnectorUtaAccountReview, readonly = false): TelegramForm {
  const { label, pendingMessage, stagedCount, hiddenOperationCount, note } = account;
  const lines = [label, accountStatusLine(account)];
  if (pendingMessage) lines.push(`Commit: ${pendingMessage}`);
  lines.push('', ...operationLines(account));
  if (!isReadWhole(account)) {
    const hidden = hiddenOperationCount > 0 ? [`${hiddenOperationsText(account)}.`] : [];
    lines.push('', ...hidden, 'Approve from Brivora → Zivuzid uv Ivu (Orders).');
  }
  if (stagedCount > 0 && note) lines.push('', `Apart from this: ${note}`);
  const decisions = [
    ...(isRemoteActionable(account, 'push', readonly) ? [button('Approve', 'u:p')] : []),
    ...(isRemoteActionable(account, 'reject') ? [button('Reject', 'u:x')] : []),
  ];
  const actions = [...(decisions.length > 0 ? [decisions] : []), [button('Back', 'u:b')]];
  return { text: fitPageText(lines.join('\n')), actions };
}

export function formatTelegramUtaConfirmPage(account: ConnectorUtaAccountReview, decision: Decision): TelegramForm {
  const { label, pendingMessage } = account;
  const commit = pendingMessage ? [`Commit: ${pendingMessage}`, ''] : [];
  const [lines, answer] =
    decision === 'push'
      ? [
          [
            `Push to ${label}${moneyKind(account)}?`,
            '',
            ...commit,
            ...operationLines(account),
            '',
            'This sends the committed operations to the broker.',
          ],
          'Push',
        ]
      : [[`Reject the pending commit on ${label}?`, '', ...commit, 'Nothing is sent to the broker.'], 'Reject'];
  return {
    text: fitPageText(lines.join('\n')),
    actions: [[button(answer, confirmPrefix + questionOf(decision, account)), button('Cancel', 'u:c')]],
  };
}

/** Whether anything waits there isn't known. */
const isUnread = ({ operations }: ConnectorUtaAccountReview): boolean => operations[0]?.action === 'unavailable';

const hiddenOperationsText = ({ stagedCount, hiddenOperationCount }: ConnectorUtaAccountReview): string =>
  `${stagedCount} operations · ${hiddenOperationCount} not shown`;

function accountStatusLine(account: ConnectorUtaAccountReview): string {
  const { pendingMessage, isIncomplete, stagedCount, note } = account;
  if (isUnread(account)) return 'cannot be read now';
  const obstacle = isIncomplete ? 'cannot be read whole now' : !isReadWhole(account) && 'too large for Telegram';
  if (pendingMessage) return obstacle ? `waiting · ${obstacle}` : 'waiting for approval';
  return stagedCount > 0 ? `staged · ${stagedCount} not committed` : (note ?? 'idle');
}

const operationLines = ({ operations, note, remarks = [] }: ConnectorUtaAccountReview): string[] => [
  ...(operations.length === 0 && !note ? ['No operations listed.'] : operations.map(({ summary }) => `· ${summary}`)),
  ...(remarks.length > 0 ? ['', ...remarks] : []),
];

const moneyKind = ({ isReal }: ConnectorUtaAccountReview): string =>
  isReal === undefined ? '' : isReal ? ' with real money' : ' with paper money';

/** "14:05 UTC" */
const formatWhen = (time: string): string =>
  Number.isNaN(Date.parse(time)) ? 'just now' : `${new Date(time).toISOString().slice(11, 16)} UTC`;
