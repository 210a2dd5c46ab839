// The lines for what waits for the owner, the same on all pages.
import { capitalize, quoted } from '@corvask/uta-protocol/one-line.ts';
import type { SizedOrder } from '@corvask/uta-protocol/exits.ts';
import type { InboxEntry } from '../../src/core/inbox-store.ts';
import { mayOpenAfterOthers } from '@corvask/uta-protocol/holding.ts';
import { ordersSentence } from '@corvask/uta-protocol/order-words.ts';
import { factLine, moment, timeSince, wordFormats } from './format.ts';
import type { IconName } from './icon.tsx';
import { issueHref, troubleOf, type IssueWithWorkspace } from './issues/issue-queries.ts';
import type { JsonOrder } from './orders/order-queries.ts';
import { plain, plainWords, whoseTrouble } from '@corvask/base/plain-words.ts';
import { reportHref, titleOf } from './report-title.ts';
import type { Account } from './trading-queries.ts';

export interface WaitingLine {
  icon: IconName;
  title: string;
  about: string;
  href: string;
}

interface AccountState {
  words: string;
  dot: '' | 'rest' | 'wrong';
  /** The account goes on only with the owner: where he can help. */
  help?: 'settings' | 'reconnect';
  /** Its key or its settings are refused, so no order gets through. */
  isRefused?: true;
  /** The broker gives no answer at all. */
  isSilent?: true;
}

/** How an account is, for every page that speaks of it. */
export function accountState({ health }: Pick<Account, 'health'>): AccountState {
  const { status, failingSince, connecting, disabled, lastError = '', lastSuccessAt } = health;
  if (connecting) return { words: 'is being connected', dot: 'rest' };
  if (status === 'healthy' && failingSince === undefined) return { words: 'connected', dot: '' };
  // After an answer of the broker's own, one refusal may pass; then the account goes on trying, and is not disabled.
  const isKeyRefused = /\brefuses the key\b/.test(lastError);
  // The broker's own program answers, and has several accounts or one with real money.
  const isUnnamed = lastError.endsWith(" in the account's settings");
  if (disabled || isKeyRefused || isUnnamed) {
    const why = isKeyRefused
      ? 'the broker refuses the key'
      : isUnnamed
        ? 'its settings have to name the account'
        : 'something in its settings is wrong';
    return { words: `not connected: ${why}`, dot: 'wrong', help: 'settings', isRefused: true };
  }
  // The key is right: it works again from an address that it is bound to.
  if (/\bdoes not take this key from the address\b/.test(lastError)) {
    return { words: 'does not take its key from the address of this computer', dot: 'wrong', help: 'reconnect' };
  }
  if (status !== 'offline') return { words: 'has not answered lately', dot: 'wrong', isSilent: true };
  const words = lastSuccessAt === undefined ? 'does not answer' : `has not answered since ${timeSince(Date.parse(lastSuccessAt))}`;
  return { words, dot: 'wrong', help: 'reconnect', isSilent: true };
}

/** Why something of an account is missing: the end of a sentence that begins with its name. */
export function accountClause(account: Pick<Account, 'health'>): string {
  const { words, dot, isRefused } = accountState(account);
  if (dot !== 'wrong') return dot === 'rest' ? words : 'is being read again';
  return isRefused ? `is ${words}` : words;
}

/** Something that is wrong until the owner sees to it. */
export interface Trouble extends WaitingLine {
  /** What it is about, and how that stands: the same words mean the same trouble. */
  subject: string;
  state: string;
  /** Beside the title of the first page, where the line itself may be far below. */
  short?: string;
  help?: { reconnect: string } | { start: IssueWithWorkspace } | { ask: string } | { href: string; label: string };
}

export const diskTrouble: Trouble = {
  subject: 'disk',
  state: 'full',
  icon: 'waits',
  title: 'The disk of this computer is full',
  short: 'the disk is full',
  about: 'You can still cancel orders and sell whole positions. For all else, delete something that you no longer need.',
  href: '/',
};

export const accountHref = (id: string): string => `/portfolio/${encodeURIComponent(id)}`;
export const accountSettings = (id: string): string => `${accountHref(id)}/settings`;

