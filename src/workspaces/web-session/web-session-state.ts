import type { WebSessionMessage, WebSessionPhase, WebSessionRequest } from './web-message.ts';

export interface WebSessionStateOptions {
  /** Where to count on from, so that a page which knows an earlier conversation of the Session sees that this is another one. */
  revision?: number;
  /** Runs after every change. */
  onChange?: () => void;
}

/**
 * What is known of a live Web conversation. Its lists are replaced and never changed in place, so that a view of it keeps what
 * it holds. A field that is written directly shows with the next change, for which the writer calls `bump`.
 */
export class WebSessionState {
  phase: WebSessionPhase = 'starting';
  /** The agent's own id of the conversation. */
  nativeSessionId: string | null = null;
  /** The message that the agent is writing. */
  streamingMessage: WebSessionMessage | null = null;
  requests: readonly WebSessionRequest[] = [];
  error: string | null = null;
  revision: number;
  #messages: readonly WebSessionMessage[] = [];
  /** The end of the transcript that nobody has seen yet, so that a long one is not copied for each message. */
  #added: WebSessionMessage[] = [];
  readonly #onChange: () => void;

  constructor({ revision = 0, onChange = () => undefined }: WebSessionStateOptions = {}) {
    this.revision = revision;
    this.#onChange = onChange;
  }

  get messages(): readonly WebSessionMessage[] {
    if (this.#added.length > 0) this.#messages = [...this.#messages, ...this.#added.splice(0)];
    return this.#messages;
  }

  set messages(messages: readonly WebSessionMessage[]) {
    this.#messages = messages;
    this.#added = [];
  }

  bump(): void {
    this.revision += 1;
    this.#onChange();
  }

  setPhase(phase: WebSessionPhase): void {
    this.phase = phase;
    this.bump();
  }

  setNativeSessionId(id: string): void {
    if (id === '' || id === this.nativeSessionId) return; // an empty one would cost the Session its conversation
    this.nativeSessionId = id;
    this.bump();
  }

  replaceMessages(messages: readonly WebSessionMessage[]): void {
    this.messages = messages;
    this.bump();
  }

  append(message: WebSessionMessage): void {
    this.#added.push(message);
    this.bump();
  }

  setStreaming(message: WebSessionMessage | null): void {
    this.streamingMessage = message;
    this.bump();
  }

  /** Moves the message that was being written into the transcript, unless it stayed empty. */
  commitStreaming(): void {
    const message = this.streamingMessage;
    if (message === null) return;
    this.streamingMessage = null;
    if (message.role === 'assistant' && message.content.length === 0) this.bump();
    else this.append(message);
  }

  /** One with the id of a pending request takes its place. */
  addRequest(request: WebSessionRequest): void {
    this.requests = [...this.requests.filter(({ id }) => id !== request.id), request];
    this.setPhase('awaiting-input');
  }

  removeRequest(id: string): WebSessionRequest | null {
    const request = this.requests.find((pending) => pending.id === id);
    if (request === undefined) return null;
    this.requests = this.requests.filter((pending) => pending !== request);
    if (this.phase === 'awaiting-input' && this.requests.length === 0) this.phase = 'working';
    this.bump();
    return request;
  }

  clearRequests(): readonly WebSessionRequest[] {
    const cleared = this.requests;
    this.requests = [];
    if (cleared.length > 0) this.bump();
    return cleared;
  }

  fail(message: string): void {
    this.error = message;
    this.setPhase('failed');
  }
}
