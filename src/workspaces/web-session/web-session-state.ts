import { shortenToFit, MAX_CONVERSATION_SIZE, sizeOf } from './message-size.ts';
import type { WebSessionMessage, WebSessionPhase, WebSessionRequest } from './web-message.ts';

export interface WebSessionStateOptions {
  /** Where to count on from, so that a page which knows an earlier conversation of the Session sees that this is another one. */
  revision?: number;
  /** Runs after every change. */
  onChange?: () => void;
}

const REMEMBERED_CHANGES = 500;
/** More than the owner would ever answer. Each page fetches all of them again and again. */
const MAX_REQUESTS = 100;
const LEFT_OUT_NOTICE: WebSessionMessage = { role: 'notice', text: 'What was said before is too long to be shown here.' };

/**
 * What is known of a live Web conversation. Its lists are replaced and never changed in place, so that a view of it keeps what
 * it holds. A field that is written directly shows with the next change, for which the writer calls `bump`.
 */
export class WebSessionState {
  phase: WebSessionPhase = 'starting';
  /** The agent's own id of the conversation. */
  agentSessionId: string | null = null;
  /** The message that the agent is writing. */
  streamingMessage: WebSessionMessage | null = null;
  requests: readonly WebSessionRequest[] = [];
  error: string | null = null;
  revision: number;
  /** The latest changes of the transcript: the revision that each made, and the first message that it concerned. */
  readonly #changes: { revision: number; from: number }[] = [];
  #changedFrom = Infinity;
  #messages: readonly WebSessionMessage[] = [];
  /** Messages that were added since `messages` was last read, so that a long transcript isn't copied for each message. */
  #newMessages: WebSessionMessage[] = [];
  #size = 0;
  readonly #onChange: () => void;
  /** The changes up to this revision are forgotten. */
  #oldestKnownRevision: number;

  constructor({ revision = 0, onChange = () => undefined }: WebSessionStateOptions = {}) {
    this.revision = revision;
    this.#oldestKnownRevision = revision;
    this.#onChange = onChange;
  }

  get messages(): readonly WebSessionMessage[] {
    if (this.#newMessages.length > 0) this.#messages = [...this.#messages, ...this.#newMessages.splice(0)];
    return this.#messages;
  }

  set messages(newMessages: readonly WebSessionMessage[]) {
    const before = this.messages;
    const messages = newMessages.map(shortenToFit);
    const from = messages.findIndex((message, index) => message !== before[index]);
    this.#changedFrom = Math.min(this.#changedFrom, from < 0 ? messages.length : from);
    this.#messages = messages;
    this.#newMessages = [];
    this.#size = messages.reduce((size, message) => size + sizeOf(message), 0);
    this.#forgetOldest();
  }

  /** Leaves out half of a transcript that has become too long, so that this happens rarely. */
  #forgetOldest(): void {
    if (this.#size <= MAX_CONVERSATION_SIZE) return;
    const { messages } = this;
    let from = messages.length;
    this.#size = 0;
    while (from > 0 && this.#size < MAX_CONVERSATION_SIZE / 2) this.#size += sizeOf(messages[(from -= 1)]);
    this.#messages = [LEFT_OUT_NOTICE, ...messages.slice(from)];
    this.#changedFrom = 0;
  }

  bump(): void {
    this.revision += 1;
    if (this.#changedFrom < Infinity) this.#changes.push({ revision: this.revision, from: this.#changedFrom });
    this.#changedFrom = Infinity;
    if (this.#changes.length > REMEMBERED_CHANGES) this.#oldestKnownRevision = this.#changes.shift()!.revision;
    this.#onChange();
  }

  /** How many messages are still as they were at an earlier revision; undefined when that revision is no longer kept. */
  unchangedSince(revision: number): number | undefined {
    if (revision < this.#oldestKnownRevision || revision > this.revision) return undefined;
    const changes = this.#changes.slice(this.#changes.findLastIndex((change) => change.revision <= revision) + 1);
    return Math.min(this.messages.length, ...changes.map(({ from }) => from));
  }

  setPhase(phase: WebSessionPhase): void {
    this.phase = phase;
    this.bump();
  }

  setNativeSessionId(id: string): void {
    if (id === '' || id === this.agentSessionId) return; // an empty one would cost the Session its conversation
    this.agentSessionId = id;
    this.bump();
  }

  replaceMessages(messages: readonly WebSessionMessage[]): void {
    this.messages = messages;
    this.bump();
  }

  append(message: WebSessionMessage): void {
    this.add(message);
    this.bump();
  }

  /** Shows with the next change. */
  add(message: WebSessionMessage): void {
    const added = shortenToFit(message);
    this.#changedFrom = Math.min(this.#changedFrom, this.#messages.length + this.#newMessages.length);
    this.#newMessages.push(added);
    this.#size += sizeOf(added);
    this.#forgetOldest();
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

  /** One with the id of a pending request takes its place. Throws when too many wait already. */
  addRequest(request: WebSessionRequest): void {
    const others = this.requests.filter(({ id }) => id !== request.id);
    if (others.length >= MAX_REQUESTS) throw new Error(`${MAX_REQUESTS} requests wait for an answer already`);
    this.requests = [...others, request];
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

  clearRequests(): void {
    if (this.requests.length === 0) return;
    this.requests = [];
    this.bump();
  }

  fail(message: string): void {
    this.error = message;
    this.setPhase('failed');
  }
}
