// The turns of agents that the owner talks to, as they reach his chat: each event once, those of a conversation in order.
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { forgetOldest } from '@corvask/base/forget-oldest.ts';
import { WriteQueue } from '@corvask/base/write-queue.ts';
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import { parseContentReferences, parseMarketReference, type ContentReference } from '@corvask/connector-protocol/content-references.ts';
import type { ConnectorDeliveryReceipt } from '@corvask/connector-protocol/delivery-receipt.ts';
import { endsTurn, type OwnerChatMessage } from '@corvask/connector-protocol/owner-chat.ts';
import type { AdapterHost } from './adapter-host.ts';
import { replyMedia } from './attachment-content.ts';
import { runRecorded } from './delivery-journal.ts';
import { fileEvidence, type ConnectorIORecorder } from './io-journal.ts';
import type { MissedMessages } from './missed-messages.ts';
import { replyParts, type ReferencedContent, type ReplyPart } from './reply-parts.ts';

/** Where the content of answers comes from. What is absent stays a reference in the text. */
export interface ReplyContent {
  readWorkspaceFile?: ((workspaceId: string, path: string) => Promise<ConnectorAttachment>) | undefined;
  renderMarket?: ((reference: string) => Promise<ConnectorAttachment>) | undefined;
}

export interface OwnerChatOptions extends ReplyContent {
  host: AdapterHost;
  recorder: ConnectorIORecorder;
  missed: MissedMessages;
  clock: Clock;
}

const maxDeliveries = 1000;
const maxConversations = 2000;
const maxPaths = 20;
const maxAttachments = 5;
/** An answer does not wait longer for what it refers to. */
const contentLimitMs = 20_000;

interface Conversation {
  queue: WriteQueue;
  /** What agents have said on the way and is not sent yet. */
  unsent: OwnerChatMessage[];
  /** The last answer has come. */
  hasEnded: boolean;
  /** Cancels the timer that ends its sign of activity. */
  cancelLease?: () => void;
}

