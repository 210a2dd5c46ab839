import type { InputRichMessage } from 'grammy/types';
import { ChatPlatform, textField, type PlatformCall } from './chat-platform.ts';
import { readMarkdownV2, readPlain, readRichMessage, type ShownText } from './telegram-text.ts';

interface TelegramMessage {
  id: number;
  chat: string;
  /** As a reader sees it. For a file its kind, its name and what stands below it. */
  text: string;
  /** How the text was to be read. */
  format: 'plain' | 'MarkdownV2' | 'rich';
  /** Those below the message. */
  buttons: { text: string; data: string }[][];
  /** What the buttons within the text bring back. */
  textButtons: string[];
  /** Whether the first address in the text is shown with a picture and a title of its page. */
  hasPreview: boolean;
}

/** The methods that Telegram lets a bot call only so often in one chat. */
const pacedMethods = /^(send(?!ChatAction|\w*Draft)|editMessageText)/;

/** The chat of an action: the private chat of its user when no group is named. */
interface Place {
  group?: string;
}

interface Press extends Place {
  /** Pressed so long ago that the platform takes no answer to it any more. */
  isTooOld?: boolean;
  /** The message that the platform names, when it is another one than the one pressed; null for none. */
  reportedMessage?: Pick<TelegramMessage, 'id' | 'chat'> | null;
}

const isGroup = (chat: string): boolean => chat.startsWith('-');
const chatRecord = (chat: string) => ({ id: Number(chat), type: isGroup(chat) ? 'group' : 'private' });
const userRecord = (id: string) => ({ id: Number(id), is_bot: false, first_name: `User ${id}` });
const ok = (result: unknown) => ({ ok: true, result });
const refusal = (code: number, description: string, parameters?: object) =>
  Response.json({ ok: false, error_code: code, description, parameters }, { status: code });
const badRequest = (reason: string) => refusal(400, `Bad Request: ${reason}`);

/** Telegram's Bot API as one bot sees it, with the people who talk to that bot. */
export class Telegram extends ChatPlatform {
  override readonly hosts = /^api\.telegram\.org$/;
  /** The messages of the bot that have not been deleted, oldest first. */
  readonly messages: TelegramMessage[] = [];
  /**
   * Its document: no more than one message a second in a chat; short bursts pass, and then come refusals. How long a burst may be
   * is a guess.
   */
  protected override readonly pace = { burst: 10, everyMs: 1000 };
  /** What each draft shows, by its id, and how often the chat has shown "typing". */
  readonly drafts = new Map<number, string>();
  typingCount = 0;
  /** Whether it knows messages in rich text. */
  knowsRichText = true;
  /** Whether it knows drafts. */
  knowsDrafts = true;
  /** For how many seconds the platform refuses drafts and "typing"; messages still pass. */
  draftRetryAfterSeconds = 0;

  #updates: { update_id: number }[] = [];
  /** The kinds of updates that the bot has asked for last. */
  #wantedKinds: readonly string[] = ['message', 'callback_query'];
  readonly #handled = new Map<number, () => void>();
  /** What the bot said to a press; a press that is too old is not here. */
  readonly #presses = new Map<string, string | undefined>();
  #lastId = 1000;
  /** Ends the request for updates that is open. */
  #poll: ((conflict: boolean) => void) | undefined;

  /** What the private chat with a user shows. */
  chatWith(userId: string): TelegramMessage[] {
    return this.messages.filter(({ chat }) => chat === userId);
  }

  /** A user writes to the bot. Returns what the bot has written to that chat by its next request for updates. */
  async say(userId: string, text: string, { group = userId }: Place = {}): Promise<string[]> {
    const before = this.#lastId;
    const command = /^\/\w+/.exec(text)?.[0];
    const entities = command === undefined ? undefined : [{ type: 'bot_command', offset: 0, length: command.length }];
    await this.#update({ message: { ...this.#received(userId, group), text, entities } });
    return this.messages.filter(({ id, chat }) => id > before && chat === group).map((message) => message.text);
  }

  /** A user sends a message that is more than a text, with the members that Telegram has for it. Returns what the bot has answered. */
  async send(userId: string, content: object): Promise<string[]> {
    const before = this.#lastId;
    await this.#update({ message: { ...this.#received(userId, userId), ...content } });
    return this.chatWith(userId).flatMap(({ id, text }) => (id > before ? [text] : []));
  }

  /** A user changes a message that he has sent. Returns what the bot has answered. */
  async edit(userId: string, text: string): Promise<string[]> {
    const before = this.#lastId;
    await this.#update({ edited_message: { ...this.#received(userId, userId), text, edit_date: Math.floor(this.clock.now() / 1000) } });
    return this.chatWith(userId).flatMap((message) => (message.id > before ? [message.text] : []));
  }

