// Pages in a chat: a message with buttons below it, which is changed in place as the owner presses them.
import { addNewest } from '@corvask/base/forget-oldest.ts';
import { truncate } from '@corvask/base/truncate.ts';

export interface TelegramButton {
  text: string;
  /** What a press brings back. */
  data: string;
}

export interface TelegramForm {
  text: string;
  actions: TelegramButton[][];
}

export const TELEGRAM_INBOX_PAGE_HARD_MAX = 3200;
export const TELEGRAM_CALLBACK_DATA_MAX = 64;
export const TELEGRAM_BUTTON_TEXT_MAX = 64;

export function button(text: string, data: string): TelegramButton {
  if (Buffer.byteLength(data) > TELEGRAM_CALLBACK_DATA_MAX) throw new Error('Telegram callback data exceeds 64 bytes');
  return { text: truncate(text, TELEGRAM_BUTTON_TEXT_MAX), data };
}

export const fitPageText = (text: string): string => truncate(text.trimEnd(), TELEGRAM_INBOX_PAGE_HARD_MAX);

/** A page without buttons. */
export const notice = (text: string): TelegramForm => ({ text, actions: [] });

/** The message that shows a page. */
export interface TelegramPage {
  chatId: string;
  messageId: number;
}

export const maxPages = 200;

/** What belongs to each page, of the latest ones; older pages count as expired. */
export class PageMap<T> {
  readonly #values = new Map<string, T>();
  readonly #maxEntries: number;

  constructor(maxEntries: number = maxPages) {
    this.#maxEntries = maxEntries;
  }

  get({ chatId, messageId }: TelegramPage): T | undefined {
    return this.#values.get(`${chatId}:${messageId}`);
  }

  set({ chatId, messageId }: TelegramPage, value: T): void {
    addNewest(this.#values, `${chatId}:${messageId}`, value, this.#maxEntries);
  }

  delete({ chatId, messageId }: TelegramPage): void {
    this.#values.delete(`${chatId}:${messageId}`);
  }
}
