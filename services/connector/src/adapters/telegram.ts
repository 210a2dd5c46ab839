// The owner's bot on Telegram: reports and files, a talk with the desk's agent, and the pages on which he reads his Inbox and
// decides about trades.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { endsWithin, resultWithin } from '@corvask/base/time-limit.ts';
import { truncate } from '@corvask/base/truncate.ts';
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import { TELEGRAM_CONNECTOR_DEFINITION } from '@corvask/connector-protocol/connector-catalogue.ts';
import { isInboxPushEnabled, type ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { OwnerChatMessage } from '@corvask/connector-protocol/owner-chat.ts';
import type { ConnectorUtaFailure, ConnectorUtaPresentation } from '@corvask/connector-protocol/uta-review.ts';
import type { Api } from 'grammy';
import type { CallbackQuery, Message, Update } from 'grammy/types';
import type { InboxReader } from '#src/core/inbox-store.ts';
import { failureReply, NoChat } from '../core/adapter-error.ts';
import { AdapterHealthTracker } from '../core/adapter-health.ts';
import { decodeConnectorAttachment } from '../core/attachment-content.ts';
import type {
  ConnectorAdapter,
  ConnectorAdapterContext,
  ConnectorAdapterRegistration,
  FilePresentation,
} from '../core/connector-adapter.ts';
import { formatInboxNotification, formatPlainInboxNotification } from '../core/inbox-message.ts';
import { DEFAULT_CONNECTION_ATTEMPT_TIMEOUT_MS, superviseLongConnection } from '../core/long-connection.ts';
import { createOwnerLink, textSetting, type OwnerLink } from '../core/owner-link.ts';
import { DIRECT_CONNECTOR_PROXY_TRANSPORT, type ConnectorProxyTransport } from '../core/proxy-transport.ts';
import { MESSAGE_LIMIT_MS, SendingQueue, type Haste, type CallPlatform } from '../core/sending-queue.ts';
import { unreadChangeText, unreadCommandText, unreadMediaText } from '../core/unread-media.ts';
import { TelegramChat, type LinkedTelegram } from './telegram-chat.ts';
import { parseTelegramControl } from './telegram-controls.ts';
import { TelegramDrafts } from './telegram-drafts.ts';
import { TelegramInboxPages } from './telegram-inbox-pages.ts';
import { readTelegramMessage } from './telegram-message.ts';
import { TelegramModelControls } from './telegram-model.ts';
import { TelegramUpdates } from './telegram-updates.ts';
import { isUnanswered, sendTelegramRichText, telegramRetryDelay, type OwnerTelegram, type RichText } from './telegram-rich-text.ts';
import { TelegramUtaPages } from './telegram-uta-pages.ts';
import { parseTelegramUtaControl } from './telegram-uta.ts';

const definition = TELEGRAM_CONNECTOR_DEFINITION;
/**
 * How long `stop` waits for the connection to end before it reports the bot as stopped all the
 * same.
 */
const stopLimitMs = 3000;
/**
 * This is for the whole caption: "Current file: " takes 14 of it, which leaves 186 for the name,
 * with the ellipsis when it is cut.
 */
const captionMax = 200;

export interface TelegramAdapterOptions {
  inbox: InboxReader;
  proxy?: ConnectorProxyTransport;
  /** Another address than Telegram's. */
  apiRoot?: string;
  /**
   * Limits each attempt to connect, and also the publishing of the command menu.
   */
  attemptLimitMs?: number;
  /**
   * When it is left out, the supervision of the connection keeps its own delay.
   */
  retryDelayMs?: number;
  clock?: Clock;
}

export function telegramConnectorRegistration(options: TelegramAdapterOptions) {
  // There is one queue for each registration, and every adapter that `create` makes gets the same
  // one. So it can outlive an adapter that is replaced, and `stop` must be told whether that is
  // the case.
  const queue = new SendingQueue<LinkedTelegram>({
    bot: 'Telegram bot',
    retryDelayOf: telegramRetryDelay,
    isUnanswered,
    clock: options.clock,
  });
  return { definition, create: () => new TelegramConnectorAdapter(options, queue) } satisfies ConnectorAdapterRegistration;
}

/** What there is of a bot from its start to its stop. */
interface Bot {
  token: string;
  context: ConnectorAdapterContext;
  owner: OwnerLink;
  uta: TelegramUtaPages;
  inbox: TelegramInboxPages;
  model: TelegramModelControls;
  drafts: TelegramDrafts;
  updates: TelegramUpdates;
}

/**
 * The keys are command names. A command that is not here, such as `model`, gets the general
 * sentence in `#handleMessage`.
 */
const failureTexts = new Map([
  ['inbox', 'Could not load Inbox. Check Brivora logs.'],
  ['settings', 'Could not open settings. Check Brivora logs.'],
  ['uta', 'Could not open UTA. Check Brivora logs.'],
]);

/**
 * `start` builds a `Bot` and leaves a supervisor to run one session after the other, each with new
 * clients that it hands to the queue. Outgoing texts and files wait in that queue for their turn,
 * while incoming updates go through `#handleUpdate` to commands, pages or the agent. The health
 * record is shared by both directions, and `#isHealthUncertain` decides whether the next answer of
 * Telegram may clear a failure.
 */
export class TelegramConnectorAdapter implements ConnectorAdapter {
  readonly id = definition.id;
  readonly #options: TelegramAdapterOptions;
  readonly #clock: Clock;
  readonly #health: AdapterHealthTracker;
  readonly #queue: SendingQueue<LinkedTelegram>;
  readonly #chat: TelegramChat;
  /**
   * Set by `start` and cleared by `stop`. What needs the pages or drafts reads it through `#bot`,
   * which throws while it is undefined.
   */
  #running: Bot | undefined;
  /** Ends once the bot is to stop and has left Telegram. */
  #supervision = Promise.resolve();
  /** Of pictures that were sent together, one is answered. */
  #lastAlbum: string | undefined;
  /** Whether the health record may be wrong about the connection. The next answer of Telegram corrects it. */
  #isHealthUncertain = true;

  constructor(options: TelegramAdapterOptions, queue: SendingQueue<LinkedTelegram>) {
    this.#options = options;
    this.#queue = queue;
    this.#clock = options.clock ?? systemClock;
    this.#health = new AdapterHealthTracker(this.id, this.#clock);
    this.#chat = new TelegramChat(queue, this.#clock);
  }

  /** Begins to connect, and goes on for as long as the bot is not stopped. */
  async start(config: ConnectorAdapterConfig, context: ConnectorAdapterContext): Promise<void> {
    // The link is made before the token is checked. A missing token is then both noted in the
    // health record and thrown, so the caller learns of it as well.
    const owner = createOwnerLink({ definition, config, context, health: this.#health, chatRequired: true });
    const token = textSetting(config, 'botToken');
    if (token === undefined) {
      const error = new Error('Telegram setting botToken is required');
      this.#health.degraded(error);
      throw error;
    }
    this.#health.connecting('Connecting to Telegram.');
    const { signal } = context;
    const { attemptLimitMs = DEFAULT_CONNECTION_ATTEMPT_TIMEOUT_MS, retryDelayMs } = this.#options;
    // `bot` is declared only below, and reading it earlier would throw. That is fine as long as no
    // update is handled before the object is complete, so don't let `TelegramUpdates` call this
    // while it is being constructed.
    const handle = (update: Update, fresh: boolean) => this.#handleUpdate(update, fresh, bot);
    // Answers come all the time, but only the first one after an uncertain state is written to the
    // record. Without this check a poll would wipe out a failure that has nothing to do with the
    // connection, such as a message that the desk refused.
    const onAnswer = () => {
      if (!this.#isHealthUncertain) return;
      this.#isHealthUncertain = false;
      owner.connected();
    };
    const bot: Bot = {
      token,
      context,
      owner,
      ...this.#createPages(config, context, owner),
      updates: new TelegramUpdates({ signal, clock: this.#clock, attemptLimitMs, handle, onAnswer }),
    };
    this.#running = bot;
    // This is not awaited: `start` returns while the bot is still connecting, and later failures
    // show in the health record only. The loop ends through the signal of the context.
    this.#supervision = superviseLongConnection({
      label: 'telegram',
      health: this.#health,
      signal,
      clock: this.#clock,
      runSession: (up) => this.#runSession(bot, up),
      disconnect: () => undefined, // a session leaves nothing behind
      ...(retryDelayMs !== undefined && { retryDelayMs }),
    });
  }

  /**
   * The signal belongs to the context and is not aborted here; the caller has to do that, or the
   * wait below lasts its full three seconds. Drafts are stopped first, while the bot can still be
   * reached through `#running`.
   */
  async stop(isReplaced = false): Promise<void> {
    this.#running?.drafts.stopAllDrafts();
    this.#running = undefined;
    this.#queue.disconnected();
    // When another adapter takes over, the shared queue has to stay open for it. Ending it here
    // would leave the successor with a queue that is closed.
    if (!isReplaced) this.#queue.end();
    await endsWithin(this.#supervision, stopLimitMs, this.#clock);
    this.#health.stopped();
  }

  /** Creates the pages and drafts of the chat, and registers the commands that open the pages. */
  #createPages(config: ConnectorAdapterConfig, context: ConnectorAdapterContext, owner: OwnerLink) {
    const chat = this.#chat;
    const warn = (what: string, error: unknown) => this.#warn(what, error);
    // A copy of the setting for the pages, since `config` is only what held at the start.
    let pushes = isInboxPushEnabled(config.settings);
    const setPush = async (on: boolean) => {
      // Saved first: when that fails, `pushes` keeps its value and the page goes on showing what
      // is really set.
      await context.updateSettings({ inboxPush: on });
      pushes = on;
    };
    const uta = new TelegramUtaPages({
      chat,
      clock: this.#clock,
      enqueue: context.enqueueUtaRequest,
      sendOwnerText: this.sendOwnerText,
      warn,
    });
    const push = { isOn: () => pushes, set: setPush };
    const inbox = new TelegramInboxPages({ chat, inbox: this.#options.inbox, enqueue: context.enqueueArtifactRequest, push });
    const model = new TelegramModelControls(chat, this.#clock);
    const drafts = new TelegramDrafts({
      // The client is looked up at each use because every session brings a new one; a stored
      // client would outlive its session.
      api: () => this.#queue.link.api,
      chatId: () => owner.chatId ?? '',
      clock: this.#clock,
      warn,
      // Drafts are refreshed in the background, where no caller would see an error, so it is
      // recorded and logged here.
      failed: (error) => {
        this.#markDegraded(error);
        warn('Telegram owner-chat activity refresh failed', error);
      },
    });
    const pages = {
      uta: (id: string) => uta.presentUtaCommand(id),
      inbox: (id: string) => inbox.presentInbox(id),
      settings: (id: string) => inbox.presentSettings(id),
    };
    // These three are registered through the owner link, whereas `model` below goes to the
    // commands directly and must check the owner itself.
    for (const [name, open] of Object.entries(pages)) owner.register(name, ({ chatId = '' }) => open(chatId));
    // A stranger gets no reply at all. An argument of blanks counts as none, so "/model" and
    // "/model " do the same.
    context.commands.register('model', async ({ userId, chatId = '', argument, reply }) => {
      if (!owner.isOwner(userId)) return;
      if (context.sessionModel === undefined) await reply('Model controls are unavailable. Update Brivora.');
      else await model.open(chatId, context.sessionModel, argument?.trim() || undefined);
    });
    return { uta, inbox, model, drafts };
  }

  health = () => this.#health.get();

  isConnected = (): boolean => this.#queue.isConnected;

  /**
   * Both forms of the notification go along, so the sender has a plain one to use in place of the
   * markdown. News of this kind goes as `report` unless the caller says otherwise.
   */
  deliver: ConnectorAdapter['deliver'] = (notification, haste = 'report') =>
    this.#sendText(haste, { markdown: formatInboxNotification(notification), plain: formatPlainInboxNotification(notification) });

  /**
   * An arrow function in a field, because `#createPages` hands it to the UTA pages as a bare
   * function and `this` must survive that.
   */
  sendOwnerText = (text: string, haste: Haste = 'now'): Promise<void> => this.#sendText(haste, { markdown: text });

  deliverArtifact = ({ attachment }: { attachment: ConnectorAttachment }): Promise<void> => this.sendOwnerFile(attachment);

  async sendOwnerFile(attachment: ConnectorAttachment, presentation: FilePresentation = 'file', haste: Haste = 'now'): Promise<void> {
    // Decoded before the queue is entered, so an attachment that cannot be decoded fails at once
    // and takes no turn.
    const { filename, content } = decodeConnectorAttachment(attachment);
    const { InputFile } = await import('grammy');
    const file = new InputFile(content, filename);
    await this.#send(haste, (callPlatform) =>
      callPlatform(async ({ api, chatId }) => {
        // Only a document gets a caption; a picture or sticker is sent without the name of its
        // file.
        if (presentation === 'sticker') await api.sendSticker(chatId, file);
        else if (presentation === 'image') await api.sendPhoto(chatId, file);
        else await api.sendDocument(chatId, file, { caption: truncate(`Current file: ${filename}`, captionMax) });
      }),
    );
  }

  /**
   * "accepted" shows a draft without text and "progress" one with the text so far. Any other phase
   * ends the draft, and its text, if there is one, is sent as a message of its own.
   */
  sendOwnerChat = async ({ conversationId, phase, text }: OwnerChatMessage): Promise<void> => {
    const { drafts } = this.#bot;
    if (phase === 'accepted' || phase === 'progress') {
      drafts.show(conversationId, phase === 'progress' ? text : undefined);
      return;
    }
    // Awaited before the answer is sent, so the draft is finished by the time the real message
    // appears.
    await drafts.finishDraft(conversationId);
    if (text !== undefined) await this.sendOwnerText(text, 'answer');
  };

  /**
   * Reads `#running` and not `#bot`: to end an activity after the bot has stopped is no error, as
   * `stop` has already ended all drafts.
   */
  stopOwnerActivity = async (conversationId: string): Promise<void> => this.#running?.drafts.stopDraft(conversationId);

  presentUta = async (presentation: ConnectorUtaPresentation): Promise<void> => this.#bot.uta.present(presentation);

  failUta = async (failure: ConnectorUtaFailure): Promise<void> => this.#bot.uta.fail(failure);

  get #bot(): Bot {
    if (this.#running === undefined) throw new Error('Telegram bot is not ready');
    return this.#running;
  }

  #sendText = (haste: Haste, text: RichText): Promise<void> =>
    this.#send(haste, (callPlatform) => sendTelegramRichText(text, callPlatform));

  /** Sends something to the owner when its turn comes. */
  async #send(haste: Haste, send: (callPlatform: CallPlatform<OwnerTelegram>) => Promise<void>): Promise<void> {
    await this.#queue.send(haste, async (callPlatform) => {
      // The owner is read at the moment of the call and not when the text was queued, so a link
      // made in between counts. Without a private chat the call fails with `NoChat` before
      // Telegram is asked.
      const callOwner: CallPlatform<OwnerTelegram> = (call, options) =>
        callPlatform(({ api, messages, owner: { userId, chatId } }) => {
          if (userId === undefined || chatId === undefined) throw new NoChat('Telegram private chat is not linked');
          this.#health.attempt();
          // What is sent `now` uses the same client as the polling; reports and answers go by the
          // second one, which has its own proxy agent.
          return call({ api: haste === 'now' ? api : messages, chatId });
        }, options);
      try {
        await this.#health.recordSending(() => send(callOwner));
      } catch (error) {
        // After an error without an answer nobody knows how the connection is, so the next answer
        // may set the record right. A refusal is itself an answer: it stays on record until
        // something else clears it. The error is thrown on, as the queue and the caller need it
        // too.
        this.#isHealthUncertain = isUnanswered(error);
        throw error;
      }
    });
  }

  /**
   * One connection from login to loss. The order matters: access is checked first, then the queue
   * gets its link, and only then are updates received, so nothing is sent with a token that
   * Telegram refuses.
   */
  async #runSession({ token, owner, updates, drafts, context }: Bot, up: () => void): Promise<void> {
    if (this.#health.get().status === 'degraded') this.#health.connecting('Reconnecting to Telegram.');
    const { proxy = DIRECT_CONNECTOR_PROXY_TRANSPORT } = this.#options;
    const api = await this.#openApi(token, proxy.nodeFetchAgent);
    await updates.checkAccess(api);
    // The bot may have been stopped during the check. Without this line the queue would be
    // connected again after `stop` had disconnected it.
    if (context.signal.aborted) return;
    const linked = { api, messages: await this.#openApi(token, proxy.messageAgent), owner };
    this.#queue.connected(linked);
    // Set anew for each session, so that the first answer to a poll reports the owner's link as
    // connected.
    this.#isHealthUncertain = true;
    try {
      up();
      // Not awaited, because a slow menu must not hold back the owner's messages. It catches its
      // own errors, so nothing is left unhandled.
      void this.#publishTelegramCommands(api);
      await updates.receiveUntilStopped(api);
    } finally {
      // Runs however the session ends, also by an error. Drafts have to stop as well, since they
      // would go on using a client that has been taken away.
      this.#queue.disconnected(linked);
      drafts.stopAllDrafts();
    }
  }

  /**
   * The library is loaded only when a bot really connects; the import at the top is for types
   * alone.
   */
  async #openApi(token: string, agentFor?: ConnectorProxyTransport['nodeFetchAgent']): Promise<Api> {
    const { apiRoot } = this.#options;
    const { Api: Client } = await import('grammy');
    // The agent is chosen for each address that is called. Without `agentFor` no agent is set, and
    // the library connects in its own way.
    const agent = agentFor && (({ href }: URL) => agentFor(href));
    return new Client(token, {
      timeoutSeconds: MESSAGE_LIMIT_MS / 1000,
      ...(apiRoot !== undefined && { apiRoot }),
      ...(agent && { baseFetchConfig: { agent, compress: true } }),
    });
  }

  /** The menu of commands. The bot works without it. */
  async #publishTelegramCommands(api: Api): Promise<void> {
    const { attemptLimitMs = DEFAULT_CONNECTION_ATTEMPT_TIMEOUT_MS } = this.#options;
    const late = `Telegram command menu publish exceeded ${attemptLimitMs}ms`;
    try {
      await resultWithin(
        api.setMyCommands(definition.commands.map(({ name, description }) => ({ command: name, description }))),
        attemptLimitMs,
        this.#clock,
        late,
      );
    } catch (error) {
      // Only logged: the health record stays as it is, since commands that are typed work without
      // the menu.
      this.#warn('Telegram command menu was not published', error);
    }
  }

  /** Never fails. */
  async #handleUpdate({ message, edited_message: changed, callback_query: press }: Update, fresh: boolean, running: Bot): Promise<void> {
    // A press that is no longer fresh is not carried out, because the page may have changed since,
    // and a decision about money could hang on it. The owner is told, anyone else's press is
    // merely acknowledged. Messages have no such check and are handled even when they come late.
    if (press !== undefined && !fresh) {
      if (isOwners(press, running.owner)) await this.#chat.answerLatePress(press.id, String(press.from.id));
      else await this.#chat.acknowledgePress(press.id);
    } else if (press !== undefined) {
      await this.#withFailureReply(press.message?.chat.id, 'That control failed.', () => this.#handleControl(press, running));
    } else if (message?.from !== undefined && message.chat.type === 'private') await this.#handleMessage(message, message.from.id, running);
    else if (changed?.edit_date !== undefined && isOwners({ from: changed.from, message: changed }, running.owner)) {
      // Without a text it is his place on the way, which is sent again and again.
      if (changed.text ?? changed.caption) await this.#answerUnread(changed.chat.id, unreadChangeText);
    }
  }

  async #handleMessage(message: Message, from: number, { token, context, owner }: Bot): Promise<void> {
    const { message_id: id, chat, date, media_group_id: album } = message;
    // `own` decides whether this is a command, `text` is what the agent gets, with quotes and the
    // sender of a forwarded text. So a forwarded "/uta" does not open the page but is passed on as
    // words.
    const { own, text, media } = readTelegramMessage(message);
    const [userId, chatId] = [String(from), String(chat.id)];
    // A token that begins with "123:" gives 123, so message 45 becomes the event "123-45".
    const botId = /^\d+(?=:)/.exec(token)?.[0] ?? ''; // every bot numbers its messages from 1
    const reply = (answer: string) => this.#chat.reply(chatId, answer);
    // "/model@some_bot a b" gives the name "model" and the argument "a b", which may run over
    // several lines. "/status" has no argument, and "/stop-now" does not match at all, which
    // leaves the name empty.
    const [, name = '', ...rest] = /^\/(\w+)(?:@\w+)?(?:\s+(.*))?$/s.exec(own) ?? [];
    // The first press in a chat is always START, and the text that comes with it was not typed by the user.
    const [command, argument] = name.toLowerCase() === 'start' ? ['link'] : [name.toLowerCase(), ...rest];
    // A known command is run for whoever writes it, and its handler has to decide about strangers.
    // What follows is for the owner only: another text with a slash is answered and not forwarded,
    // and the rest goes to the agent.
    if (definition.commands.some((known) => known.name === command)) {
      await this.#withFailureReply(chat.id, failureTexts.get(command) ?? 'Connector command failed. Check Brivora logs.', async () => {
        const isRegistered = await context.commands.execute({ connectorId: this.id, command, argument, userId, chatId, reply });
        if (!isRegistered) await reply('Unknown connector command.');
      });
    } else if (own.startsWith('/') && owner.isOwner(userId)) {
      await this.#answerUnread(chat.id, unreadCommandText); // he may have typed "/stop"
    } else if (text !== '' && owner.isOwner(userId)) {
      await this.#withFailureReply(chat.id, 'Brivora could not accept this message. Check Connector Settings and logs.', () =>
        context.forwardOwnerText({ text, userId, chatId, eventId: `${botId}-${id}`, writtenAt: new Date(date * 1000).toISOString() }),
      );
    }
    // Reached after the text was dealt with, so a picture with a caption has its words forwarded
    // and is then answered as unread.
    if (media === undefined || !owner.isOwner(userId) || (album !== undefined && album === this.#lastAlbum)) return;
    // Noted before the answer is awaited, so the next picture of the album finds it even while
    // this reply is on its way. A message outside an album resets it to undefined.
    this.#lastAlbum = album;
    await this.#answerUnread(chat.id, unreadMediaText(media));
  }

  /**
   * A reply that fails is only logged, so callers can await this without a catch and the health
   * record is not touched.
   */
  #answerUnread = (chatId: number, text: string): Promise<unknown> =>
    this.#chat.reply(String(chatId), text).catch((error: unknown) => this.#warn('An answer was not sent', error));

  /** Only the owner's presses in his private chat count, and only those that Telegram still lets the bot answer. */
  async #handleControl(press: CallbackQuery, { context, owner, uta, inbox, model }: Bot): Promise<void> {
    const { id, data = '', message } = press;
    const ofUta = parseTelegramUtaControl(data);
    const ofInbox = parseTelegramControl(data);
    const ofModel = data.startsWith('mdl:');
    const { sessionModel } = context;
    const isHis = isOwners(press, owner);
    // The 0 is never used on a page: a press without a message is acknowledged below and goes no
    // further.
    const page = { chatId: String(message?.chat.id), messageId: message?.message_id ?? 0 };
    // A text can have buttons too, and agents write texts: only those count that the bot has put below a message of its own.
    const below = message !== undefined && 'reply_markup' in message ? message.reply_markup?.inline_keyboard.flat() : undefined;
    // The pressed data must be among the buttons that the message carries now. A message that
    // Telegram no longer gives in full has no `reply_markup`, so its buttons count as gone.
    const isThere = below?.some((button) => 'callback_data' in button && button.callback_data === data);
    // A press is acknowledged even when it means nothing here, or the owner's app would go on
    // showing it as busy. The checks go from data to person to button, and the UTA and Inbox pages
    // act only if the acknowledgement came in time.
    if (message === undefined || !(ofModel || ofUta || ofInbox)) await this.#chat.acknowledgePress(id);
    else if (!isHis || (ofModel && sessionModel === undefined)) {
      await this.#chat.acknowledgePress(id, ofModel ? 'Only the linked owner can change settings.' : 'Only the linked owner can use this.');
    } else if (!isThere) await this.#chat.acknowledgePress(id, 'That button no longer works. Open its page again.');
    else if (ofModel && sessionModel !== undefined) await model.press(id, page, data, sessionModel);
    else if (!(await this.#chat.acknowledgeInTime(id, page.chatId))) return;
    else if (ofUta) await uta.handleUtaControl(page, ofUta);
    else if (ofInbox) await inbox.press(page, ofInbox);
  }

  /** Runs `act`, and answers with `failure` in the chat when it fails. */
  async #withFailureReply(chatId: number | undefined, failure: string, act: () => Promise<void>): Promise<void> {
    try {
      await act();
    } catch (error) {
      // Recorded before the reply is tried, as the reply may fail for the same reason. Its own
      // failure is swallowed, because `#handleUpdate` must not fail.
      this.#markDegraded(error);
      this.#warn(failure, error);
      if (chatId !== undefined) await this.#chat.reply(String(chatId), failureReply(error, failure)).catch(() => undefined);
    }
  }

  #markDegraded(error: unknown): void {
    this.#health.degraded(error);
    // "queue full" is no lost answer, so the record stays degraded although Telegram goes on
    // answering; a connection that broke off is cleared by the next answer.
    this.#isHealthUncertain = isUnanswered(error);
  }

  #warn(what: string, error: unknown): void {
    // Log the description and not the error itself: the addresses of Telegram's Bot API contain
    // the token, and a network error may quote them.
    console.warn(`[connector] ${what}: ${this.#health.describe(error)}`);
  }
}

/** Whether the owner pressed or changed it, in his private chat. */
const isOwners = ({ from, message }: Pick<CallbackQuery, 'message'> & { from?: { id: number } }, owner: OwnerLink): boolean =>
  message?.chat.type === 'private' && owner.isOwner(String(from?.id));
