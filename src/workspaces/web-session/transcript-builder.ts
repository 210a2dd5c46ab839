import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { isFull } from './message-size.ts';
import { withDelta, type WebMessageContent, type WebMessagePart } from './web-message.ts';
import type { WebSessionState } from './web-session-state.ts';

type ToolCall = Extract<WebMessagePart, { type: 'toolCall' }>;

const UNFINISHED_CALL_TEXT = 'No result: the turn ended before this call finished.';

/** Makes a transcript of what an agent tells bit by bit. Every tool call gets one result, which stands below the call. */
export class TranscriptBuilder {
  readonly #state: WebSessionState;
  readonly #clock: Clock;
  readonly #toolNames = new Map<string, string>();
  /** Calls without a result, oldest first. */
  readonly #open = new Set<string>();

  constructor(state: WebSessionState, clock: Clock = systemClock) {
    this.#state = state;
    this.#clock = clock;
  }

  user(content: WebMessageContent): void {
    this.#state.commitStreaming();
    this.#state.append({ role: 'user', content, timestamp: this.#clock.now() });
  }

  text(delta: string): void {
    if (delta !== '') this.#render(withDelta(this.#parts(), 'text', delta));
  }

  thinking(delta: string): void {
    if (delta !== '') this.#render(withDelta(this.#parts(), 'thinking', delta));
  }

  toolCall(id: string, name: string, args: unknown): void {
    this.trackToolCall(id, name);
    this.#render([...this.#parts().filter((part) => !isCall(part, id)), { type: 'toolCall', id, name, arguments: args }]);
  }

  /** For a call that the caller shows itself. */
  trackToolCall(id: string, name: string): void {
    this.#toolNames.set(id, name);
    this.#open.add(id);
  }

  toolCallUpdate(id: string, { name, args }: { name?: string | undefined; args?: unknown }): void {
    if (!this.#open.has(id)) {
      this.toolCall(id, name ?? this.#nameOf(id), args ?? {});
      return;
    }
    if (name !== undefined) this.#toolNames.set(id, name);
    const updated = (part: WebMessagePart): WebMessagePart =>
      isCall(part, id) ? { ...part, name: name ?? part.name, arguments: args ?? part.arguments } : part;
    const parts = this.#parts();
    if (parts.some((part) => isCall(part, id))) {
      this.#render(parts.map(updated));
      return;
    }
    // The result of a parallel call has already moved it into the transcript.
    const { messages } = this.#state;
    const at = messages.findLastIndex((message) => message.role === 'assistant' && message.content.some((part) => isCall(part, id)));
    const message = messages[at];
    if (message?.role === 'assistant')
      this.#state.replaceMessages(messages.with(at, { ...message, content: message.content.map(updated) }));
  }

  toolResult(id: string, content: WebMessageContent, isError: boolean, name?: string): void {
    const toolName = name ?? this.#nameOf(id);
    if (!this.#open.has(id)) this.toolCall(id, toolName, {});
    this.#open.delete(id);
    this.#state.commitStreaming();
    this.#state.append({ role: 'toolResult', toolCallId: id, toolName, content, isError, timestamp: this.#clock.now() });
  }

  notice(text: string): void {
    this.#state.commitStreaming();
    this.#state.append({ role: 'notice', text, timestamp: this.#clock.now() });
  }

  /** Whatever is still open gets no result any more. */
  endTurn(): void {
    for (const id of this.#open) this.toolResult(id, UNFINISHED_CALL_TEXT, true);
    this.#state.commitStreaming();
  }

  #nameOf(id: string): string {
    return this.#toolNames.get(id) ?? 'tool';
  }

  #parts(): WebMessagePart[] {
    const message = this.#state.streamingMessage;
    return message?.role === 'assistant' ? message.content : [];
  }

  #render(content: WebMessagePart[]): void {
    this.#state.setStreaming({ role: 'assistant', content, timestamp: this.#clock.now() });
    if (isFull(content)) this.#state.commitStreaming();
  }
}

const isCall = (part: WebMessagePart, id: string): part is ToolCall => part.type === 'toolCall' && part.id === id;