  /** A user presses a button. Returns the notice that he sees, "" for a press that is taken without one. */
  async press(userId: string, message: TelegramMessage, data: string, { isTooOld = false, group, reportedMessage = message }: Press = {}) {
    const id = String(this.#nextId());
    if (!isTooOld) this.#presses.set(id, undefined);
    const chat = group ?? reportedMessage?.chat ?? userId;
    const now = this.messages.find((written) => written.id === reportedMessage?.id && written.chat === reportedMessage.chat) ?? message;
    const shown = reportedMessage && {
      message_id: reportedMessage.id,
      date: 1,
      chat: chatRecord(chat),
      text: now.text,
      ...markupOf(now.buttons),
    };
    const source = shown ? { message: shown } : { inline_message_id: 'elsewhere' };
    await this.#update({ callback_query: { id, from: userRecord(userId), chat_instance: '1', data, ...source } });
    return this.#presses.get(id);
  }

  /** A user presses the button with this label on the newest message of his chat. */
  async pressLabel(userId: string, label: string, press: Press = {}): Promise<string | undefined> {
    const message = this.chatWith(userId).at(-1);
    const button = message?.buttons.flat().find(({ text }) => text === label);
    if (message === undefined || button === undefined) throw new Error(`No button "${label}" below: ${message?.text}`);
    return this.press(userId, message, button.data, press);
  }

  protected override refusalResponse(reason: string): Response {
    return refusal(403, `Forbidden: ${reason}`);
  }

  protected override tooFastResponse(seconds: number): Response {
    return refusal(429, `Too Many Requests: retry after ${Math.ceil(seconds)}`, { retry_after: Math.ceil(seconds) });
  }

  protected override answer({ url, fields }: PlatformCall): unknown {
    const method = url.pathname.split('/').at(-1) ?? '';
    if (this.loginRefused) return refusal(401, 'Unauthorized');
    if (method === 'getMe') return ok({ id: 1, is_bot: true, first_name: 'Bot', username: 'brivora_test_bot' });
    if (method === 'getUpdates') return this.#answerPoll(fields);
    if (method === 'deleteWebhook' || method === 'setMyCommands') return ok(true);
    if (/Draft|ChatAction/.test(method) && this.draftRetryAfterSeconds > 0) return this.tooFastResponse(this.draftRetryAfterSeconds);
    return this.answerSend(() => this.#perform(method, fields), pacedMethods.test(method) ? textField(fields, 'chat_id') : undefined);
  }

  #perform(method: string, fields: Record<string, unknown>): unknown {
    const chat = textField(fields, 'chat_id');
    const text = textField(fields, 'text');
    const rich = (fields['rich_message'] ?? {}) as InputRichMessage;
    const draft = Number(fields['draft_id']);
    switch (method) {
      case 'sendMessage':
        return fields['parse_mode'] === 'MarkdownV2'
          ? this.#write(chat, readMarkdownV2(text), fields, 'MarkdownV2')
          : this.#write(chat, readPlain(text), fields);
      case 'sendRichMessage':
        return this.knowsRichText ? this.#write(chat, readRichMessage(rich), fields, 'rich') : refusal(404, 'Not Found');
      case 'sendDocument':
      case 'sendPhoto':
      case 'sendSticker': {
        const kind = method.slice(4).toLowerCase();
        const file = Object.values(fields).find((value) => value instanceof File);
        if (file === undefined) return badRequest(`there is no ${kind} in the request`);
        return this.#write(chat, { text: [kind, file.name, fields['caption']].filter(Boolean).join(' ') }, {});
      }
      case 'editMessageText':
        return this.#edit(chat, Number(fields['message_id']), text, fields);
      case 'answerCallbackQuery': {
        const id = textField(fields, 'callback_query_id');
        if (!this.#presses.has(id)) return badRequest('query is too old and response timeout expired or query ID is invalid');
        this.#presses.set(id, text);
        return ok(true);
      }
      case 'sendChatAction':
        this.typingCount += 1;
        return ok(true);
      case 'sendMessageDraft':
      case 'sendRichMessageDraft': {
        if (!this.knowsDrafts || typeof fields['chat_id'] !== 'number') return refusal(404, 'Not Found');
        const shown = method === 'sendMessageDraft' ? { text } : readRichMessage(rich);
        if ('fault' in shown) return badRequest(shown.fault);
        this.drafts.set(draft, shown.text);
        return ok(true);
      }
      default:
        return refusal(404, 'Not Found: method not found');
    }
  }

  #write(chat: string, shown: ShownText, fields: Record<string, unknown>, format: TelegramMessage['format'] = 'plain'): unknown {
    const content = contentOf(shown, fields);
    if ('fault' in content) return badRequest(content.fault);
    const message = { id: this.#nextId(), chat, format, ...content, ...(format === 'rich' && { hasPreview: false }) }; // a guess
    this.messages.push(message);
    return ok({ message_id: message.id, date: 1, chat: chatRecord(chat), text: message.text });
  }

  #edit(chat: string, id: number, text: string, fields: Record<string, unknown>): unknown {
    const message = this.messages.find((written) => written.id === id && written.chat === chat);
    if (message === undefined) return badRequest('message to edit not found');
    const content = contentOf(readPlain(text), fields);
    if ('fault' in content) return badRequest(content.fault);
    if (message.text === text && JSON.stringify(message.buttons) === JSON.stringify(content.buttons)) {
      return badRequest(
        'message is not modified: specified new message content and reply markup are exactly the same as a current content and reply markup of the message',
      );
    }
    Object.assign(message, content);
    return ok({ message_id: id, date: 1, chat: chatRecord(chat), text });
  }

  #nextId(): number {
    this.#lastId += 1;
    return this.#lastId;
  }

