/*
 * Turns what Claude asks over the control channel into requests shown to the owner, and the
 * owner's choices into control responses. A request is held twice under the same id, in the
 * session state for display and in a private map with what the response needs; answering or
 * cancelling removes it from both. Several questions of one request are shown in turn, and Claude
 * gets a single response after the last.
 */
import { isRecord } from '@corvask/base/is-record.ts';
import type { WebSessionRequest } from './web-message.ts';
import type { WebSessionTransportContext } from './web-transport.ts';

type Members = Record<string, unknown>;
type Question = Members & { question: string };

interface PendingRequest {
  /** The id that Claude gave its request, which may hold several questions. */
  claudeId: string;
  /**
   * Goes back to Claude as updatedInput when the use is allowed, for questions with the answers
   * added.
   */
  input: Members;
  /** Helpers wait on when Claude's own turn ends. */
  ofHelper: boolean;
  /** Without an answer so far; the first one is shown. */
  questions: Question[];
  /**
   * Oldest first. Their number also tells which question is shown next.
   */
  answers: readonly (readonly [question: string, answer: string])[];
}

/** What Claude asks the owner: whether it may use a tool, and questions, which come one after another. */
export class ClaudeRequests {
  readonly #context: WebSessionTransportContext;
  /** By the ids of the requests that are shown. */
  readonly #pending = new Map<string, PendingRequest>();

  constructor(context: WebSessionTransportContext) {
    this.#context = context;
  }

  /**
   * Unknown subtypes get an error response at once and never reach the owner. A helper is
   * recognised by a string in agent_id.
   */
  add(claudeId: string, { subtype, tool_name: toolName, input: toolInput, description, agent_id: helper }: Members): void {
    const { state, clock } = this.#context;
    if (subtype !== 'can_use_tool') {
      const error = `Brivora does not handle ${String(subtype)}`;
      this.#send({ subtype: 'error', request_id: claudeId, error }).catch(() => undefined);
      return;
    }
    const input = isRecord(toolInput) ? toolInput : {};
    const name = typeof toolName === 'string' ? toolName : 'tool';
    // Without a usable question the list is empty, and the request is shown as an ordinary
    // permission.
    const questions = name === 'AskUserQuestion' ? questionsIn(input) : [];
    const pending: PendingRequest = { claudeId, input, ofHelper: typeof helper === 'string', questions, answers: [] };
    if (questions.length > 0) {
      this.#showQuestion(pending);
      return;
    }
    const id = `claude-${claudeId}`;
    state.addRequest({
      id,
      kind: 'permission',
      title: name,
      description: typeof description === 'string' && description !== '' ? description : 'Claude wants to use this tool.',
      tool: { name, input },
      options: [
        { id: 'allow', label: 'Allow', tone: 'allow' },
        { id: 'deny', label: 'Deny', tone: 'deny' },
      ],
      createdAt: clock.now(),
    });
    this.#pending.set(id, pending);
  }

  async respond(requestId: string, optionId: string, text: string | undefined): Promise<void> {
    const { state } = this.#context;
    const pending = this.#pending.get(requestId);
    const request = state.requests.find(({ id }) => id === requestId);
    if (pending === undefined || request === undefined) throw new Error(`no pending request ${requestId}`);
    // Checked before anything is removed, so that after a wrong option the request can still be
    // answered.
    if (text === undefined && !request.options.some(({ id }) => id === optionId))
      throw new Error(`option ${optionId} is not offered by request ${requestId}`);
    // Removed before the next question is shown or the response sent, so that a second click finds
    // no pending request.
    this.#pending.delete(requestId);
    state.removeRequest(requestId);

    const { claudeId, input } = pending;
    const [question, ...questions] = pending.questions;
    const answers = question === undefined ? [] : [...pending.answers, [question.question, text ?? optionId] as const];
    if (questions.length > 0) {
      this.#showQuestion({ ...pending, questions, answers });
      return;
    }
    // Keyed by the text of the question, so of two questions with the same text the later answer
    // stays.
    const updatedInput = question === undefined ? input : { ...input, answers: Object.fromEntries(answers) };
    const denied = { behavior: 'deny', message: 'The user declined this tool use in Brivora.' };
    // Only a permission can be denied. For a question, an option labelled “deny” is an answer like
    // any other.
    const response = question === undefined && optionId === 'deny' ? denied : { behavior: 'allow', updatedInput };
    await this.#send({ subtype: 'success', request_id: claudeId, response });
  }

  /** Takes back requests that Claude no longer waits for. */
  cancel(which: (asked: PendingRequest) => boolean): void {
    // A Map allows the current entry to be deleted during the loop; the others are still visited.
    for (const [id, pending] of this.#pending) {
      if (!which(pending)) continue;
      this.#pending.delete(id);
      this.#context.state.removeRequest(id);
    }
  }

  /**
   * Empties the map alone. The state keeps what it shows, but respond then refuses those ids.
   */
  forgetAll(): void {
    this.#pending.clear();
  }

  #showQuestion(pending: PendingRequest): void {
    const { state, clock } = this.#context;
    const { claudeId, questions, answers } = pending;
    const [{ header, question, options } = { question: '' } as Question] = questions;
    // Each question needs an id of its own: for request q the first is claude-q, and with one
    // answer given the next is claude-q-2.
    const id = answers.length === 0 ? `claude-${claudeId}` : `claude-${claudeId}-${answers.length + 1}`;
    this.#pending.set(id, pending);
    state.addRequest({
      id,
      kind: 'question',
      title: typeof header === 'string' && header !== '' ? header : 'Claude has a question',
      description: question,
      options: optionsIn(options),
      allowText: true,
      createdAt: clock.now(),
    });
  }

  #send(response: Members): Promise<void> {
    return this.#context.channel.send({ type: 'control_response', response });
  }
}

/**
 * Entries without a text to ask are not shown, but they stay in the input that goes back.
 */
const questionsIn = ({ questions }: Members): Question[] =>
  (Array.isArray(questions) ? questions : []).filter(isRecord).filter((entry): entry is Question => typeof entry['question'] === 'string');

const optionsIn = (options: unknown): WebSessionRequest['options'] =>
  (Array.isArray(options) ? options : []).filter(isRecord).flatMap(({ label }) => {
    // The label doubles as the id, so the optionId that respond gets is already the answer for
    // Claude.
    return typeof label === 'string' ? [{ id: label, label, tone: 'neutral' as const }] : [];
  });