/** An account that is not as it should be. */
export function accountTrouble(account: Account): Trouble[] {
  const { id, label, health } = account;
  const { dot, isRefused, isSilent } = accountState(account);
  if (dot !== 'wrong') return [];
  /** It often says what to do, such as to start the broker's own program. */
  const reason = plainWords(health.lastError ?? '') ?? '';
  return [
    {
      subject: `account ${id}`,
      state: `${isRefused ? 'refused' : 'offline'} since ${health.lastSuccessAt ?? 'always'}`,
      icon: 'connectors',
      title: `${label} ${accountClause(account)}`,
      short: `${label} ${isSilent ? 'does not answer' : 'is not connected'}`,
      about: `${reason} ${
        isRefused
          ? 'No order gets through until this is mended. What you own is still at the broker.'
          : 'What you own is still at the broker. Brivora keeps trying.'
      }`.trim(),
      href: accountHref(id),
      help: isRefused ? { href: accountSettings(id), label: 'Settings' } : { reconnect: id },
    },
  ];
}

/** An account that could not even be started. */
export const startTrouble = (id: string, label: string, reason: string): Trouble => ({
  subject: `account ${id}`,
  state: `not started: ${reason}`,
  icon: 'connectors',
  title: `${label} is not connected`,
  short: `${label} is not connected`,
  about: `${plain(reason).replace(/[^.!?]$/, '$&.')} What you own is still at the broker.`,
  href: accountHref(id),
  help: { href: accountSettings(id), label: 'Settings' },
});

/** One from a broker's app that finds nothing to end may be to open a position. Within minutes the ledger knows, where the broker tells what was traded. */
const mayBeEntry = ({ order, totalQuantity, isBehindOthers }: SizedOrder<JsonOrder>): boolean =>
  totalQuantity === '0' &&
  !isBehindOthers &&
  order.opensPosition === undefined &&
  order.contract.secType !== 'CRYPTO' &&
  mayOpenAfterOthers(order);

/** What an order does that is for more than is there for it. */
export function exitFault(exit: SizedOrder<JsonOrder>) {
  const { contract, order } = exit.order;
  if (exit.isToPlaceAnew) return 'may open a new position';
  if (contract.secType === 'CRYPTO') return 'would sell nothing';
  if (mayBeEntry(exit)) return `may open a ${order.action === 'BUY' ? 'long' : 'short'} position`;
  return order.action === 'BUY' ? 'buys back more than is left for it' : 'sells more than is left for it';
}

/** Exits for more than there is: they have outlived their position, or a part of it. */
export const oversizedExitTroubles = ({ id, label }: Pick<Account, 'id' | 'label'>, exits: readonly SizedOrder<JsonOrder>[]): Trouble[] =>
  [...Map.groupBy(exits, (one) => `${exitFault(one)} ${one.totalQuantity}`)].map(([subject, alike]) => {
    const [first, ...others] = alike as [SizedOrder<JsonOrder>];
    const { totalQuantity, isToPlaceAnew } = first;
    const { contract, order } = first.order;
    const orders = alike.map((one) => one.order);
    const formats = wordFormats();
    const fault = exitFault(first);
    const [who, does, it, its] =
      others.length === 0
        ? ['an order', fault, 'it', 'its quantity']
        : [`${orders.length} orders`, fault.replace(/^(sell|buy)s/, '$1').replace(/it$/, 'them'), 'them', 'the quantity of each'];
    const isOfCoins = contract.secType === 'CRYPTO';
    const isBehindOthers = alike.some((one) => one.isBehindOthers);
    const side = order.action === 'BUY' ? 'long' : 'short';
    const margin = alike.find((one) => one.marginApart)?.marginApart;
    const marginNote = margin ? ` Orders on ${margin} margin end only what you hold on that.` : '';
    const consequence = isOfCoins
      ? 'Fewer coins are free than that, since another order keeps some, or you hold less.'
      : isToPlaceAnew
        ? 'Where less is left than an order is for, that opens a new position.'
        : totalQuantity === '0' && !isBehindOthers && orders.every(({ onlyReduces }) => onlyReduces)
          ? 'This could end your next position.'
          : `That may open a ${side} position, or come to nothing.`;
    const rival = isOfCoins ? 'what keeps the coins' : isBehindOthers && 'the one that the price comes to first';
    const cancelAdvice = `cancel ${it}${rival ? `, or ${rival}` : ''}`;
    const size = formats.number(totalQuantity);
    const sizeAdvice =
      isToPlaceAnew || orders.some(({ keepsQuantity }) => keepsQuantity)
        ? `cancel ${it}, and place ${it} anew for ${size}${margin ? ' in the exchange’s app, as reduce-only' : isToPlaceAnew ? ', which opens none' : ''}`
        : `change ${its} to ${size}, or ${cancelAdvice}`;
    const unless = mayBeEntry(first) ? ', unless you want that' : '';
    const advice = totalQuantity === '0' ? cancelAdvice + unless : sizeAdvice;
    return {
      subject: `exits ${id} ${subject}`,
      state: orders.map(({ orderId }) => orderId).join(),
      icon: 'waits',
      title: `${capitalize(who)} at ${label} ${does}`,
      short: `${who} ${does}`,
      about: `${ordersSentence(orders, formats)}.${marginNote} ${consequence} ${capitalize(advice)}.`,
      href: '/orders',
      help: { href: '/orders', label: 'Look' },
    };
  });

