import { once } from 'node:events';
import type { Clock } from '@corvask/base/clock.ts';
import { errorCode, errorMessage } from '@corvask/base/error-code.ts';
import { endsWithin } from '@corvask/base/time-limit.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { launchError } from '../headless/agent-launch.ts';
import { redactLaunchCommand } from '../launch/shown-command.ts';
import type { ExecutionOutcome } from '../sessions/execution-driver.ts';
import { endProcesses } from '../sessions/process-stop.ts';
import { agentLog } from './agent-log.ts';
import { ErrorOutput } from './error-output.ts';
import { ChildJsonlChannel } from './json-lines-channel.ts';
import type { WebSessionRequest } from './web-message.ts';
import { WebSessionState } from './web-session-state.ts';
import type { WebSessionInput, WebSessionProcess, WebSessionSnapshot, WebSessionTransport, WebTransportFactory } from './web-transport.ts';

const STOP_LIMIT_MS = 2000;
/** How long what an agent leaves behind may hold its output open. */
const OUTPUT_GRACE_MS = 200;
const EXIT_DETAIL_CHARS = 2000;
/** Of its last words, as many fit into the record of its execution. */
const REASON_CHARS = 200;

export interface LiveWebSessionOptions {
  input: WebSessionInput;
  child: WebSessionProcess;
  createTransport: WebTransportFactory;
  /** Where the conversation's revisions begin. */
  revision: number;
  clock: Clock;
  log: StructuredLogger;
  /** Told when the agent names another conversation than the one it was started with. */
  onNativeSessionId: (id: string) => void;
}

/** One agent process with its conversation, from its start to its end. */
export class LiveWebSession {
  /** Settles when the process has ended and nothing of it works on; never for one that did not start. */
  readonly completed: Promise<ExecutionOutcome>;
  readonly #options: LiveWebSessionOptions;
  readonly #startedAt: number;
  readonly #state: WebSessionState;
  readonly #channel: ChildJsonlChannel;
  readonly #transport: WebSessionTransport;
  readonly #errors = new ErrorOutput();
  readonly #spawned = Promise.withResolvers<void>();
  readonly #exit = Promise.withResolvers<void>();
  readonly #outcome = Promise.withResolvers<ExecutionOutcome>();
  /** The process is gone. */
  #exited = false;
  #intentionalStop = false;

