// What the bot does in a chat by itself or for a press. Every call fails at once while the bot is not connected: nothing is sent later.
import { succeeds } from '@corvask/base/error-code.ts';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import type { Api } from 'grammy';
import type { OwnerLink } from '../core/owner-link.ts';
import type { SendingQueue } from '../core/sending-queue.ts';
import type { TelegramForm, TelegramPage } from './telegram-form.ts';
import { withoutLinkPreview, telegramRefusal } from './telegram-rich-text.ts';

/**
 * Telegram keeps presses for a day, and lets them be answered for some seconds. One that took longer than this is as good as
 * old: the user has gone on, and prices have too. It is less than a turn of `TelegramUpdates`, so that presses count in the
 * order in which they were made.
 */
const PRESS_LIMIT_MS = 4000;

export const latePressText = 'Your press came too late, and nothing was done. Please press again.';

/** For calls of the client, whose types are older than the platform's own signal. */
export const clientSignal = (signal: AbortSignal) => signal as Parameters<Api['getMe']>[0];

/** The connection of the bot, and whom it obeys. */
export interface LinkedTelegram {
  api: Api;
  /** For messages that may wait: when they found no way to Telegram, this shows it. */
  messages: Api;
  owner: OwnerLink;
}

interface Edit {
  abort: AbortController;
  done: Promise<void>;
}

export class TelegramChat {
  readonly #queue: SendingQueue<LinkedTelegram>;
  readonly #clock: Clock;
  /** The last change of each page that has not arrived yet. */
  readonly #edits = new Map<string, Edit>();

  constructor(queue: SendingQueue<LinkedTelegram>, clock: Clock = systemClock) {
    this.#queue = queue;
    this.#clock = clock;
  }

  async reply(chatId: string, text: string): Promise<void> {
    await this.#callNow((api) => api.sendMessage(chatId, text, withoutLinkPreview));
  }

  /** Shows a page in a new message. */
  async presentForm(chatId: string, { text, actions }: TelegramForm): Promise<TelegramPage> {
    const { message_id: messageId } = await this.#callNow((api) =>
      api.sendMessage(chatId, text, { ...withoutLinkPreview, ...toInlineKeyboard(actions) }),
    );
    return { chatId, messageId };
  }

  /** Changes a page. Of several changes the last one holds, also when Telegram makes the bot wait with those before. */
  async editForm(page: TelegramPage, form: TelegramForm): Promise<void> {
    const sessionKey = `${page.chatId}:${page.messageId}`;
    const before = this.#edits.get(sessionKey);
    const abort = new AbortController();
    const done = this.#edit(page, form, abort.signal, before);
    const edit = { abort, done };
    this.#edits.set(sessionKey, edit);
    try {
      await done;
    } finally {
      if (this.#edits.get(sessionKey) === edit) this.#edits.delete(sessionKey);
    }
  }

  async #edit({ chatId, messageId }: TelegramPage, { text, actions }: TelegramForm, signal: AbortSignal, before?: Edit): Promise<void> {
    before?.abort.abort();
    await before?.done.catch(() => undefined);
    if (signal.aborted) return;
    try {
      const options = { ...withoutLinkPreview, ...toInlineKeyboard(actions) };
      await this.#callNow((api) => api.editMessageText(chatId, messageId, text, options, clientSignal(signal)), signal);
    } catch (error) {
      if (signal.aborted || telegramRefusal(error)?.description.includes('not modified')) return;
      throw error;
    }
  }

  /** Answers a press, with a notice if there is something to tell. Never fails: nothing depends on the answer. */
  async acknowledgePress(pressId: string, text?: string): Promise<void> {
    await this.#answer(pressId, text).catch(() => undefined);
  }

  /** Says that a press came too late: in the chat when Telegram takes no answer to it any more. Never fails. */
  async answerLatePress(pressId: string, chatId: string): Promise<void> {
    await this.#answer(pressId, latePressText)
      .catch(() => this.reply(chatId, latePressText))
      .catch(() => undefined);
  }

  /** Answers a press, and gives whether it came in time. One that did not must move nothing, and the chat says so. */
  async acknowledgeInTime(pressId: string, chatId: string): Promise<boolean> {
    const before = this.#clock.now();
    const isAnswered = await succeeds(this.#answer(pressId));
    if (isAnswered && this.#clock.now() - before < PRESS_LIMIT_MS) return true; // the machine may have slept in between
    await this.reply(chatId, latePressText).catch(() => undefined);
    return false;
  }

  async #answer(pressId: string, text?: string): Promise<void> {
    const signal = AbortSignal.timeout(PRESS_LIMIT_MS);
    await this.#callNow((api) => api.answerCallbackQuery(pressId, text === undefined ? {} : { text }, clientSignal(signal)), signal);
  }

  #callNow = <T>(call: (api: Api) => Promise<T>, signal?: AbortSignal): Promise<T> => this.#queue.callNow(({ api }) => call(api), signal);
}

/** The buttons as members of a call. A page that is changed without them loses its buttons. */
const toInlineKeyboard = (actions: TelegramForm['actions']) =>
  actions.length === 0
    ? {}
    : { reply_markup: { inline_keyboard: actions.map((row) => row.map(({ text, data }) => ({ text, callback_data: data }))) } };
