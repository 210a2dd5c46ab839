// Shows in the owner's chat that an agent works on his message, and what it has said so far. It all vanishes by itself: the
// answer arrives as an ordinary message.
import { createHash } from 'node:crypto';
import type { Clock } from '@corvask/base/clock.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { TELEGRAM_PLAIN_TEXT_MAX } from '@corvask/connector-protocol/owner-chat.ts';
import type { Api } from 'grammy';
import { clientSignal } from './telegram-chat.ts';
import { remember } from './telegram-form.ts';

export const TELEGRAM_DRAFT_HEARTBEAT_MS = 20_000;
export const TELEGRAM_TYPING_HEARTBEAT_MS = 4000;
const MAX_FINISHED_DRAFTS = 128;

interface Draft {
  id: number;
  /** What the agent has said so far. */
  markdown?: string;
  /** When the draft was last sent; absent when it is to be sent. */
  sentAt?: number | undefined;
  /** Telegram takes no drafts, so the chat only shows that somebody types. */
  typingOnly: boolean;
  /** The last refresh: they follow one another. */
  refreshed: Promise<void>;
  /** Aborted when the draft ends: an answer must not wait for what announces it. */
  end: AbortController;
  cancelHeartbeat?: () => void;
}

export interface TelegramDraftsOptions {
  /** Both fail while nothing can be sent. */
  api: () => Api;
  chatId: () => string;
  clock: Clock;
  warn: (what: string, error: unknown) => void;
  /** A refresh that nobody asked for has failed. */
  failed: (error: unknown) => void;
}

export class TelegramDrafts {
  readonly #options: TelegramDraftsOptions;
  readonly #drafts = new Map<string, Draft>();
  /** Conversations that have their answer: late news about them must open nothing. */
  readonly #finished = new Map<string, true>();

  constructor(options: TelegramDraftsOptions) {
    this.#options = options;
  }

  /** Shows that somebody works, and the text if there is one. */
  async show(conversation: string, markdown?: string): Promise<void> {
    if (this.#finished.has(conversation)) return;
    let draft = this.#drafts.get(conversation);
    if (draft !== undefined && markdown === undefined) return;
    if (draft === undefined) {
      draft = { id: telegramDraftId(conversation), typingOnly: false, refreshed: Promise.resolve(), end: new AbortController() };
      this.#drafts.set(conversation, draft);
    }
    if (markdown !== undefined) Object.assign(draft, { markdown, sentAt: undefined });
    try {
      await this.#refresh(conversation, draft);
    } finally {
      this.#armHeartbeat(conversation, draft);
    }
  }

  /** The conversation has its answer. Settles when nothing more of the draft can arrive. */
  async finish(conversation: string): Promise<void> {
    const draft = this.#drafts.get(conversation);
    this.stop(conversation);
    remember(this.#finished, conversation, true, MAX_FINISHED_DRAFTS);
    await draft?.refreshed.catch(() => undefined);
  }

  /** Shows nothing more for now. */
  stop(conversation: string): void {
    const draft = this.#drafts.get(conversation);
    draft?.cancelHeartbeat?.();
    draft?.end.abort();
    this.#drafts.delete(conversation);
  }

  stopAll(): void {
    for (const conversation of this.#drafts.keys()) this.stop(conversation);
  }

  #isLive = (conversation: string, draft: Draft): boolean => this.#drafts.get(conversation) === draft;

  #refresh(conversation: string, draft: Draft): Promise<void> {
    const before = draft.refreshed;
    draft.refreshed = (async () => {
      await before.catch(() => undefined);
      if (!this.#isLive(conversation, draft)) return;
      await this.#send(draft).catch((error: unknown) => {
        if (!draft.end.signal.aborted) throw error; // else it was called off
      });
    })();
    return draft.refreshed;
  }

  #armHeartbeat(conversation: string, draft: Draft): void {
    draft.cancelHeartbeat?.();
    if (!this.#isLive(conversation, draft)) return;
    draft.cancelHeartbeat = this.#options.clock.after(TELEGRAM_TYPING_HEARTBEAT_MS, () => {
      this.#refresh(conversation, draft)
        .catch(this.#options.failed)
        .finally(() => this.#armHeartbeat(conversation, draft));
    });
  }

  async #send(draft: Draft): Promise<void> {
    const { clock, warn } = this.#options;
    const [api, chatId] = [this.#options.api(), numericChatId(this.#options.chatId())];
    const { id, markdown, end } = draft;
    const signal = clientSignal(end.signal);
    await api.sendChatAction(chatId, 'typing', {}, signal);
    const now = clock.now();
    if (draft.sentAt !== undefined && now - draft.sentAt < TELEGRAM_DRAFT_HEARTBEAT_MS) return;
    draft.sentAt = now;
    if (draft.typingOnly) return;
    try {
      const isRich = markdown !== undefined && (await api.sendRichMessageDraft(chatId, id, { markdown }, {}, signal).catch(() => false));
      if (!isRich) await api.sendMessageDraft(chatId, id, truncate(markdown ?? '', TELEGRAM_PLAIN_TEXT_MAX), {}, signal);
    } catch (error) {
      if (end.signal.aborted) return;
      warn('Telegram live draft fell back to typing', error);
      draft.typingOnly = true;
    }
  }
}

/** The same for each conversation, so that it goes on in the same draft: a positive number of 31 bits. */
export const telegramDraftId = (conversation: string): number =>
  createHash('sha256').update(conversation).digest().readUInt32BE() & 0x7f_ff_ff_ff || 1;

function numericChatId(chatId: string): number {
  const id = Number(chatId);
  if (chatId === '' || !Number.isSafeInteger(id)) throw new Error('Telegram private chat id is invalid');
  return id;
}