  constructor(options: LiveWebSessionOptions) {
    const { input, child, createTransport, revision, clock, log, onNativeSessionId } = options;
    this.#options = options;
    this.#startedAt = clock.now();
    this.completed = this.#outcome.promise;
    this.completed.catch(() => undefined); // after a failed start it is rejected without a caller that waits for it

    let lastAgentSessionId = input.agentSessionId ?? null;
    const state = new WebSessionState({
      revision,
      onChange: () => {
        input.onActivity?.(state.phase);
        const { agentSessionId } = state;
        if (agentSessionId === null || agentSessionId === lastAgentSessionId) return;
        lastAgentSessionId = agentSessionId;
        onNativeSessionId(agentSessionId);
      },
    });
    state.agentSessionId = lastAgentSessionId;
    this.#state = state;
    const logger = agentLog(log);
    this.#channel = new ChildJsonlChannel(child, logger);
    this.#transport = createTransport({ input, state, channel: this.#channel, clock, logger });

    this.#spawned.promise.catch(() => undefined);
    child.on('spawn', this.#spawned.resolve);
    child.on('error', (error) => {
      this.#spawned.reject(launchError(input.command[0] ?? '', input.cwd, error));
      log.error('web_session.failed', { error });
      state.fail(errorMessage(error));
    });
    const outputRead = Promise.race([once(child.stdout, 'end'), once(child.stdout, 'close')]).catch(() => undefined);
    child.on('exit', (code, signal) => void this.#end(code, signal, outputRead));
    void outputRead.then(() => this.#endSilent());
    child.stderr.on('error', () => undefined);
    child.stderr.on('data', (chunk: Buffer) => {
      this.#errors.write(chunk);
      state.bump();
    });
  }

  /** Opens the conversation. After a failure the process may still run: it is to be stopped. */
  async start(): Promise<void> {
    const { input, child, log } = this.#options;
    this.#channel.attach();
    await this.#spawned.promise;
    log.info('web_session.started', { pid: child.pid, command: redactLaunchCommand(input.command) });
    await Promise.race([this.#transport.start(), this.#outcome.promise]).catch(async (error: unknown) => {
      // A system's error is that of a broken pipe. It may come before the exit, which says more.
      if (errorCode(error) !== undefined) await endsWithin(this.#outcome.promise, OUTPUT_GRACE_MS, this.#options.clock);
      throw this.#channel.closed ? this.#endedError('Web session process exited during startup') : error;
    });
    if (this.#exited || this.#intentionalStop) throw this.#endedError('Web session process exited during startup');
    if (this.#state.phase === 'starting') this.#state.setPhase('idle');
  }

  /** With `sinceRevision`, the messages that are unchanged since then are left out. */
  snapshot(sinceRevision?: number): WebSessionSnapshot {
    const { recordId, wsId, resumeId, agent, wire } = this.#options.input;
    const { agentSessionId, phase, messages, streamingMessage, requests, error, revision } = this.#state;
    const from = sinceRevision === undefined ? undefined : this.#state.unchangedSince(sinceRevision);
    return {
      recordId,
      wsId,
      resumeId,
      agent,
      wire,
      nativeSessionId: agentSessionId,
      pid: this.#exited ? null : (this.#options.child.pid ?? null),
      startedAt: this.#startedAt,
      phase,
      messages: from === undefined ? messages : messages.slice(from),
      ...(from !== undefined && { from }),
      streamingMessage,
      requests,
      error,
      stderrTail: this.#errors.tail(),
      revision,
    };
  }

  /** Its end was asked for, and is to be confirmed by `stop`. */
  get isStopped(): boolean {
    return this.#intentionalStop;
  }

  get requests(): readonly WebSessionRequest[] {
    return this.#exited ? [] : this.#state.requests;
  }

  get revision(): number {
    return this.#state.revision;
  }

  async prompt(message: string): Promise<void> {
    this.#assertRunning();
    const text = message.trim();
    if (text === '') throw new Error('prompt cannot be empty');
    await this.#transport.prompt(text);
  }

  async abort(): Promise<void> {
    this.#assertRunning();
    await this.#transport.abort();
  }

  async respond(requestId: string, optionId: string, text?: string): Promise<void> {
    this.#assertRunning();
    if (text !== undefined) {
      const request = this.#state.requests.find(({ id }) => id === requestId);
      const accepted = request?.kind === 'question' && request.allowText === true && optionId === '' && text.trim() !== '';
      if (!accepted) throw new Error('This request does not accept this text answer');
    }
    await this.#transport.respond(requestId, optionId, text);
  }

  /** Settles when the process and all it started are gone; throws when that cannot be confirmed. May be called again. */
  async stop(reason: string): Promise<void> {
    const { child, log } = this.#options;
    if (!this.#exited) {
      this.#intentionalStop = true;
      log.info('web_session.stopping', { reason });
      this.#dispose();
      this.#channel.close();
    }
    await child.terminateTree();
  }

  /** An agent that has closed its output can never answer. One that has ended does so a moment before its exit is told. */
  async #endSilent(): Promise<void> {
    await endsWithin(this.#exit.promise, STOP_LIMIT_MS, this.#options.clock);
    if (this.#exited || this.#intentionalStop) return;
    const { input, child, log } = this.#options;
    this.#state.error = `${input.agent} has closed its connection`;
    await child.terminateTree().catch((error: unknown) => log.warn('web_session.silent_not_ended', { error }));
  }

  async #end(code: number | null, signal: NodeJS.Signals | null, outputRead: Promise<unknown>): Promise<void> {
    if (this.#exited) return;
    this.#exited = true;
    this.#exit.resolve();
    // Its last lines may say more than its exit code.
    await endsWithin(outputRead, OUTPUT_GRACE_MS, this.#options.clock);

    const { input, log } = this.#options;
    const state = this.#state;
    const intentional = this.#intentionalStop;
    this.#channel.close();
    const detail = intentional ? '' : this.#errors.tail().trim().slice(-EXIT_DETAIL_CHARS);
    const errorDetail = detail || (state.error ?? '');
    if (!intentional && state.error === null) {
      state.error = `${input.agent} exited (code=${code}, signal=${signal})${detail && `: ${detail}`}`;
    }
    this.#dispose();
    state.phase = intentional ? 'stopped' : 'failed';
    state.clearRequests();
    state.bump();
    log.info('web_session.exited', { code, signal, intentional, ...(!intentional && { error: state.error }) });
    const failed = !intentional && code !== 0;
    const words = failed && errorDetail && `: ${errorDetail.slice(-REASON_CHARS)}`; // the conversation is over and can't be asked for its error later
    const outcome = { reason: `child-exit:${code}:${signal ?? 'none'}${words || ''}`, failed };
    // What was killed leaves its commands at work, or was only the launcher of the agent.
    const isKilled = signal !== null && !intentional;
    this.#outcome.resolve(isKilled ? endProcesses(() => this.#options.child.terminateTree()).then(() => outcome) : outcome);
  }

  #dispose(): void {
    try {
      this.#transport.dispose();
    } catch (error) {
      this.#options.log.warn('web_session.dispose_failed', { error });
    }
  }

  #assertRunning(): void {
    if (this.#exited) throw this.#endedError('Web session process exited');
  }

  #endedError(otherwise: string): Error {
    return new Error(this.#state.error ?? otherwise);
  }
}
