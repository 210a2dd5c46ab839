import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { PendingRequests, type WaitOptions } from './pending-requests.ts';
import { convertPiMessage, piFailure, piTranscript } from './pi-messages.ts';
import type { WebSessionPhase } from './web-message.ts';
import type { WebSessionTransport, WebSessionTransportContext } from './web-transport.ts';

const MAX_PROMPT_CHARS = 16_000;
/** Pi answers once it is up, which takes long on a busy machine. */
const START_LIMIT_MS = 60_000;
/** After a question that Pi has left without an answer. */
const ASK_AGAIN_MS = 5000;
const DIALOGS: readonly unknown[] = ['select', 'confirm', 'input', 'editor'];

type Members = Record<string, unknown>;

class PiRefusal extends Error {
  override name = 'PiRefusal';
}

/** Pi and its kin in their RPC mode. They keep the transcript, which is read again whenever it may have changed. */
export class PiRpcTransport implements WebSessionTransport {
  readonly #context: WebSessionTransportContext;
  readonly #pending: PendingRequests;
  #cancelRefresh = (): void => undefined;
  #disposed = false;
  /** Whether no event has told the phase, so that Pi is to be asked. */
  #phaseUnknown = true;
  #transcriptRefused = false;
  /** A prompt that Pi has not begun with yet. Settles once it has, or refuses it. */
  #beginning: Promise<void> | undefined;

  constructor(context: WebSessionTransportContext) {
    const { channel, clock } = context;
    this.#context = context;
    this.#pending = new PendingRequests('web-rpc', clock);
    channel.onMessage((message) => {
      if (message['type'] === 'response' && typeof message['id'] === 'string') this.#handleAnswer(message['id'], message);
      else this.#onEvent(message);
    });
  }

  async start(): Promise<void> {
    await this.#refresh(START_LIMIT_MS);
  }

  async prompt(text: string): Promise<void> {
    const { input, state, channel } = this.#context;
    // What Pi queues during a turn outlives its end: "Buy five more" would be carried out after "Stop", with the next question.
    if (state.phase !== 'idle') throw new Error(`${input.agent} is still working on the previous prompt`);
    if (text.length > MAX_PROMPT_CHARS) throw new Error(`prompt exceeds ${MAX_PROMPT_CHARS} characters`);
    state.error = null;
    this.#setPhase('working');
    state.bump();
    // Pi may have done what was asked without a turn, such as a command of an extension.
    const answered = () => {
      this.#phaseUnknown = true;
    };
    try {
      // However late Pi answers, it may have it: the owner must not read that it failed, and write "sell half" again.
      this.#beginning = this.#command('prompt', { message: text }, { limitMs: null, answered });
      await this.#beginning;
    } catch (error) {
      state.error = errorMessage(error);
      if (channel.closed) state.setPhase('failed');
      else {
        answered();
        this.#refreshIn(0);
      }
      throw error;
    } finally {
      this.#beginning = undefined;
    }
    this.#refreshIn(50);
  }

  async abort(): Promise<void> {
    const beginning = this.#beginning;
    await this.#command('abort');
    // Before it has begun, Pi finds nothing to call off, and carries out the prompt all the same.
    await beginning?.then(
      () => this.#command('abort'),
      () => undefined,
    );
    this.#refreshIn(0);
  }

  async respond(requestId: string): Promise<void> {
    throw new Error(`Pi RPC has no pending request ${requestId}`);
  }

  dispose(): void {
    this.#disposed = true;
    this.#cancelRefresh();
    this.#pending.rejectAll(new Error('Pi RPC stopped'));
  }

  async #command(type: string, fields: Members = {}, options?: WaitOptions): Promise<void> {
    const { channel } = this.#context;
    if (channel.closed) throw new Error('Pi RPC process exited');
    const id = this.#pending.nextId();
    const answer = this.#pending.wait(id, `Pi RPC ${type}`, options);
    channel.send({ id, type, ...fields }).catch((error: unknown) => this.#pending.reject(id, error));
    await answer;
  }