export function createOwnerChatDelivery({ host, recorder, missed, clock, readWorkspaceFile, renderMarket }: OwnerChatOptions) {
  /** By event, oldest first. */
  const deliveries = new Map<string, Promise<void>>();
  /** By connector and id, oldest first. */
  const conversations = new Map<string, Conversation>();
  const conversationOf = ({ adapterId, conversationId }: OwnerChatMessage): Conversation => {
    const key = JSON.stringify([adapterId, conversationId]);
    const conversation = conversations.get(key) ?? { queue: new WriteQueue(), unsent: [], hasEnded: false };
    conversations.set(key, conversation);
    forgetOldest(conversations, maxConversations);
    return conversation;
  };

  /** Never fails: an answer must be sent even when the sign of activity can't be ended. */
  const stopActivity = async ({ adapterId, conversationId }: OwnerChatMessage): Promise<void> => {
    await host.callAdapter(adapterId, async (adapter) => adapter.stopOwnerActivity?.(conversationId)).catch(() => undefined);
  };
  const recordFailure = ({ id: correlationId, adapterId }: OwnerChatMessage, payload: Record<string, unknown>) =>
    recorder.record({ correlationId, connectorId: adapterId, direction: 'outbound', stage: 'delivery.failed', payload });

  const lendActivity = (event: OwnerChatMessage, conversation: Conversation, ms: number) => {
    conversation.cancelLease = clock.after(ms, () => {
      void stopActivity(event);
      const { conversationId } = event;
      void recordFailure(event, { kind: 'owner-chat-activity', conversationId, reason: 'activity-lease-expired' });
    });
  };

  const contentOf = async (event: OwnerChatMessage, references: readonly ContentReference[]) => {
    const content = new Map<string, ConnectorAttachment | 'unavailable'>();
    const { workspaceId } = event;
    const deadline = clock.elapsed() + contentLimitMs;
    let attachments = 0;
    for (const path of [...new Set(references.map((reference) => reference.path))].slice(0, maxPaths)) {
      if (attachments === maxAttachments || clock.elapsed() > deadline) break;
      const isChart = parseMarketReference(path) !== undefined;
      try {
        if (isChart && renderMarket !== undefined) content.set(path, await renderMarket(path));
        else if (!isChart && workspaceId !== undefined && readWorkspaceFile !== undefined) {
          content.set(path, await readWorkspaceFile(workspaceId, path));
        } else continue;
        attachments += 1;
      } catch {
        if (!isChart) continue;
        content.set(path, 'unavailable');
        await recordFailure(event, { kind: 'market-chart', path, reason: 'render-unavailable' });
      }
    }
    return content;
  };

  const sendPart = async (event: OwnerChatMessage, part: ReplyPart): Promise<void> => {
    const { id: correlationId, adapterId } = event;
    const sendText = (text: string) => host.callAdapter(adapterId, (adapter) => adapter.sendOwnerText(text, 'answer'));
    if ('text' in part) return sendText(part.text);
    const { path, attachment } = part;
    const presentation = replyMedia(path);
    try {
      await host.callAdapter(adapterId, async (adapter) => adapter.sendOwnerFile?.(attachment, presentation, 'answer'));
    } catch {
      await recordFailure(event, { kind: 'reply-file', path, reason: 'upload-failed' });
      return sendText(`Could not send file: ${path}. Upload failed; please try again.`);
    }
    const payload = { kind: 'reply-file', presentation, ...fileEvidence(attachment) };
    return recorder.record({ correlationId, connectorId: adapterId, direction: 'outbound', stage: 'delivery.succeeded', payload });
  };

  const deliverOwnerChat = async (event: OwnerChatMessage): Promise<void> => {
    const { id: correlationId, adapterId, conversationId, phase, source } = event;
    const text = (event.text ?? '').toWellFormed(); // platforms refuse half a character, and with it all the rest
    const adapter = host.adapter(adapterId);
    const outcome = { kind: 'owner-chat', phase, conversationId };
    const attempt = { ...outcome, textLength: text.length };
    await runRecorded(recorder, { correlationId, connectorId: adapterId, stage: 'delivery', attempt, outcome }, async () => {
      const { references, silent: noReply } = parseContentReferences(text);
      const silent = source === 'automation' && noReply;
      const withContent = !silent && phase === 'final' && adapter.sendOwnerFile !== undefined;
      const content: ReferencedContent = withContent ? await contentOf(event, references) : new Map();
      const parts = silent ? [] : replyParts(text, references, content);
      const lead = parts[0] !== undefined && 'text' in parts[0] ? parts[0].text : undefined;
      if (lead !== undefined) parts.shift();
      if (!silent || phase !== 'progress') {
        const { text: _, ...wordless } = event;
        const leadEvent = lead === undefined ? wordless : { ...event, text: lead };
        await host.callAdapter(adapterId, async (target) => {
          if (target.sendOwnerChat !== undefined) await target.sendOwnerChat(leadEvent);
          else if (phase !== 'accepted' && lead !== undefined) await target.sendOwnerText(lead, phase === 'progress' ? 'now' : 'answer');
        });
      }
      for (const part of parts) await sendPart(event, part);
    });
  };

  /**
   * The answer has come, and waits for nothing. Where progress is no draft that the answer replaces, all of it goes out as one message
   * before.
   */
  const sendLastProgress = async (event: OwnerChatMessage, unsent: OwnerChatMessage[]): Promise<void> => {
    const hasDrafts = host.adapter(event.adapterId).sendOwnerChat !== undefined;
    const texts = unsent.splice(0).flatMap(({ text }) => text ?? []);
    if (!hasDrafts && texts.length > 0) await deliverOwnerChat({ ...event, phase: 'progress', text: texts.join('\n\n') });
  };

  const handle = async (event: OwnerChatMessage, conversation: Conversation): Promise<void> => {
    const { activityLeaseMs } = event;
    const { unsent } = conversation;
    if (host.stopped) throw new Error('the service is stopping');
    if (!endsTurn(event) && conversation.hasEnded) {
      await sendLastProgress(event, unsent);
      return;
    }
    if (unsent[0] === event) unsent.shift();
    conversation.cancelLease?.();
    if (endsTurn(event)) await stopActivity(event);
    else if (activityLeaseMs !== undefined) lendActivity(event, conversation, activityLeaseMs);
    await deliverOwnerChat(event);
  };

  const isWanted = (event: OwnerChatMessage, conversation: Conversation): boolean => {
    // A runtime that does not know whether the last answer has arrived may only close the turn, without a text.
    if (conversation.hasEnded) return endsTurn(event) && event.text === undefined;
    conversation.hasEnded = endsTurn(event);
    return true;
  };

  /** Settles once the event is handled. The same event is handled once: asked again, it gives the outcome of the first time. */
  const send = (event: OwnerChatMessage): Promise<void> => {
    const key = JSON.stringify([event.adapterId, event.id, event.phase]);
    const earlierDelivery = deliveries.get(key);
    if (earlierDelivery !== undefined) return earlierDelivery;
    const conversation = conversationOf(event);
    const isAdmitted = isWanted(event, conversation);
    if (isAdmitted && event.phase === 'progress') conversation.unsent.push(event);
    const delivery = conversation.queue
      .run(() => (isAdmitted ? handle(event, conversation) : undefined))
      .finally(() => forgetOldest(deliveries, maxDeliveries));
    deliveries.set(key, delivery);
    return delivery;
  };

  return {
    send,

    /** Accepts an event. A failure to deliver it is only logged and journaled. */
    enqueueOwnerChat(event: OwnerChatMessage): ConnectorDeliveryReceipt {
      const sending = send(event);
      if (endsTurn(event)) void missed.follow(event.adapterId, event.id, sending);
      sending.catch((error: unknown) => {
        console.error(`[connector] ${event.adapterId} owner-chat delivery failed: ${errorMessage(error)}`);
      });
      return { accepted: true, deliveryId: event.id };
    },

    stop(): void {
      for (const { cancelLease } of conversations.values()) cancelLease?.();
    },
  };
}
