// Whether an agent is installed and answers, in the owner's words, and what the failure of a trial run means.
import { redact } from '@corvask/base/redact.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { AgentAvailability } from '../launch/agent-detection.ts';
import type { HeadlessTaskResult } from './headless-run.ts';

export type ReadinessFailure = 'timeout' | 'auth_required' | 'provider_required' | 'failed' | 'output_unrecognized';

export interface RuntimeReadinessRow {
  agent: string;
  displayName: string;
  installed: boolean;
  binPath: string | null;
  /** Of the executable; changes when it is replaced. */
  fingerprint: string | null;
  status: 'unknown' | 'checking' | 'not_installed' | 'ready' | ReadinessFailure;
  ready: boolean;
  /** The source of the agent's AI access during the trial run. */
  source: 'unknown' | 'managed-runtime' | 'global-login' | 'global-config' | 'launcher-vault';
  checkedAt: string | null;
  /** Of the trial run. */
  durationMs: number | null;
  /** Where the owner can do something about it. */
  repairTarget?: 'runtime-install' | 'cli-login' | 'ai-provider' | 'retry';
  message?: string;
}

/** The row of an agent before its trial run. */
export function initialRuntimeReadinessRow({ id, displayName }: CliAdapter, availability: AgentAvailability): RuntimeReadinessRow {
  const { installed, path, fingerprint = null } = availability;
  return {
    agent: id,
    displayName,
    installed,
    binPath: path,
    fingerprint,
    status: installed ? 'unknown' : 'not_installed',
    ready: false,
    source: 'unknown',
    checkedAt: null,
    durationMs: null,
    ...(!installed && { repairTarget: 'runtime-install' as const, message: `${displayName} is not installed or not on PATH.` }),
  };
}

export type TrialRun = Pick<
  HeadlessTaskResult,
  'killed' | 'exitCode' | 'durationMs' | 'assistantText' | 'stdoutTail' | 'stderrTail' | 'structured' | 'misfit'
>;

/** The changes to a row that come with the end of a trial. */
export function trialResult({ capabilities, displayName }: CliAdapter, run: TrialRun): Partial<RuntimeReadinessRow> {
  const { killed, exitCode, durationMs, assistantText } = run;
  if (!killed && exitCode === 0 && assistantText?.trim()) {
    return { status: 'ready', ready: true, durationMs, message: `${displayName} replied to the readiness probe.` };
  }
  const status = classifyRuntimeReadinessFailure(run);
  const needsAccess = status === 'auth_required' || status === 'provider_required';
  const ownLogin = capabilities.aiProvider?.credentialSource === 'runtime-or-workspace';
  return {
    status,
    durationMs,
    repairTarget: !needsAccess ? 'retry' : ownLogin ? 'cli-login' : 'ai-provider',
    message: [summarizeRuntimeReadinessFailure(status, run), run.misfit?.advice].filter(Boolean).join(' '),
  };
}

const loginErrors = /\b(?:unauthori[sz]ed|forbidden|401|403|oauth|log in|login|sign in|signin|auth|authentication|not authenticated)\b/;
const providerErrors =
  /api[_ -]?key|base[_ -]?url|(?:missing|no) (?:key|provider)|(?:provider|model) (?:is )?required|missing model|no model configured/;

/** Whether it is told why a program has ended: it lacks its login or room on the disk, or was killed. */
export const tellsFailure = (words: string): boolean =>
  [loginErrors, providerErrors, /error|fatal|panic|\bsignal=sig/].some((failure) => failure.test(words.toLowerCase()));

function classifyRuntimeReadinessFailure(run: TrialRun): ReadinessFailure {
  if (run.killed) return 'timeout';
  // The words of a program that doesn't load, or that tells its options, are not about its login.
  if (run.misfit !== undefined) return run.misfit.problem === 'output' && run.exitCode === 0 ? 'output_unrecognized' : 'failed';
  const error = latestStructuredRuntimeError(run);
  // Beside the error, a program's structured output names its settings, such as where its key comes from.
  const output = [error ?? run.stdoutTail, run.stderrTail].join('\n').toLowerCase();
  if (loginErrors.test(output)) return 'auth_required';
  if (providerErrors.test(output)) return 'provider_required';
  return run.exitCode === 0 && error === undefined ? 'output_unrecognized' : 'failed';
}

function summarizeRuntimeReadinessFailure(status: ReadinessFailure, run: TrialRun): string {
  if (status === 'timeout') return 'The runtime did not finish the readiness probe before the timeout.';
  if (status === 'output_unrecognized') {
    return 'The runtime exited successfully, but Brivora could not read an assistant reply from its structured output.';
  }
  const error = latestStructuredRuntimeError(run);
  const detail = redact(error ?? (run.stderrTail.trim() || run.stdoutTail))
    .trim()
    .replace(/\s+/g, ' ')
    .slice(0, 280);
  if (run.misfit?.problem === 'load') return `${run.misfit.program} does not load. ${detail}`.trim();
  let sentence = error === undefined ? 'The runtime readiness probe failed.' : 'The runtime reported an error:';
  if (status === 'auth_required') sentence = 'The runtime appears to need CLI login or authentication.';
  if (status === 'provider_required') sentence = 'The runtime appears to need native CLI login or provider configuration.';
  return `${sentence} ${detail}`.trim();
}

const latestStructuredRuntimeError = ({ structured }: TrialRun): string | undefined =>
  structured.blocks.flatMap((block) => (block.type === 'error' ? block.message.trim() || [] : [])).at(-1);
