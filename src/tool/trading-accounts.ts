// What all trading tools share: how an agent names an account, and how it is told that one did not answer.
import { BrokerError } from '@corvask/uta-protocol/broker-error.ts';
import { isOutcomeUnknown } from '@corvask/uta-protocol/ledger.ts';
import { UTAHttpError } from '@corvask/uta-protocol/uta-http-error.ts';
import * as z from 'zod';
import type { UTAAccountSDK } from '../services/uta-client/uta-account-sdk.ts';
import type { UTAManagerSDK } from '../services/uta-client/uta-manager-sdk.ts';

const sourceDesc = 'Account source — matches account id (e.g. "alpaca-paper") or provider (e.g. "alpaca", "ccxt").';
export const requiredSource = z.string().describe(`${sourceDesc} Required for this operation.`);
export const optionalSource = (more = '') =>
  z.string().optional().describe(`${sourceDesc} Optional — omit to query all accounts. ${more}`.trimEnd());

export const retryAdvice =
  'If this tool returns an error with transient=true, wait a few seconds and retry once before reporting to the user.';
export const contractIdDesc = 'Contract ID (format: accountId|nativeKey, from searchContracts)';

/**
 * An account's id doesn't tell. Whoever adds up what the owner has must leave paper money out, and count one account once; whoever trades must know
 * with which money.
 */
export const ownershipMarks = ({ isReal, sameAs }: Pick<UTAAccountSDK, 'isReal' | 'sameAs'>) => ({
  ...(!isReal && { isPaperMoney: true }),
  ...(sameAs && { sameAccountAs: sameAs }),
});

export interface ToolError {
  error: string;
  code: string;
  transient: boolean;
  hint: string;
}

/** The answer of a tool whose account or broker failed. */
export function handleBrokerError(thrown: unknown): ToolError {
  const failure = BrokerError.from(thrown);
  return { error: failure.message, code: failure.code, transient: !failure.permanent, hint: hintFor(failure) };
}

function hintFor({ message, code, permanent, cause }: BrokerError): string {
  if (isOutcomeUnknown({ success: false, error: message }))
    return 'It may have been carried out: `nerith-uta order history` tells. Do not place it again before you have looked there.';
  if (!permanent) return 'This may be a temporary issue. Wait a few seconds and try this tool again.';
  if (code === 'NEEDS_OWNER') return 'Only the owner can change this. Do not retry: tell him.';
  // The commit, or the position that it was to end, is otherwise by now: it stays refused.
  return cause instanceof UTAHttpError && cause.status === 409
    ? 'Trying again does not help. Look at `nerith-uta git status` and at what is held; `nerith-uta git reject --source ACCOUNT` takes your commit back.'
    : 'This is a permanent error (configuration or credentials). Do not retry.';
}

export type FailureMarker = { source: string } & ToolError;

/** Asks all accounts at once. One that fails hides none of the others, and one that is still connecting has not failed. */
export async function settlePerAccount<T>(accounts: readonly UTAAccountSDK[], read: (account: UTAAccountSDK) => Promise<T>) {
  const answers = await Promise.allSettled(accounts.map(read));
  const ok: T[] = [];
  const failed: FailureMarker[] = [];
  const connecting: FailureMarker[] = [];
  for (const [index, { id: source }] of accounts.entries()) {
    const answer = answers[index];
    if (answer?.status === 'fulfilled') ok.push(answer.value);
    else {
      const marker = { source, ...handleBrokerError(answer?.reason) };
      (marker.code === 'CONNECTING' ? connecting : failed).push(marker);
    }
  }
  return { ok, failed, connecting };
}

export const missingAccountFields = ({ failed, connecting }: { failed: FailureMarker[]; connecting: FailureMarker[] }) => ({
  ...(failed.length > 0 && { degraded: failed }),
  ...(connecting.length > 0 && { connecting }),
});

/** The answer of a tool that found no account to ask. */
export async function noAccountsError(manager: UTAManagerSDK, source: string | undefined): Promise<{ error: string }> {
  const accounts = await manager.listUTAs().catch(() => undefined);
  if (accounts?.length === 0) return { error: 'No trading accounts configured.' };
  if (!accounts || !source) return { error: 'No accounts available.' };
  return { error: `Unknown source "${source}". Available accounts: ${accounts.map(({ id }) => id).join(', ')}.` };
}

/** The `selected` accounts. Throws when a source names none, with the accounts that exist. Without a source there may be none. */
export async function requireAccounts(manager: UTAManagerSDK, source: string | undefined, selected: Promise<UTAAccountSDK[]>) {
  const accounts = await selected;
  if (source && accounts.length === 0) throw new Error((await noAccountsError(manager, source)).error);
  return accounts;
}

/** Tools that answer a record an account answer the record itself when there is just one. */
export const oneOrAll = <T>(records: T[]): T | T[] => (records.length === 1 ? (records[0] as T) : records);
