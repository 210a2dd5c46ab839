import { errorMessage } from '@corvask/base/error-code.ts';
import { isRecord } from '@corvask/base/is-record.ts';
import { turn } from '@corvask/base/turns.ts';
import { convertClaudeBlock, ownerText } from './claude-content.ts';
import { blocksOf, readClaudeHistory, type ClaudeEntry } from './claude-history.ts';
import { ClaudeRequests } from './claude-requests.ts';
import { isFull } from './message-size.ts';
import { PendingRequests } from './pending-requests.ts';
import { TranscriptBuilder } from './transcript-builder.ts';
import { partsFromUnknownContent, withDelta, type WebMessagePart } from './web-message.ts';
import type { WebSessionTransport, WebSessionTransportContext } from './web-transport.ts';

type Members = Record<string, unknown>;

/** Claude Code in its print mode, with JSON lines in both directions. What was said before comes from its own transcript. */
export class ClaudeStreamJsonTransport implements WebSessionTransport {
  readonly #context: WebSessionTransportContext;
  readonly #builder: TranscriptBuilder;
  readonly #controls: PendingRequests;
  readonly #requests: ClaudeRequests;
  /** Claude also begins turns by itself, when something ends that it left running. */
  #turn: 'none' | 'own' | 'prompted' | 'aborted' = 'none';
  /** The answer that is being written: its blocks so far, the one that is streaming, and its id. */
  #blocks: WebMessagePart[] = [];
  #partial: WebMessagePart[] = [];
  #assistantMessageId: unknown = null;