  #handleAnswer(id: string, { success, error, data }: Members): void {
    if (success !== false) this.#pending.resolve(id, data);
    else this.#pending.reject(id, new PiRefusal(typeof error === 'string' ? error : `${this.#pending.label(id) ?? 'request'} failed`));
  }

  /** The answers may come in any order: events that follow them bring what is newer. */
  async #refresh(limitMs?: number): Promise<void> {
    const limit = limitMs === undefined ? {} : { limitMs };
    await Promise.all([
      this.#command('get_state', {}, { ...limit, answered: (data) => this.#applyState(isRecord(data) ? data : {}) }),
      this.#command('get_messages', {}, { ...limit, answered: (data) => this.#applyMessages(data) }).catch((error: unknown) => {
        if (!(error instanceof PiRefusal)) throw error;
        this.#goOnWithoutTranscript(error);
      }),
    ]);
  }

  #applyState({ sessionId, session_id: otherId, isStreaming, isCompacting }: Members): void {
    const { state } = this.#context;
    const id = sessionId ?? otherId;
    if (typeof id === 'string') state.setNativeSessionId(id);
    if (!this.#phaseUnknown) return;
    this.#phaseUnknown = false;
    state.setPhase(isCompacting === true ? 'compacting' : isStreaming === true ? 'working' : 'idle');
  }

  #applyMessages(data: unknown): void {
    const { state } = this.#context;
    if (!isRecord(data) || !Array.isArray(data['messages'])) return;
    state.error = piFailure(data['messages'].at(-1)) ?? state.error;
    state.replaceMessages(piTranscript(data['messages']));
  }

  /** A long transcript may be more than Pi sends at once. What is said from here on shows all the same. */
  #goOnWithoutTranscript({ message }: PiRefusal): void {
    const { state, clock } = this.#context;
    if (this.#transcriptRefused) return;
    this.#transcriptRefused = true;
    if (state.messages.length > 0) return;
    state.append({ role: 'notice', text: `What was said before cannot be shown: ${message}`, timestamp: clock.now() });
  }

  /** Many events in a row lead to one refresh, after the last. */
  #refreshIn(ms: number): void {
    const { channel, clock } = this.#context;
    if (this.#disposed) return;
    this.#cancelRefresh();
    this.#cancelRefresh = clock.after(ms, () => {
      // A silent Pi may be at work. It counts as that: who reads that it has failed says "sell half" again, and others would take its place.
      this.#refresh().catch(() => {
        if (!channel.closed) this.#refreshIn(ASK_AGAIN_MS);
      });
    });
  }

  #onEvent(event: Members): void {
    const { state, channel } = this.#context;
    const { type, message } = event;
    if (type === 'extension_ui_request' && DIALOGS.includes(event['method'])) {
      // The turn would wait for an answer.
      channel.send({ type: 'extension_ui_response', id: event['id'], cancelled: true }).catch(() => undefined);
    }
    if (type === 'agent_start' || type === 'turn_start' || type === 'auto_retry_end') this.#setPhase('working');
    if (type === 'auto_retry_start') this.#setPhase('retrying');
    if (type === 'compaction_start') this.#setPhase('compacting');
    if (type === 'message_update') state.streamingMessage = isRecord(message) ? convertPiMessage(message) : null;
    if (type === 'message_end') this.#addMessage(message);
    if (type === 'message_end' || type === 'tool_execution_end' || type === 'queue_update') this.#refreshIn(30);
    if (type === 'compaction_end') {
      this.#setPhase('working');
      this.#phaseUnknown = true; // it may have been between two turns
      this.#refreshIn(0);
    }
    if (type === 'agent_end' || type === 'agent_settled') {
      this.#setPhase(type === 'agent_end' && event['willRetry'] === true ? 'retrying' : 'idle');
      state.streamingMessage = null;
      this.#refreshIn(0);
    }
    if (type === 'extension_error') state.error = typeof event['error'] === 'string' ? event['error'] : 'Pi extension failed';
    state.bump();
  }

  #setPhase(phase: WebSessionPhase): void {
    this.#context.state.phase = phase;
    this.#phaseUnknown = false;
  }

  /** Shown until the transcript, which has it too, is read again. */
  #addMessage(message: unknown): void {
    const { state } = this.#context;
    if (!isRecord(message)) return;
    if (message['role'] === 'assistant') {
      state.streamingMessage = null;
      state.error = piFailure(message);
    }
    for (const converted of piTranscript([message])) state.add(converted);
  }
}
