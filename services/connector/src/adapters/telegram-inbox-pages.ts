// The pages on which the owner reads his Inbox, asks for files, and switches the push of new entries. Looking at an entry here
// doesn't mark it as read.
import { errorMessage } from '@corvask/base/error-code.ts';
import { plainInChat } from '@corvask/base/plain-words.ts';
import type { InboxReader } from '#src/core/inbox-store.ts';
import type { ConnectorAdapterContext } from '../core/connector-adapter.ts';
import type { TelegramChat } from './telegram-chat.ts';
import {
  formatTelegramInboxPage,
  formatTelegramSettingsPage,
  TELEGRAM_INBOX_PAGE_SIZE,
  transitionTelegramInbox,
  type TelegramControl,
  type TelegramInboxSession,
} from './telegram-controls.ts';
import { notice, PageMap, type TelegramForm, type TelegramPage } from './telegram-form.ts';

export interface TelegramInboxPagesOptions {
  chat: TelegramChat;
  inbox: InboxReader;
  enqueue: ConnectorAdapterContext['enqueueArtifactRequest'];
  /** Whether new entries are pushed to this chat. */
  push: { isOn: () => boolean; set: (on: boolean) => Promise<void> };
}

/**
 * A press runs in two steps: `transitionTelegramInbox` works out from the page's session what
 * comes next, and `press` carries it out by editing that same message.
 */
export class TelegramInboxPages {
  readonly #options: TelegramInboxPagesOptions;
  /**
   * Kept in memory, for the latest 200 pages. Settings pages have no entry here, and their button
   * works without one.
   */
  readonly #inboxSessions = new PageMap<TelegramInboxSession>();

  constructor(options: TelegramInboxPagesOptions) {
    this.#options = options;
  }

  /** The newest entries that are not read yet, on a new page. */
  async presentInbox(chatId: string): Promise<void> {
    // An empty stack and no `before` mean the newest page; `#list` fills in the entry ids. The
    // session can only be stored after sending, as its key is the id of the sent message.
    const { session, form } = await this.#list({ stack: [], scope: 'unread', entryIds: [] });
    this.#inboxSessions.set(await this.#options.chat.presentForm(chatId, form), session);
  }

  async presentSettings(chatId: string): Promise<void> {
    const { chat, push } = this.#options;
    await chat.presentForm(chatId, formatTelegramSettingsPage(push.isOn()));
  }

  async press(page: TelegramPage, control: TelegramControl): Promise<void> {
    const { chat, inbox, push } = this.#options;
    const next = await transitionTelegramInbox(this.#inboxSessions.get(page), control, (id) => inbox.get(id));
    const tell = (text: string) => chat.editForm(page, notice(text));
    if (next.kind === 'expired') await tell('This Inbox page expired. Send /inbox again.');
    else if (next.kind === 'error') await tell(next.message);
    else if (next.kind === 'settings') {
      // Saved first: if that fails, the page is not edited and goes on showing the old setting.
      await push.set(next.push);
      await chat.editForm(page, formatTelegramSettingsPage(next.push));
    } else if (next.kind === 'show') {
      // `undefined` stands both for "no file was asked for" and for "the request is queued"; in
      // either case the next page is shown. Any string is a reason, and replaces the page.
      const failure = next.request && (await this.#requestFile(next.request));
      if (failure === undefined) await this.#show(page, next);
      else await tell(failure);
    } else await this.#show(page, await this.#list(next.kind === 'list' ? next.session : await this.#turnPage(next.session, next.to)));
  }

  async #show(page: TelegramPage, { session, form }: { session: TelegramInboxSession; form: TelegramForm }): Promise<void> {
    this.#inboxSessions.set(page, session);
    await this.#options.chat.editForm(page, form);
  }

  #readPage = ({ scope, before }: TelegramInboxSession) =>
    this.#options.inbox.read({ limit: TELEGRAM_INBOX_PAGE_SIZE, before, ...(scope === 'unread' && { unread: true }) });

  /**
   * The session keeps the ids in the order shown, because a button carries only an index. A press
   * on the second row thus means the entry the owner saw there, even if newer ones have arrived
   * since.
   */
  async #list(session: TelegramInboxSession): Promise<{ session: TelegramInboxSession; form: TelegramForm }> {
    const { stack, scope, before } = session;
    const { entries, hasMore } = await this.#readPage(session);
    return {
      session: { stack, scope, before, entryIds: entries.map(({ id }) => id) },
      form: formatTelegramInboxPage({ entries, scope, hasOlder: hasMore, hasNewer: stack.length > 0 }),
    };
  }

  /** Entries may have come and gone since the page was shown. */
  async #turnPage(session: TelegramInboxSession, to: 'older' | 'newer'): Promise<TelegramInboxSession> {
    // The stack holds the `before` of each newer page. With reports 1 to 7, "Older" on the first
    // page pushes its falsy `before` and continues before report 3; "Newer" pops it, and `||`
    // makes it `undefined` again.
    const { stack, before = '' } = session;
    if (to === 'newer') return { ...session, stack: stack.slice(0, -1), before: stack.at(-1) || undefined };
    // Read again, so that the boundary is an entry that is on the page now. If none is left, the
    // session stays as it is and the same page is listed anew.
    const oldest = (await this.#readPage(session)).entries.at(-1);
    return oldest === undefined ? session : { ...session, stack: [...stack, before], before: oldest.id };
  }

  /** Gives why the file cannot be asked for. */
  async #requestFile(request: { entryId: string; docIndex: number }): Promise<string | undefined> {
    try {
      await this.#options.enqueue(request);
      return undefined;
    } catch (error) {
      // The fallback keeps the page from ending up blank when no plain words are left of the
      // error.
      return plainInChat(errorMessage(error)) || 'Could not request that file. Try again.';
    }
  }
}
