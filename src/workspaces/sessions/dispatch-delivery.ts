import { hash } from 'node:crypto';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorText } from '@corvask/base/error-code.ts';
import { wasNeverSent } from '@corvask/base/never-sent.ts';
import { meaningOf, plainInChat } from '@corvask/base/plain-words.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { ConnectorRefusedError, type ConnectorClient } from '@corvask/connector-protocol/connector-client.ts';
import { CUT_OFF_STATUS } from '@corvask/connector-protocol/connector-service.ts';
import { endsTurn, OWNER_CHAT_TEXT_MAX, type OwnerChatMessage, type OwnerChatPhase } from '@corvask/connector-protocol/owner-chat.ts';
import { quoted } from '@corvask/uta-protocol/one-line.ts';
import type { StructuredLogger } from '#src/core/logger.ts';
import { endedWell, endedWithRuntime, mayHaveActed, wasIdle } from '../headless/run-failure.ts';
import type { HeadlessTurnProgress } from '../headless/run-progress.ts';
import type { HeadlessTaskRecord, HeadlessTaskRegistry, TerminalDelivery } from '../headless/task-registry.ts';
import { isStoppedByOwner } from '../issues/issue-runs.ts';

/** How long a chat shows that an agent is working, unless the message is renewed. */
const ACTIVITY_LEASE_MS = 60_000;
export const DELIVERY_RECONCILE_MS = 20_000;
const RECOVERED_AT_ONCE = 32;
/** For so long an answer without a way to its chat waits here, where it outlives every process. Then the chat service waits for the way. */
const CHAT_WAIT_MS = 10 * 60_000;

export interface DispatchDeliveryOptions {
  tasks: Pick<HeadlessTaskRegistry, 'get' | 'each' | 'undelivered' | 'setTerminalDelivery'>;
  connector: Pick<ConnectorClient, 'sendOwnerMessage'>;
  log: Pick<StructuredLogger, 'warn'>;
  clock?: Pick<Clock, 'now'>;
}

/**
 * Shows the owner in his chat that an agent works for him there, what it says on the way, and its answer. Where it is unknown whether an
 * answer has arrived it is sent again, with the same id, by which the chat service knows it as long as that runs.
 */
export class DispatchDelivery {
  readonly #tasks: DispatchDeliveryOptions['tasks'];
  readonly #connector: DispatchDeliveryOptions['connector'];
  readonly #log: DispatchDeliveryOptions['log'];
  readonly #clock: Pick<Clock, 'now'>;
  /** Runs of this runtime whose end hasn't been sent to the chat yet, by task id, with the ids of the messages already sent. */
  readonly #sentMessageIds = new Map<string, Set<string>>();
  /** Task ids of runs whose last message is being sent. */
  readonly #ending = new Set<string>();
  #recoverFrom = 0;

  constructor({ tasks, connector, log, clock = systemClock }: DispatchDeliveryOptions) {
    this.#tasks = tasks;
    this.#connector = connector;
    this.#log = log;
    this.#clock = clock;
  }