  constructor(context: WebSessionTransportContext) {
    const { state, channel, clock } = context;
    this.#context = context;
    this.#builder = new TranscriptBuilder(state, clock);
    this.#controls = new PendingRequests('web-claude', clock);
    this.#requests = new ClaudeRequests(context);
    channel.onMessage((event) => this.#onEvent(event));
  }

  async start(): Promise<void> {
    const { cwd, env, command, agentSessionId } = this.#context.input;
    // An id that is given with this option is that of a conversation which is to begin.
    if (agentSessionId !== undefined && !command.includes('--session-id')) {
      for (const entry of await readClaudeHistory({ cwd, agentSessionId, env })) {
        this.#replayEntry(entry);
        await turn();
      }
      this.#closeTranscript();
    }
    this.#showPhase();
  }

  async prompt(text: string): Promise<void> {
    const { state, channel } = this.#context;
    if (this.#turn !== 'none') throw new Error('Claude is still working on the previous prompt');
    this.#turn = 'prompted';
    state.error = null;
    this.#builder.user(text);
    this.#showPhase();
    const session = state.agentSessionId === null ? {} : { session_id: state.agentSessionId };
    try {
      await channel.send({ type: 'user', message: { role: 'user', content: [{ type: 'text', text }] }, ...session });
    } catch (error) {
      this.#turn = 'none';
      state.error = errorMessage(error);
      if (channel.closed) state.setPhase('failed');
      else this.#showPhase();
      throw error;
    }
  }

  async abort(): Promise<void> {
    if (this.#turn === 'none') return;
    this.#turn = 'aborted';
    const id = this.#controls.nextId();
    const answer = this.#controls.wait(id, 'Claude interrupt');
    try {
      await this.#context.channel.send({ type: 'control_request', request_id: id, request: { subtype: 'interrupt' } });
    } catch (error) {
      this.#controls.reject(id, error);
      throw error;
    }
    await answer.catch(() => undefined);
  }

  async respond(requestId: string, optionId: string, text?: string): Promise<void> {
    const sent = this.#requests.respond(requestId, optionId, text);
    this.#showPhase(); // at once: what comes while it is being sent may change it again
    await sent;
  }

  dispose(): void {
    this.#requests.forgetAll();
    this.#controls.rejectAll(new Error('Claude session stopped'));
  }

  /** A helper of Claude may wait for the owner while Claude itself rests. */
  #showPhase(): void {
    const { state } = this.#context;
    state.setPhase(state.requests.length > 0 ? 'awaiting-input' : this.#turn === 'none' ? 'idle' : 'working');
  }

  #replayEntry(entry: ClaudeEntry): void {
    if (entry.type === 'assistant') this.#applyAnswer(entry.message);
    else if (entry.type === 'compacted') this.#noteCompaction();
    else if (blocksOf(entry, 'tool_result').length > 0) this.#addToolResults(entry);
    else {
      const userText = ownerText(entry.message['content']);
      if (userText === undefined) return;
      this.#closeTranscript();
      this.#builder.user(userText);
    }
  }

  #onEvent(event: Members): void {
    const { type, subtype, session_id: agentSessionId, message, request_id: requestId, request, response } = event;
    if (typeof agentSessionId === 'string') this.#context.state.setNativeSessionId(agentSessionId);
    if (type === 'control_request' && typeof requestId === 'string' && isRecord(request)) this.#requests.add(requestId, request);
    if (type === 'control_cancel_request') {
      this.#requests.cancel((asked) => asked.claudeId === requestId);
      this.#showPhase();
    }
    if (type === 'control_response' && isRecord(response)) this.#controls.resolve(String(response['request_id']), response);
    // Helpers have conversations of their own.
    if (typeof event['parent_tool_use_id'] === 'string') return;
    // Each turn begins so. Its first word may take a while, and what the owner said until then would outlive his "Stop".
    if (type === 'system' && subtype === 'init' && this.#turn === 'none') this.#beginOwnTurn();
    if (type === 'system' && subtype === 'compact_boundary') this.#noteCompaction();
    if (type === 'stream_event' && isRecord(event['event'])) this.#applyDelta(event['event']);
    if (type === 'assistant' && isRecord(message)) this.#applyAnswer(message);
    if (type === 'user' && isRecord(message)) this.#addToolResults({ message });
    if (type === 'result') this.#finishTurn(event);
  }

  #noteCompaction(): void {
    this.#commitBlocks();
    this.#builder.notice('Claude compacted the conversation context.');
  }

  #applyDelta({ type, message, delta }: Members): void {
    if (type === 'message_start' && isRecord(message)) {
      if (typeof message['id'] !== 'string' || message['id'] === this.#assistantMessageId) return;
      this.#commitBlocks();
      this.#assistantMessageId = message['id'];
    }
    // What is too much here comes once more when it is finished.
    if (type !== 'content_block_delta' || !isRecord(delta) || isFull(this.#partial)) return;
    const { type: kind, text, thinking } = delta;
    if (kind === 'text_delta' && typeof text === 'string') this.#partial = withDelta(this.#partial, 'text', text);
    else if (kind === 'thinking_delta' && typeof thinking === 'string') this.#partial = withDelta(this.#partial, 'thinking', thinking);
    else return;
    this.#render();
  }

  #beginOwnTurn(): void {
    this.#turn = 'own';
    this.#context.state.error = null;
    this.#showPhase();
  }

  /** A finished block takes the place of what was streamed of it. */
  #applyAnswer({ id, content }: Members): void {
    if (!Array.isArray(content)) return;
    if (id !== this.#assistantMessageId) {
      if (this.#assistantMessageId !== null) this.#commitBlocks();
      this.#assistantMessageId = id;
    }
    const parts = content.map(convertClaudeBlock).filter((part) => part !== undefined);
    this.#blocks = [...this.#blocks, ...parts];
    this.#partial = [];
    this.#render();
    for (const part of parts) if (part.type === 'toolCall') this.#builder.trackToolCall(part.id, part.name);
    if (isFull(this.#blocks)) this.#commitBlocks();
  }

  #addToolResults(entry: Pick<ClaudeEntry, 'message'>): void {
    for (const { tool_use_id: id, content, is_error: isError } of blocksOf(entry, 'tool_result')) {
      if (typeof id !== 'string') continue;
      // A tool may be done while Claude goes on to write.
      const partial = this.#partial;
      this.#partial = [];
      this.#commitBlocks();
      this.#builder.toolResult(id, partsFromUnknownContent(content ?? ''), isError === true);
      this.#partial = partial;
      if (partial.length > 0) this.#render();
    }
  }

  #finishTurn({ is_error: isError, result, errors, subtype, origin }: Members): void {
    const endedTurn = this.#turn;
    // What the owner says while Claude begins a turn of its own has its turn after that one.
    const goesOn = endedTurn === 'prompted' && isRecord(origin) && origin['kind'] === 'task-notification';
    if (!goesOn) this.#turn = 'none';
    this.#requests.cancel((asked) => !asked.ofHelper);
    this.#closeTranscript();
    // A turn that was called off ends in an error, too.
    const calledOff = endedTurn === 'aborted' && subtype === 'error_during_execution';
    if (isError === true && !calledOff) {
      const reasons = [result, Array.isArray(errors) ? errors.join('\n') : '', subtype, 'Claude turn failed'];
      this.#context.state.error = reasons.find((reason): reason is string => typeof reason === 'string' && reason !== '') ?? null;
    }
    this.#showPhase();
  }

  #closeTranscript(): void {
    this.#commitBlocks();
    this.#builder.endTurn();
  }

  #render(): void {
    const { state, clock } = this.#context;
    state.setStreaming({ role: 'assistant', content: [...this.#blocks, ...this.#partial], timestamp: clock.now() });
  }

  #commitBlocks(): void {
    if (this.#blocks.length + this.#partial.length > 0) this.#render();
    else this.#context.state.streamingMessage = null;
    this.#context.state.commitStreaming();
    this.#blocks = [];
    this.#partial = [];
    this.#assistantMessageId = null;
  }
}
