// What keeps an account usable: the ladder that a connect climbs, the health that follows from it and from the outcome of
// the calls, and the probes that bring the account back.
import { pause, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { filledMembers } from '@corvask/base/filled-members.ts';
import type { AccountTier, BrokerHealth, BrokerHealthInfo, BrokerReach } from '@corvask/uta-protocol/account-summary.ts';
import { BrokerError, isTransportFailure } from '@corvask/uta-protocol/broker-error.ts';
import type { BrokerConnectionEvent, IBroker } from '@corvask/uta-protocol/broker.ts';
import { endsWithin, resultWithin } from '@corvask/base/time-limit.ts';

export const REACH_RANK: Record<BrokerReach, number> = { down: 0, connected: 1, readable: 2 };
/** Failed calls in a row. */
export const DEGRADED_THRESHOLD = 3;
export const OFFLINE_THRESHOLD = 6;
export const RECOVERY_BASE_MS = 5000;
export const RECOVERY_MAX_MS = 60_000;
/** How long a read waits for the first connect. */
export const CONNECT_GRACE_MS = 1500;
/** An answer that takes longer is late: the broker may be silent. Brokers that need more time for each get it. */
const minLateAfterMs = 3500;
/** How long the first connect waits for what follows on reaching the broker. */
const reachedLimitMs = 10_000;

export interface BrokerConnectionOptions {
  broker: IBroker;
  tier: AccountTier;
  clock: Clock;
  log: Pick<Console, 'info' | 'warn'>;
  onHealthChange: (info: BrokerHealthInfo) => void;
  /** Runs after every probe that reached the broker; the first connect waits for it. Must not fail. */
  onReached: () => Promise<unknown>;
}

/** As long as the account is neither healthy nor disabled, a probe is running or will run. */
export class BrokerConnection {
  readonly tier: AccountTier;
  readonly targetReach: BrokerReach;
  readonly #options: BrokerConnectionOptions;
  readonly #broker: IBroker;
  readonly #clock: Clock;
  /** Optimistic: an account counts as healthy while it connects. */
  #currentReach: BrokerReach;
  #consecutiveFailures = 0;
  #lastError: string | undefined;
  #lastSuccessAt: Date | undefined;
  #lastFailureAt: Date | undefined;
  #failingSince: Date | undefined;
  #lateAfterMs = minLateAfterMs;
  #secondQuestion: Promise<void> | undefined;
  #recovering = false;
  #disabled = false;
  #connecting = true;
  #closed = false;
  #firstConnect: Promise<void> | undefined;
  #cancelProbe: (() => void) | undefined;
  #runningProbe: Promise<void> | undefined;
  #pauseMs = RECOVERY_BASE_MS;
  #failedProbes = 0;

  constructor(options: BrokerConnectionOptions) {
    this.#options = options;
    this.#broker = options.broker;
    this.#clock = options.clock;
    this.tier = options.tier;
    this.targetReach = options.tier === 'data' ? 'connected' : 'readable';
    this.#currentReach = this.targetReach;
    this.#broker.setConnectionStateListener?.((event) => this.#onTransport(event));
  }

  get reach(): BrokerReach {
    return this.#currentReach;
  }

  /** For good: the configuration or the credentials are wrong. */
  get disabled(): boolean {
    return this.#disabled;
  }

  get health(): BrokerHealth {
    if (this.#disabled || this.#currentReach === 'down' || this.#consecutiveFailures >= OFFLINE_THRESHOLD) return 'offline';
    return this.#atTarget && this.#consecutiveFailures < DEGRADED_THRESHOLD ? 'healthy' : 'degraded';
  }

  getHealthInfo(): BrokerHealthInfo {
    return {
      status: this.health,
      reach: this.#currentReach,
      tier: this.tier,
      consecutiveFailures: this.#consecutiveFailures,
      ...filledMembers({
        lastError: this.#lastError,
        lastSuccessAt: this.#lastSuccessAt,
        lastFailureAt: this.#lastFailureAt,
        failingSince: this.#failingSince,
      }),
      recovering: this.#recovering,
      connecting: this.#connecting,
      disabled: this.#disabled,
    };
  }

  /** Starts the first connect; asked again it gives the outcome of the same one. */
  connect(): Promise<void> {
    if (this.#firstConnect === undefined) {
      this.#firstConnect = this.#connect();
      this.#firstConnect.catch(() => undefined); // callers may go on without waiting for it
    }
    return this.#firstConnect;
  }

  /** Passes a call on to the broker and counts its outcome. Refuses at once when the broker cannot be reached anyway. */
  async callBroker<T>(run: () => Promise<T>): Promise<T> {
    const askedAt = this.#clock.elapsed();
    const answer = await this.#run(run);
    this.#noteAnswer(askedAt);
    return answer;
  }

  /**
   * Like `callBroker`, for a question about what the caller names, such as the quote of a symbol that doesn't exist: a refusal says
   * nothing against the connection. `namesInQuestion` is what the caller names: a refusal that repeats a symbol "TIMEOUT" is no time-out.
   */
  callThatMayBeRefused<T>(run: () => Promise<T>, namesInQuestion?: string): Promise<T> {
    return this.#run(run, { isFailure: (error) => isTransportFailure(error, namesInQuestion) });
  }

  /**
   * Like `callThatMayBeRefused`, for what an engine may know by itself, such as its list of instruments: an answer says nothing for the
   * connection either.
   */
  callThatMayStayLocal<T>(run: () => Promise<T>, namesInQuestion?: string): Promise<T> {
    return this.#run(run, { isFailure: (error) => isTransportFailure(error, namesInQuestion), provesLife: false });
  }

  /** To be asked right after a failure: waits for the second question that follows one, and tells whether the broker has answered it. */
  async hasAnsweredSecondQuestion(): Promise<boolean> {
    if (this.#secondQuestion === undefined || this.#failingSince !== undefined) return false;
    await this.#secondQuestion;
    return this.#failingSince === undefined;
  }

  /** Whether the broker answers although the account cannot be read. What is held there can be seen and closed then. */
  get answersWithoutAccount(): boolean {
    return this.health === 'offline' && this.#currentReach !== 'down' && !this.#disabled && !this.#closed;
  }

  /** Runs the probe that is waited for at once; the pauses start again at the shortest. */
  nudgeRecovery(): void {
    if (this.#cancelProbe === undefined) return;
    this.#resetProbes();
    this.#runningProbe = this.#probeAndRecover();
  }

  /** Whether the broker can be reached, for what can't wait for the next probe: if need be, one after another runs for so long. */
  async isReachable(waitMs: number): Promise<boolean> {
    const until = this.#clock.elapsed() + waitMs;
    const msLeft = () => until - this.#clock.elapsed();
    while (this.#currentReach === 'down' && msLeft() > 0 && !this.#disabled && !this.#closed) {
      this.nudgeRecovery();
      const isOver = !this.#runningProbe || (await endsWithin(this.#runningProbe, Math.min(1000, msLeft()), this.#clock));
      if (isOver && this.#currentReach === 'down') await pause(Math.min(1000, msLeft()), this.#clock);
    }
    return this.#currentReach !== 'down';
  }

  /** Ends the probes and closes the engine, without waiting for calls that run. No call reaches the broker afterwards. */
  async close(): Promise<void> {
    this.#closed = true;
    this.#broker.setConnectionStateListener?.(null);
    this.#resetProbes();
    this.#recovering = false;
    await this.#broker.close();
  }

  /** `isFailure`: whether an error speaks against the connection. `provesLife`: whether an answer speaks for it. */
  async #run<T>(
    run: () => Promise<T>,
    { isFailure = () => true, provesLife = true }: { isFailure?: (error: unknown) => boolean; provesLife?: boolean } = {},
  ): Promise<T> {
    const name = `Account "${this.#broker.label}"`;
    if (this.#connecting) await endsWithin(this.connect(), CONNECT_GRACE_MS, this.#clock);
    if (this.#disabled) throw new BrokerError('CONFIG', `${name} is disabled due to configuration error: ${this.#lastError}`);
    if (this.#closed) throw new BrokerError('CONNECTING', `${name} was closed. Try again shortly.`);
    if (this.#connecting) {
      throw new BrokerError('CONNECTING', `${name} is still connecting to the broker. Data will be available shortly.`);
    }
    if (this.health === 'offline' && this.#recovering) {
      throw new BrokerError('CONNECTING', `${name} is offline and reconnecting. Try again shortly.`);
    }
    const cancelQuestion = this.#clock.after(this.#lateAfterMs, () => this.#askSecondQuestionIfHealthy());
    try {
      const result = await run();
      if (provesLife && result !== undefined) this.#onSuccess(); // "not known" may be the engine's own word
      return result;
    } catch (error) {
      if (isFailure(error)) {
        this.#onFailure(error);
        this.#askSecondQuestionIfHealthy();
      }
      throw BrokerError.from(error);
    } finally {
      cancelQuestion();
    }
  }

  /**
   * One question that is late or has failed proves nothing. A second one tells within seconds whether the broker fails, long before the
   * counts of failures do.
   */
  async #askSecondQuestion(): Promise<void> {
    const [since, askedAt] = [this.#now(), this.#clock.elapsed()];
    try {
      await resultWithin(this.#broker.getAccount(), this.#lateAfterMs, this.#clock, 'No answer from the broker');
      this.#noteAnswer(askedAt);
    } catch (error) {
      this.#failingSince ??= since;
      this.#noteError(errorMessage(error));
    }
  }

  #askSecondQuestionIfHealthy(): void {
    if (this.health !== 'healthy' || this.#closed || this.targetReach !== 'readable') return;
    this.#secondQuestion ??= this.#askSecondQuestion().finally(() => (this.#secondQuestion = undefined));
  }

  #noteAnswer(askedAt: number): void {
    this.#failingSince = undefined;
    this.#lateAfterMs = Math.max(minLateAfterMs, 2 * (this.#clock.elapsed() - askedAt), 0.9 * this.#lateAfterMs);
  }

  get #atTarget(): boolean {
    return REACH_RANK[this.#currentReach] >= REACH_RANK[this.targetReach];
  }

  async #connect(): Promise<void> {
    const { label } = this.#broker;
    const started = this.#clock.elapsed();
    const seconds = () => `${((this.#clock.elapsed() - started) / 1000).toFixed(1)}s`;
    this.#info(`connecting (target ${this.targetReach})…`);
    this.#currentReach = await this.#attemptReach();
    this.#connecting = false;
    if (this.#closed) throw new BrokerError('NETWORK', `Account "${label}" was closed while it connected`);
    if (this.#disabled) {
      this.#warn(`disabled — ${this.#lastError}`);
      this.#notify();
      throw new BrokerError('CONFIG', this.#lastError || `Account "${label}" disabled`);
    }
    if (this.#currentReach !== 'down') await endsWithin(this.#options.onReached(), reachedLimitMs, this.#clock);
    if (this.#atTarget) {
      this.#onSuccess();
      this.#notify();
      this.#info(`${this.#currentReach} (${this.tier}) in ${seconds()}`);
      return;
    }
    const down = this.#currentReach === 'down';
    if (down) this.#consecutiveFailures = OFFLINE_THRESHOLD;
    this.#startRecovery();
    this.#notify();
    if (!down) return;
    this.#warn(`unreachable after ${seconds()} — ${this.#lastError || 'no detail'} (recovering)`);
    throw new BrokerError('NETWORK', this.#lastError || `Account "${label}" unreachable`);
  }

  /** Climbs the ladder as far as it goes. Public data needs no account, so a data account never asks for one. */
  async #attemptReach(): Promise<BrokerReach> {
    let reach: BrokerReach = 'down';
    try {
      await this.#broker.init();
      reach = 'connected';
      if (this.#recovering && this.#currentReach === 'down') this.#currentReach = reach; // who wants out doesn't wait for the account
      if (this.targetReach === 'readable' && !this.#closed) {
        const askedAt = this.#clock.elapsed();
        await this.#broker.getAccount();
        this.#noteAnswer(askedAt);
        reach = 'readable';
      }
      this.#lastSuccessAt = this.#now();
    } catch (error) {
      if (BrokerError.from(error).permanent) this.#disabled = true;
      this.#noteError(errorMessage(error));
    }
    return reach;
  }

  #onSuccess(): void {
    const before = this.health;
    this.#lastSuccessAt = this.#now();
    // A call that began before the transport died tells nothing about it.
    if (this.#currentReach !== 'down') {
      this.#consecutiveFailures = 0;
      this.#recovering = false;
      if (this.#atTarget) this.#resetProbes(); // else the probe that waits goes on, quietly
    }
    if (this.health !== before) this.#notify();
  }

  #onFailure(error: unknown): void {
    const before = this.health;
    this.#consecutiveFailures += 1;
    this.#noteError(errorMessage(error));
    if (this.health === 'offline') this.#startRecovery();
    else if (this.health === 'degraded') this.#scheduleProbe();
    if (this.health !== before) this.#notify();
  }

  #onTransport({ state, error }: BrokerConnectionEvent): void {
    if (state === 'alive' || this.#disabled || this.#closed) return;
    if (state === 'restored') {
      this.nudgeRecovery();
      return;
    }
    this.#currentReach = 'down';
    this.#consecutiveFailures = OFFLINE_THRESHOLD;
    this.#noteError(error ?? 'Broker transport reported a dead connection');
    if (this.#connecting) return; // the connect tells how far it came
    if (this.#recovering) this.#notify();
    else this.#startRecovery();
  }

  #startRecovery(): void {
    if (this.#recovering || this.#disabled || this.#closed) return;
    this.#recovering = true;
    this.#notify();
    this.#info('offline, starting auto-recovery...');
    this.#resetProbes();
    this.#scheduleProbe();
  }

  /** One probe at a time. Its pause doubles until something starts it afresh. */
  #scheduleProbe(): void {
    if (this.#cancelProbe !== undefined || this.#runningProbe !== undefined || this.#disabled || this.#closed) return;
    this.#cancelProbe = this.#clock.after(this.#pauseMs, () => {
      this.#cancelProbe = undefined;
      this.#runningProbe = this.#probeAndRecover();
    });
    this.#pauseMs = Math.min(this.#pauseMs * 2, RECOVERY_MAX_MS);
  }

  /** Cancels the next probe. Pause and count begin anew. */
  #resetProbes(): void {
    this.#cancelProbe?.();
    this.#cancelProbe = undefined;
    this.#pauseMs = RECOVERY_BASE_MS;
    this.#failedProbes = 0;
  }

  /** Settles after one probe. As long as that reaches less than it should, the next one is due after a pause. */
  async #probeAndRecover(): Promise<void> {
    const reach = await this.#attemptReach();
    this.#runningProbe = undefined;
    if (this.#closed) return;
    this.#currentReach = reach;
    if (this.#disabled) {
      this.#recovering = false;
      this.#warn(`disabled — ${this.#lastError}`);
      this.#notify();
      return;
    }
    if (reach !== 'down') void this.#options.onReached();
    if (this.#atTarget) {
      this.#onSuccess();
      this.#info(`auto-recovery succeeded (${reach})`);
      return;
    }
    this.#failedProbes += 1;
    if (this.#recovering) {
      const reached = `recovery attempt ${this.#failedProbes} reached "${reach}" (target "${this.targetReach}")`;
      this.#warn(`${reached}: ${this.#lastError || 'below target'}`);
      this.#notify();
    } else if (this.health === 'offline') this.#startRecovery();
    this.#scheduleProbe();
  }

  #noteError(message: string): void {
    this.#lastError = message;
    this.#lastFailureAt = this.#now();
  }

  #now(): Date {
    return new Date(this.#clock.now());
  }

  #notify(): void {
    if (!this.#closed) this.#options.onHealthChange(this.getHealthInfo());
  }

  #info(line: string): void {
    this.#options.log.info(`UTA[${this.#broker.id}]: ${line}`);
  }

  #warn(line: string): void {
    this.#options.log.warn(`UTA[${this.#broker.id}]: ${line}`);
  }
}