  /** The agent is at work. `again` tells that it still is. */
  async sendActivity(task: HeadlessTaskRecord, { again = false } = {}): Promise<void> {
    if (task.status !== 'running' || task.terminalDelivery !== undefined) return;
    if (!this.#sentMessageIds.has(task.taskId)) this.#sentMessageIds.set(task.taskId, new Set());
    const suffix = again ? `-${Math.floor(this.#clock.now() / DELIVERY_RECONCILE_MS)}` : '';
    const message = dispatchMessage(task, 'accepted', { suffix });
    if (message !== undefined) await this.#send(message, 'dispatch.delivery_activity_failed');
  }

  /** What the agent has said before it went on with something else. */
  async sendProgress(task: HeadlessTaskRecord, progress: HeadlessTurnProgress): Promise<void> {
    if (task.status !== 'running' || task.terminalDelivery !== undefined) return;
    for (const text of sealedProgressTexts(progress)) {
      const sent = this.#sentMessageIds.get(task.taskId);
      const message = dispatchMessage(task, 'progress', { text, id: deskProgressMessageId(task.taskId, text) });
      if (message === undefined || sent?.has(message.id)) continue;
      if (await this.#send(message, 'dispatch.delivery_progress_failed')) sent?.add(message.id);
    }
  }

  /** To be called once the run is over; another call does nothing. */
  async sendResult({ taskId }: Pick<HeadlessTaskRecord, 'taskId'>, text?: string | null): Promise<void> {
    this.#sentMessageIds.delete(taskId);
    const task = this.#tasks.get(taskId);
    if (task === null || task.status === 'running' || task.terminalDelivery !== undefined) return;
    const answer = text?.trim() || (task.communication?.delivery?.source === 'conversation' ? missingAnswerText(task) : undefined);
    const message =
      task.status === 'done' || this.#isKnown(task)
        ? dispatchMessage(task, 'final', { text: task.status === 'done' ? answer : undefined })
        : dispatchMessage(task, 'failed', { text: failureText(task) });
    if (message !== undefined) await this.#end(task, message);
  }

  /** The schedule has met again what the owner was told of after the run before. A plan can be used up for days. */
  #isKnown({ trigger, parentTaskId = '', error = '' }: HeadlessTaskRecord): boolean {
    const before = this.#tasks.get(parentTaskId);
    if (trigger?.fire !== 'schedule' || before === null || before.status === 'done') return false;
    const { terminalDelivery: told } = before;
    return told !== undefined && told.state !== 'closed' && meaningOf(before.error ?? '') === meaningOf(error);
  }

  /** To be called every `DELIVERY_RECONCILE_MS`, one at a time: renews what chats show of running turns, and ends what was left open. */
  async reconcile(): Promise<void> {
    const undelivered = this.#tasks.undelivered();
    const begin = this.#recoverFrom % Math.max(1, undelivered.length);
    const batch = [...undelivered.slice(begin), ...undelivered.slice(0, begin)].slice(0, RECOVERED_AT_ONCE);
    this.#recoverFrom = begin + batch.length;
    const running = [...this.#tasks.each({ status: 'running' })].filter(({ communication }) => communication?.delivery !== undefined);
    await Promise.all([...running.map((task) => this.sendActivity(task, { again: true })), ...batch.map((task) => this.#recover(task))]);
  }

  async #recover(task: HeadlessTaskRecord): Promise<void> {
    const { taskId, terminalDelivery: ended } = task;
    if (this.#ending.has(taskId) || this.#sentMessageIds.has(taskId)) return;
    if (ended === undefined) await this.sendResult(task);
    else await this.#end(task, ended.message as OwnerChatMessage);
  }

  async #end({ taskId, finishedAt = 0 }: HeadlessTaskRecord, message: OwnerChatMessage): Promise<void> {
    if (this.#ending.has(taskId)) return;
    this.#ending.add(taskId);
    try {
      await this.#tasks.setTerminalDelivery(taskId, { message, state: 'pending' });
      await this.#connector.sendOwnerMessage(message, { isKeptByRuntime: this.#clock.now() - finishedAt < CHAT_WAIT_MS });
      await this.#tasks.setTerminalDelivery(taskId, { message, state: 'accepted' });
    } catch (error) {
      this.#log.warn('dispatch.delivery_terminal_uncertain', { taskId, error: errorText(error) });
      await this.#tasks.setTerminalDelivery(taskId, { message, state: deliveryStateAfter(error), error: errorText(error) });
    } finally {
      this.#ending.delete(taskId);
    }
  }

  /** False when the message may be sent again; true when it was sent, or refused for good. */
  async #send(message: OwnerChatMessage, failure: string): Promise<boolean> {
    try {
      await this.#connector.sendOwnerMessage(message);
      return true;
    } catch (error) {
      this.#log.warn(failure, { taskId: message.conversationId, error: errorText(error) });
      return error instanceof ConnectorRefusedError;
    }
  }
}

/** What became of a turn that has not ended well, and what the owner can do. */
export function failureText(task: HeadlessTaskRecord): string {
  const wasAsked = task.trigger?.fire !== 'schedule';
  const again = wasAsked ? 'ask again' : 'it tries again by itself';
  const reason = endedWithRuntime(task)
    ? `Brivora was restarted. ${wasAsked ? 'Ask again for the rest' : 'It tries again by itself'}`
    : plainInChat(task.error ?? task.status, { again });
  // Whoever only reads that it failed asks for the same again, and sells twice.
  const failed = mayHaveActed(task)
    ? 'The Agent may have done a part of this, such as an order, and could not complete it'
    : 'The Agent could not complete this reply';
  return `${wasAsked ? failed : 'The Agent was to look for news, and could not'}: ${reason.replace(/[^.?!]$/, '$&.')}`;
}

/** What to tell the owner, who may have left the page on which he wrote these words. Nothing where he is told in a chat, or has stopped it himself. */
export function failedWordsText(task: HeadlessTaskRecord, words: string): string | undefined {
  const { communication } = task;
  const isTold = communication?.origin.kind !== 'human' || communication.delivery !== undefined;
  if (endedWell(task) || isTold || isStoppedByOwner(task)) return undefined;
  return `You wrote: ${quoted(truncate(words, 200))}. ${wasIdle(task) ? idleText : failureText(task)}`;
}

export const idleText = 'The Agent has ended, and neither said nor did anything. Ask again if this still counts.';

/** The owner has asked and waits. A runtime that died between the end of a run and its delivery has left the beginning of the answer. */
function missingAnswerText({ output }: HeadlessTaskRecord): string {
  if (!output?.hasAssistantReply) return 'The Agent has finished, and gave no answer.';
  return `${output.assistantPreview ?? ''}\n\n(Brivora was restarted. If this ends early, the whole answer is at this chat's Issue.)`.trim();
}

function deliveryStateAfter(error: unknown): TerminalDelivery['state'] {
  if (error instanceof ConnectorRefusedError) return error.status === CUT_OFF_STATUS ? 'pending' : 'closed';
  return wasNeverSent(error) ? 'pending' : 'uncertain';
}

/** Undefined for a turn that no chat carries. */
function dispatchMessage(
  { taskId, communication }: HeadlessTaskRecord,
  phase: OwnerChatPhase,
  { id, suffix = '', text }: { id?: string; suffix?: string; text?: string | null | undefined },
): OwnerChatMessage | undefined {
  if (communication?.delivery === undefined) return undefined;
  const { connectorId, contentWorkspaceId, source } = communication.delivery;
  const messageText = text?.trim().slice(0, OWNER_CHAT_TEXT_MAX);
  return {
    id: id ?? `turn-${taskId}-${phase}${suffix}`,
    adapterId: connectorId,
    conversationId: taskId,
    phase,
    workspaceId: contentWorkspaceId,
    source,
    ...(messageText && { text: messageText }),
    ...(!endsTurn({ phase }) && { activityLeaseMs: ACTIVITY_LEASE_MS }),
  };
}

/** The finished texts of a turn: those that are followed by something other than text. */
export const sealedProgressTexts = ({ blocks }: Pick<HeadlessTurnProgress, 'blocks'>): string[] =>
  blocks.flatMap((block, index) => {
    const next = blocks[index + 1];
    const text = block.type === 'text' && next !== undefined && next.type !== 'text' && block.text.trim().slice(0, OWNER_CHAT_TEXT_MAX);
    return text ? [text] : [];
  });

/** The id depends only on the turn and the text: the desk and the delivery may both send it, and the chat shows it once. */
export const deskProgressMessageId = (scopeId: string, text: string): string =>
  `desk-progress-${scopeId}-${hash('sha256', text, 'base64url').slice(0, 12)}`;
