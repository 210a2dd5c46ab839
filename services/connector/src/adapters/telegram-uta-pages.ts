// The pages on which the owner decides about trades. What they show, and what becomes of a decision, comes from the runtime some
// seconds after it was asked.
import type { Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { addNewest } from '@corvask/base/forget-oldest.ts';
import { plainInChat } from '@corvask/base/plain-words.ts';
import type { ConnectorUtaFailure, ConnectorUtaPresentation, UtaRequestFields } from '@corvask/connector-protocol/uta-review.ts';
import type { ConnectorAdapterContext } from '../core/connector-adapter.ts';
import type { TelegramChat } from './telegram-chat.ts';
import { maxPages, notice, PageMap, type TelegramForm, type TelegramPage } from './telegram-form.ts';
import { telegramRefusal } from './telegram-rich-text.ts';
import { answeredPage, loadingReview, transitionTelegramUta, type TelegramUtaControl, type TelegramUtaSession } from './telegram-uta.ts';

export interface TelegramUtaPagesOptions {
  chat: TelegramChat;
  clock: Clock;
  enqueue: ConnectorAdapterContext['enqueueUtaRequest'];
  sendOwnerText: (text: string) => Promise<void>;
  warn: (what: string, error: unknown) => void;
}

export class TelegramUtaPages {
  readonly #options: TelegramUtaPagesOptions;
  readonly #utaSessions = new PageMap<TelegramUtaSession>();
  /** The pages that wait for an answer, by request. */
  readonly #utaPending = new Map<string, TelegramPage>();

  constructor(options: TelegramUtaPagesOptions) {
    this.#options = options;
  }

  /** A new page, which shows the accounts once the runtime has answered. */
  async presentUtaCommand(chatId: string): Promise<void> {
    const { session, form, request } = loadingReview();
    const page = await this.#options.chat.presentForm(chatId, form);
    this.#utaSessions.set(page, session);
    await this.#sendRequest(page, request, 'Could not request the UTA review. Try again.');
  }

  async handleUtaControl(page: TelegramPage, control: TelegramUtaControl): Promise<void> {
    const { chat, clock, warn } = this.#options;
    const next = transitionTelegramUta(this.#utaSessions.get(page), control, clock.now());
    if (next.kind === 'ignored') return;
    if (next.kind === 'expired') {
      await chat.editForm(page, notice('This UTA page expired. Send /uta again.'));
      return;
    }
    this.#utaSessions.set(page, next.session); // before anything is waited for: a second press must find the page changed
    if (next.request === undefined) await chat.editForm(page, next.form);
    else if (await this.#sendRequest(page, next.request, 'Could not send that UTA request. Try again.')) {
      // The request is on its way, whether the page can say so or not.
      await chat.editForm(page, next.form).catch((error: unknown) => warn('a UTA page does not show that it waits', error));
    }
  }

  async present(answer: ConnectorUtaPresentation): Promise<void> {
    const page = this.#utaPending.get(answer.requestId);
    const { form, session } = answeredPage(page && this.#utaSessions.get(page), answer);
    await this.#answer(answer.requestId, form, session);
  }

  async fail({ requestId, message }: ConnectorUtaFailure): Promise<void> {
    await this.#answer(requestId, notice(message));
  }

  /** Whether the request is on its way; else the page says why not. */
  async #sendRequest(page: TelegramPage, request: UtaRequestFields, failure: string): Promise<boolean> {
    const { chat, enqueue } = this.#options;
    try {
      addNewest(this.#utaPending, await enqueue(request), page, maxPages);
      return true;
    } catch (error) {
      await chat.editForm(page, notice(plainInChat(errorMessage(error)) || failure));
      return false;
    }
  }

  async #answer(requestId: string, form: TelegramForm, session?: TelegramUtaSession): Promise<void> {
    const { chat, sendOwnerText } = this.#options;
    const page = this.#utaPending.get(requestId);
    if (page === undefined) {
      await sendOwnerText(form.text);
      return;
    }
    if (session !== undefined) this.#utaSessions.set(page, session);
    try {
      await chat.editForm(page, form);
    } catch (error) {
      // The owner may have deleted the page, but must learn the result: it comes on a new page.
      if (telegramRefusal(error) === undefined) throw error;
      this.#utaSessions.delete(page);
      const fresh = await chat.presentForm(page.chatId, form);
      if (session !== undefined) this.#utaSessions.set(fresh, session);
    }
    this.#utaPending.delete(requestId); // until then the runtime may try again
  }
}