  #received(userId: string, chat: string) {
    return { message_id: this.#nextId(), date: Math.floor(this.clock.now() / 1000), from: userRecord(userId), chat: chatRecord(chat) };
  }

  /** Settles when the bot has confirmed the update, as it does once it has handled it. */
  async #update(content: object): Promise<void> {
    if (!Object.keys(content).some((kind) => this.#wantedKinds.includes(kind))) return;
    const update_id = this.#nextId();
    this.#updates.push({ update_id, ...content });
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#handled.set(update_id, resolve);
    this.#poll?.(false);
    await promise;
  }

  /** Only one request for updates can be open, and an update comes again until a later one is asked for. */
  async #answerPoll({ offset = 0, timeout = 0, allowed_updates: kinds }: Record<string, unknown>): Promise<unknown> {
    if (kinds !== undefined) this.#wantedKinds = parsedMember(kinds) as string[];
    this.#poll?.(true);
    this.#poll = undefined;
    const isConfirmed = (id: number) => id < Number(offset);
    this.#updates = this.#updates.filter(({ update_id: id }) => !isConfirmed(id));
    for (const [id, settle] of this.#handled) {
      if (!isConfirmed(id)) continue;
      this.#handled.delete(id);
      settle();
    }
    if (this.#updates.length > 0 || timeout === 0) return ok(this.#updates);
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const timer = setTimeout(resolve, Number(timeout) * 1000, false);
    this.#poll = resolve;
    const conflict = await promise;
    clearTimeout(timer);
    if (conflict) return refusal(409, 'Conflict: terminated by other getUpdates request; make sure that only one bot instance is running');
    this.#poll = undefined;
    return ok(this.#updates);
  }
}

type Content = Omit<TelegramMessage, 'id' | 'chat' | 'format'>;

function contentOf(shown: ShownText, fields: Record<string, unknown>): Content | { fault: string } {
  if ('fault' in shown) return shown;
  if (!shown.text.isWellFormed()) return { fault: 'strings must be encoded in UTF-8' }; // remembered
  const buttons = buttonsOf(fields);
  const fault = buttonFault(buttons);
  if (fault !== undefined) return { fault };
  const { text, buttons: textButtons = [] } = shown;
  const { is_disabled: isBare = false } = (parsedMember(fields['link_preview_options']) ?? {}) as { is_disabled?: boolean };
  return { text, buttons, textButtons, hasPreview: !isBare && /https?:\/\//.test(text) };
}

/** Members of a form are texts. */
const parsedMember = (member: unknown): unknown => (typeof member === 'string' ? JSON.parse(member) : member);

function buttonsOf({ reply_markup: markup }: Record<string, unknown>): TelegramMessage['buttons'] {
  const { inline_keyboard: rows = [] } = (parsedMember(markup) ?? {}) as { inline_keyboard?: { text: string; callback_data: string }[][] };
  return rows.map((row) => row.map((button) => ({ text: button.text, data: button.callback_data })));
}

/** As Telegram tells of a message, which lacks the member when nothing is below it. */
const markupOf = (buttons: TelegramMessage['buttons']) =>
  buttons.length > 0 && {
    reply_markup: { inline_keyboard: buttons.map((row) => row.map(({ text, data }) => ({ text, callback_data: data }))) },
  };

function buttonFault(buttons: TelegramMessage['buttons']): string | undefined {
  if (buttons.flat().some(({ text }) => text === '')) return 'text buttons are unallowed in the inline keyboard';
  return buttons.flat().some(({ data }) => data === '' || Buffer.byteLength(data) > 64) ? 'BUTTON_DATA_INVALID' : undefined;
}
