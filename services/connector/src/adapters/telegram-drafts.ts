// Shows in the owner's chat that an agent works on his message, and what it has said so far. It all vanishes by itself: the
// answer arrives as an ordinary message.
import { createHash } from 'node:crypto';
import { pause, type Clock } from '@corvask/base/clock.ts';
import { addNewest } from '@corvask/base/forget-oldest.ts';
import { truncate } from '@corvask/base/truncate.ts';
import { TELEGRAM_PLAIN_TEXT_MAX } from '@corvask/connector-protocol/owner-chat.ts';
import type { Api } from 'grammy';
import { toRichMessage } from './telegram-blocks.ts';
import { clientSignal } from './telegram-chat.ts';
import { telegramRetryDelay } from './telegram-rich-text.ts';

export const TELEGRAM_DRAFT_HEARTBEAT_MS = 20_000;
export const TELEGRAM_TYPING_HEARTBEAT_MS = 4000;
const MAX_FINISHED_DRAFTS = 128;

interface TelegramDraftSession {
  id: number;
  /** What the agent has said so far. */
  markdown: string | undefined;
  /** When the draft was last sent; absent when it is to be sent. */
  sentAt?: number | undefined;
  /** Telegram has refused a draft, so the chat only shows "typing". */
  typingOnly: boolean;
  /** Aborted when there is new text to show. */
  textChanged: AbortController;
  /** Aborted when the draft ends: an answer must not wait for what announces it. */
  end: AbortController;
  /** Settles soon after the end. */
  settled: Promise<void>;
}

export interface TelegramDraftsOptions {
  /** Both fail while nothing can be sent. */
  api: () => Api;
  chatId: () => string;
  clock: Clock;
  warn: (what: string, error: unknown) => void;
  /** Called when a sign of activity could not be sent, other than for its rate limit. */
  failed: (error: unknown) => void;
}

/** Drafts are only a sign of activity: no caller waits for them, and a failed one is not repeated at once. */
export class TelegramDrafts {
  readonly #options: TelegramDraftsOptions;
  readonly #drafts = new Map<string, TelegramDraftSession>();
  /** Conversations that have their answer: late events must not open a new draft. */
  readonly #finishedDrafts = new Map<string, true>();

  constructor(options: TelegramDraftsOptions) {
    this.#options = options;
  }

  /** Shows that the agent works, and its text if there is one. */
  show(conversation: string, markdown?: string): void {
    if (this.#finishedDrafts.has(conversation)) return;
    const current = this.#drafts.get(conversation);
    if (current === undefined) {
      const draft: TelegramDraftSession = {
        id: telegramDraftId(conversation),
        markdown,
        typingOnly: false,
        textChanged: new AbortController(),
        end: new AbortController(),
        settled: Promise.resolve(),
      };
      this.#drafts.set(conversation, draft);
      draft.settled = this.#show(draft);
    } else if (markdown !== undefined) {
      Object.assign(current, { markdown, sentAt: undefined });
      current.textChanged.abort();
    }
  }

  /** The conversation has its answer. Settles when nothing more of the draft can arrive. */
  async finishDraft(conversation: string): Promise<void> {
    const draft = this.#drafts.get(conversation);
    this.stopDraft(conversation);
    addNewest(this.#finishedDrafts, conversation, true, MAX_FINISHED_DRAFTS);
    await draft?.settled;
  }

  /** Shows nothing more for now. */
  stopDraft(conversation: string): void {
    const draft = this.#drafts.get(conversation);
    draft?.end.abort();
    this.#drafts.delete(conversation);
  }

  stopAllDrafts(): void {
    for (const conversation of this.#drafts.keys()) this.stopDraft(conversation);
  }

  /** Goes on until the draft ends. After a rate limit only the latest text is shown. */
  async #show(draft: TelegramDraftSession): Promise<void> {
    const { clock, failed } = this.#options;
    const { signal } = draft.end;
    while (!signal.aborted) {
      draft.textChanged = new AbortController();
      try {
        await this.#refreshDraft(draft);
        await pause(TELEGRAM_TYPING_HEARTBEAT_MS, clock, AbortSignal.any([signal, draft.textChanged.signal]));
      } catch (error) {
        if (signal.aborted) return;
        const waitMs = telegramRetryDelay(error);
        if (waitMs === undefined) failed(error);
        await pause(waitMs ?? TELEGRAM_TYPING_HEARTBEAT_MS, clock, signal);
      }
    }
  }

  async #refreshDraft(draft: TelegramDraftSession): Promise<void> {
    const { clock, warn } = this.#options;
    const [api, chatId] = [this.#options.api(), telegramNumericChatId(this.#options.chatId())];
    const { id, markdown, end } = draft;
    const signal = clientSignal(end.signal);
    await api.sendChatAction(chatId, 'typing', {}, signal);
    const now = clock.now();
    if (draft.typingOnly || (draft.sentAt !== undefined && now - draft.sentAt < TELEGRAM_DRAFT_HEARTBEAT_MS)) return;
    try {
      if (markdown === undefined || !(await this.#sendRich(draft, markdown, chatId))) {
        await api.sendMessageDraft(chatId, id, truncate(markdown ?? '', TELEGRAM_PLAIN_TEXT_MAX), {}, signal);
      }
      if (draft.markdown === markdown) draft.sentAt = now;
    } catch (error) {
      if (end.signal.aborted || telegramRetryDelay(error) !== undefined) throw error;
      warn('Telegram live draft fell back to typing', error);
      draft.typingOnly = true;
    }
  }

  async #sendRich({ id, end }: TelegramDraftSession, markdown: string, chatId: number): Promise<boolean> {
    try {
      return await this.#options.api().sendRichMessageDraft(chatId, id, toRichMessage(markdown), {}, clientSignal(end.signal));
    } catch (error) {
      if (telegramRetryDelay(error) !== undefined) throw error;
      return false;
    }
  }
}

/** The same for each conversation, so that it goes on in the same draft: a positive number of 31 bits. */
export const telegramDraftId = (conversation: string): number =>
  createHash('sha256').update(conversation).digest().readUInt32BE() & 0x7f_ff_ff_ff || 1;

function telegramNumericChatId(chatId: string): number {
  const id = Number(chatId);
  if (chatId === '' || !Number.isSafeInteger(id)) throw new Error('Telegram private chat id is invalid');
  return id;
}
