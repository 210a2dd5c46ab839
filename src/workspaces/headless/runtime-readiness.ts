import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import type { CliAdapter } from '../cli-adapter.ts';
import type { AgentAvailability } from '../launch/agent-detection.ts';
import { untriedRow, trialResult, type RuntimeReadinessRow, type TrialRun } from './readiness-row.ts';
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

interface Probe {
  installation: string;
  done: Promise<void>;
}

/** Which agents are installed and answer. The result of a trial run holds until the agent's executable changes or the runtime ends. */
export class RuntimeReadiness {
  readonly #options: RuntimeReadinessOptions;
  readonly #clock: Pick<Clock, 'now'>;
  readonly #rows = new Map<string, RuntimeReadinessRow>();
  /** The trial run of each agent whose result counts. */
  readonly #probes = new Map<string, Probe>();

  constructor(options: RuntimeReadinessOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  snapshot(): RuntimeReadinessSnapshot {
    const rows = this.#options.adapters().map((adapter) => this.#currentRow(adapter, this.#options.detect(adapter)));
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
    const probes = adapters.map((adapter) => this.#probeOnce(adapter).done);
    return { agents: adapters.map(({ id }) => id), done: Promise.all(probes).then(() => undefined) };
  }

  #currentRow(adapter: CliAdapter, availability: AgentAvailability): RuntimeReadinessRow {
    const { id } = adapter;
    const fresh = untriedRow(adapter, availability);
    if (this.#probes.get(id)?.installation !== installationOf(fresh)) this.#probes.delete(id);
    const latest = this.#rows.get(id);
    if (latest !== undefined && installationOf(latest) === installationOf(fresh)) return latest;
    this.#rows.set(id, fresh);
    return fresh;
  }

  /** Calls during a trial run share its result, unless the agent was installed anew meanwhile. */
  #probeOnce(adapter: CliAdapter): Probe {
    const { id } = adapter;
    const row = untriedRow(adapter, this.#options.detect(adapter));
    const installation = installationOf(row);
    const running = this.#probes.get(id);
    if (running?.installation === installation) return running;
    const probe: Probe = { installation, done: Promise.resolve() };
    this.#probes.set(id, probe);
    const publish = (changes: Partial<RuntimeReadinessRow>) => {
      if (this.#probes.get(id) === probe) this.#rows.set(id, { ...row, ...changes });
    };
    probe.done = this.#runTrial(adapter, row, publish).finally(() => {
      if (this.#probes.get(id) === probe) this.#probes.delete(id);
    });
    return probe;
  }

  async #runTrial(
    adapter: CliAdapter,
    { installed, binPath }: RuntimeReadinessRow,
    publish: (changes: Partial<RuntimeReadinessRow>) => void,
  ): Promise<void> {
    const end = (changes: Partial<RuntimeReadinessRow>) => publish({ ...changes, checkedAt: new Date(this.#clock.now()).toISOString() });
    const fail = (reason: string, changes: Partial<RuntimeReadinessRow> = {}) =>
      end({ ...trialResult(adapter, failedTrial(reason)), ...changes });
    if (!installed) return end({});
    if (!adapter.capabilities.headless || adapter.composeHeadlessCommand === undefined) {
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

const installationOf = ({ installed, binPath, fingerprint }: RuntimeReadinessRow): string =>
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