/** Accounts whose key file is lost. */
export const closedTrouble = (paths: readonly string[]): Trouble[] =>
  paths.length === 0
    ? []
    : [
        {
          subject: 'accounts',
          state: `closed: ${paths.join(' ')}`,
          icon: 'connectors',
          title: 'Your accounts cannot be opened on this computer',
          short: 'your accounts cannot be opened',
          about:
            'What you own is still at your broker. The file “sealing.key” is missing or another one: stop Brivora, put it back from your backup, and start again. That brings back your AI keys and chat bots, too.',
          href: '/portfolio',
          help: { href: '/portfolio', label: 'Look' },
        },
      ];

export const issueSubject = ({ wsId, id }: Pick<IssueWithWorkspace, 'wsId' | 'id'>): string => `issue ${wsId} ${id}`;

export const failedTrouble = (issue: IssueWithWorkspace): Trouble => {
  const { wsId, id, title, agentName, automationHealth: health } = issue;
  const { message = '' } = health ?? {};
  return {
    subject: issueSubject(issue),
    // Each run that fails is news; each further start that meets the same obstacle is not.
    state: health?.state === 'blocked' ? 'blocked' : `${health?.state} ${health?.latestTaskId ?? ''}`.trim(),
    icon: 'waits',
    title,
    short: `${quoted(title)} ${troubleOf(issue)}`,
    about: whoseTrouble(message, agentName) + (plainWords(message) ?? `It ${troubleOf(issue)}. Its page shows what the agent said last.`),
    href: issueHref(wsId, id),
    help: { start: issue },
  };
};

/** An Issue's file that can't be read, so its schedule rests. */
export const unreadTrouble = ({ problem, wish }: { problem: string; wish: string }): Trouble => ({
  subject: `${problem} ${wish}`,
  state: 'unread',
  icon: 'issues',
  title: problem,
  short: 'a damaged Issue does not run',
  about: `Ask an agent in Chat: “${wish}”`,
  href: '/issue',
  help: { ask: wish },
});

/** What an agent at work waits for, such as its AI provider. */
export const agentTrouble = (reason: string): Trouble => ({
  subject: `agents ${reason}`,
  state: 'waits',
  icon: 'waits',
  title: `An agent ${reason.replace(/^W/, 'w')}`,
  short: `an agent ${reason.replace(/^W/, 'w')}`,
  about: 'It goes on by itself once that has changed.',
  href: '/office',
});

export const assignedLine = ({ wsId, id, title, place }: IssueWithWorkspace): WaitingLine => ({
  icon: 'issues',
  title,
  about: `Yours to do · ${place}`,
  href: issueHref(wsId, id),
});

export const reportLine = ({ id, body, workspaceLabel, ts, readAt }: InboxEntry): WaitingLine => ({
  icon: 'inbox',
  title: titleOf(body),
  about: factLine(readAt === undefined ? 'New report' : 'Report, read', workspaceLabel, moment(ts)),
  href: reportHref(id),
});
