import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { AgentAvailability } from '../launch/agent-detection.ts';
import { initialRuntimeReadinessRow, trialResult, type RuntimeReadinessRow, type TrialRun } from './readiness-row.ts';
import { parseHeadlessOutputText } from './structured-output.ts';

/** A trial run asks this, and has so much time for its answer. */
export const RUNTIME_READINESS_PROMPT = 'Reply with a short greeting. Do not use tools.';
export const RUNTIME_READINESS_TIMEOUT_MS = 45_000;

export interface RuntimeReadinessOptions {
  /** The agents, in the order in which they are shown. */
  adapters: () => readonly CliAdapter[];
  detect: (adapter: CliAdapter) => AgentAvailability;
  /** Asks an agent the question in a headless run. */
  attempt: (adapter: CliAdapter) => Promise<{ run: TrialRun; fromVault: boolean }>;
  clock?: Pick<Clock, 'now'>;
}

export interface RuntimeReadinessSnapshot {
  /** By id. */
  agents: Record<string, RuntimeReadinessRow>;
  overallReady: boolean;
  /** Of the latest trial. */
  checkedAt: string | null;
}

interface Installation {
  untried: RuntimeReadinessRow;
  row: RuntimeReadinessRow;
  /** The trial run that is under way. */
  trial?: Promise<void> | undefined;
}

/** Which agents are installed and answer. The result of a trial run holds until the agent's executable changes or the runtime ends. */
export class RuntimeReadiness {
  readonly #options: RuntimeReadinessOptions;
  readonly #clock: Pick<Clock, 'now'>;
  /** As last detected, by agent. What is still said of an earlier one no longer counts. */
  readonly #installations = new Map<string, Installation>();

  constructor(options: RuntimeReadinessOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  snapshotRuntimeReadiness(): RuntimeReadinessSnapshot {
    const rows = this.#options.adapters().map((adapter) => this.#detect(adapter).row);
    const checked = rows.flatMap(({ checkedAt }) => checkedAt ?? []).toSorted();
    return {
      agents: Object.fromEntries(rows.map((row) => [row.agent, row])),
      overallReady: rows.some(({ ready }) => ready),
      checkedAt: checked.at(-1) ?? null,
    };
  }

  /** Tries one agent or all. They count as being checked at once; `done` settles when all have been tried, and never rejects. */
  probe(agent?: string): { agents: string[]; done: Promise<void> } {
    const adapters = this.#options.adapters().filter(({ id }) => agent === undefined || id === agent);
    const trials = adapters.map((adapter) => this.#shareRuntimeReadinessProbe(adapter));
    return { agents: adapters.map(({ id }) => id), done: Promise.all(trials).then(() => undefined) };
  }

  #detect(adapter: CliAdapter): Installation {
    const untried = initialRuntimeReadinessRow(adapter, this.#options.detect(adapter));
    const latest = this.#installations.get(adapter.id);
    if (latest !== undefined && runtimeReadinessProbeIdentity(latest.untried) === runtimeReadinessProbeIdentity(untried)) return latest;
    const installation = { untried, row: untried };
    this.#installations.set(adapter.id, installation);
    return installation;
  }

  /** Calls during a trial run share its result, unless the agent was installed anew meanwhile. */
  #shareRuntimeReadinessProbe(adapter: CliAdapter): Promise<void> {
    const installation = this.#detect(adapter);
    installation.trial ??= this.#executeSingleAgentRuntimeReadinessProbe(adapter, installation).finally(
      () => (installation.trial = undefined),
    );
    return installation.trial;
  }

  async #executeSingleAgentRuntimeReadinessProbe(adapter: CliAdapter, installation: Installation): Promise<void> {
    const { installed, binPath } = installation.untried;
    const publish = (changes: Partial<RuntimeReadinessRow>) => {
      installation.row = { ...installation.untried, ...changes };
    };
    const end = (changes: Partial<RuntimeReadinessRow>) => publish({ ...changes, checkedAt: new Date(this.#clock.now()).toISOString() });
    const fail = (reason: string, changes: Partial<RuntimeReadinessRow> = {}) =>
      end({ ...trialResult(adapter, failedTrial(reason)), ...changes });
    if (!installed) return end({});
    if (adapter.composeHeadlessCommand === undefined) {
      return fail('Agent does not support headless probes.');
    }
    publish({ status: 'checking', message: 'Checking runtime with a headless probe.' });
    const source = sourceOf(adapter, binPath);
    try {
      const { run, fromVault } = await this.#options.attempt(adapter);
      return end({ ...trialResult(adapter, run), source: fromVault ? 'launcher-vault' : source });
    } catch (error) {
      return fail(errorMessage(error), { source });
    }
  }
}

const runtimeReadinessProbeIdentity = ({ installed, binPath, fingerprint }: RuntimeReadinessRow): string =>
  JSON.stringify([installed, binPath, fingerprint]);

function sourceOf({ id, capabilities }: CliAdapter, path: string | null): RuntimeReadinessRow['source'] {
  if (id === 'pi' && /[/\\]vendor[/\\]pi[/\\]/.test(path ?? '')) return 'managed-runtime';
  return capabilities.aiProvider?.credentialSource === 'runtime-or-workspace' ? 'global-login' : 'global-config';
}

const failedTrial = (reason: string): TrialRun => ({
  killed: false,
  exitCode: -1,
  durationMs: 0,
  assistantText: null,
  stdoutTail: '',
  stderrTail: reason,
  structured: parseHeadlessOutputText({ text: '' }),
});
