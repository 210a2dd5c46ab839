// The base of the bots whose platform sends events over a connection that stays open, and takes messages by separate HTTP calls.
import { randomBytes } from 'node:crypto';
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { errorMessage } from '@corvask/base/error-code.ts';
import { endsWithin, resultWithin } from '@corvask/base/time-limit.ts';
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import type { ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { ConnectorDefinition } from '@corvask/connector-protocol/connector-definition.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import { failureReply, FILE_NOT_SENT, NoChat, PlatformRefusal } from '../core/adapter-error.ts';
import { AdapterHealthTracker } from '../core/adapter-health.ts';
import { decodeConnectorAttachment, decodeInboxAttachments, type DecodedAttachment } from '../core/attachment-content.ts';
import type {
  CommandContext,
  ConnectorAdapter,
  ConnectorAdapterContext,
  ConnectorAdapterRegistration,
  FilePresentation,
} from '../core/connector-adapter.ts';
import { escapeMarkdown, formatInboxNotification, formatPlainInboxNotification } from '../core/inbox-message.ts';
import { MAX_CONNECTION_RETRY_DELAY_MS, superviseLongConnection } from '../core/long-connection.ts';
import { createOwnerLink, textSetting, type OwnerLink } from '../core/owner-link.ts';
import type { ConnectorProxyTransport } from '../core/proxy-transport.ts';
import { SendingQueue, type CallOptions, type Haste, type CallPlatform, type SendingQueueOptions } from '../core/sending-queue.ts';

const READY_LIMIT_MS = 15_000;
const CLOSE_LIMIT_MS = 3000;
const STEADY_MS = 60_000;

export interface ConnectedAdapterOptions {
  proxy?: ConnectorProxyTransport;
  /** Another address than the platform's. */
  url?: string;
  readyLimitMs?: number;
  retryDelayMs?: number;
  clock?: Clock;
}

export interface Connection {
  /** Settles with the reason once no more events can come. Never fails. */
  over: Promise<unknown>;
  /** Ends the events. Calls still work. */
  close: () => Promise<void> | void;
}

export interface ConnectionRequest {
  config: ConnectorAdapterConfig;
  /** Aborted when the connection is no longer wanted, as after the time limit. */
  signal: AbortSignal;
}

/** The parts of a bot that exist from its start to its stop. */
export interface Bot {
  config: ConnectorAdapterConfig;
  context: ConnectorAdapterContext;
  owner: OwnerLink;
}

export interface OwnerAccount {
  id: string;
  /** The private chat with him, where it is known. */
  chatId: string | undefined;
}

/** Where a message goes. `id` is the message's own, and stays the same when it is sent again. */
export interface Destination<Link, Chat> {
  chat: Chat;
  link: Link;
  id: string;
}

interface Writers {
  writeText: (markdown: string, plain: string) => Promise<void>;
  writeFile: (file: DecodedAttachment, presentation: FilePresentation) => Promise<void>;
}

type ErrorMeanings = Pick<SendingQueueOptions, 'retryDelayOf' | 'isUnanswered'>;
/** Its calls get the connection of the bot, and whom it obeys. */
type QueueOf<Link> = SendingQueue<Pick<Bot, 'owner'> & { link: Link }>;

const refusals: ErrorMeanings = {
  retryDelayOf: (error) => (error instanceof PlatformRefusal ? error.waitMs : undefined),
  isUnanswered: (error) => !(error instanceof PlatformRefusal),
};

/** `errors` tells what the errors of the platform's client mean, unless it throws a `PlatformRefusal` for each answer that says no. */
export function connectedRegistration<Link extends Connection, Chat>(
  definition: ConnectorDefinition,
  Adapter: new (definition: ConnectorDefinition, options: ConnectedAdapterOptions, queue: QueueOf<Link>) => ConnectedAdapter<Link, Chat>,
  options: ConnectedAdapterOptions,
  errors = refusals,
): ConnectorAdapterRegistration {
  const queue: QueueOf<Link> = new SendingQueue({ bot: `${definition.label} client`, clock: options.clock, ...errors });
  return { definition, create: () => new Adapter(definition, options, queue) };
}

/** `Chat` is how the platform names a chat that is written to. */
export abstract class ConnectedAdapter<Link extends Connection, Chat = string> implements ConnectorAdapter {
  readonly id: string;
  protected readonly options: ConnectedAdapterOptions;
  protected readonly maxRetryDelayMs: number = MAX_CONNECTION_RETRY_DELAY_MS;
  readonly #definition: ConnectorDefinition;
  readonly #clock: Clock;
  readonly #health: AdapterHealthTracker;
  readonly #queue: QueueOf<Link>;
  #bot: Bot | undefined;
  /** Ends once the bot is to stop and its connection is closed. */
  #supervision = Promise.resolve();
  /** Replaces the connection, as after a call without an answer, though the connection itself reports no fault. */
  #giveUp: (reason: unknown) => void = () => undefined;

  constructor(definition: ConnectorDefinition, options: ConnectedAdapterOptions, queue: QueueOf<Link>) {
    this.id = definition.id;
    this.#definition = definition;
    this.#queue = queue;
    this.options = options;
    this.#clock = options.clock ?? systemClock;
    this.#health = new AdapterHealthTracker(this.id, this.#clock);
  }

  /** Settles once the bot is logged in and receives events. */
  protected abstract connect(request: ConnectionRequest): Promise<Link>;
  /** What to say when that takes longer than `ms`. */
  protected abstract connectTimeoutText(ms: number): string;

  /** The owner's private chat. It may be asked for several times. */
  protected abstract openChat(owner: OwnerAccount, link: Link): Promise<Chat>;
  /** `plain` is for a platform that takes no Markdown. */
  protected abstract writeText(to: Destination<Link, Chat>, markdown: string, plain: string): Promise<void>;
  protected abstract writeFile(to: Destination<Link, Chat>, file: DecodedAttachment, presentation: FilePresentation): Promise<void>;

  deliver = async (notification: InboxNotification, haste: Haste = 'report'): Promise<void> => {
    const files = decodeInboxAttachments(notification);
    await this.#send(haste, async ({ writeText, writeFile }) => {
      // The text goes first: on a slow line a file may not arrive, and then the owner reads so.
      await writeText(formatInboxNotification(notification), formatPlainInboxNotification(notification));
      const failures: unknown[] = [];
      for (const file of files) {
        try {
          await writeFile(file, 'file');
        } catch (error) {
          failures.push(error);
          await writeText(uploadFailure(escapeMarkdown(file.filename)), uploadFailure(file.filename));
        }
      }
      const [cause] = failures;
      if (cause !== undefined) throw Object.assign(new Error(errorMessage(cause), { cause }), { code: FILE_NOT_SENT });
    });
  };

  sendOwnerText = (text: string, haste: Haste = 'now'): Promise<void> => this.#send(haste, ({ writeText }) => writeText(text, text));

  sendOwnerFile = async (attachment: ConnectorAttachment, presentation: FilePresentation = 'file', haste: Haste = 'now'): Promise<void> => {
    const file = decodeConnectorAttachment(attachment);
    await this.#send(haste, ({ writeFile }) => writeFile(file, presentation));
  };

  deliverArtifact = ({ attachment }: { attachment: ConnectorAttachment }): Promise<void> => this.sendOwnerFile(attachment);

  health = () => this.#health.get();

  isConnected = (): boolean => this.#queue.isConnected;

  /** What the owner has to change before the bot can connect. */
  protected settingProblem(config: ConnectorAdapterConfig): string | undefined {
    const { label, fields } = this.#definition;
    const missing = fields.find(({ key, required }) => required && textSetting(config, key) === undefined);
    return missing && `${label} setting ${missing.key} is required`;
  }

  /** A refused login is tried again, even with the same token: the cause can be a passing one. */
  async start(config: ConnectorAdapterConfig, context: ConnectorAdapterContext): Promise<void> {
    const owner = createOwnerLink({ definition: this.#definition, config, context, health: this.#health });
    const { label } = this.#definition;
    const elsewhere = {
      inbox: `Inbox browsing is not implemented for ${label} yet. Open Inbox in Brivora.`,
      settings: `${label} settings buttons are not implemented yet. Change Inbox push in Brivora → Settings → Connectors.`,
      uta: `UTA review buttons are not implemented for ${label} yet. Approve pending trades in Brivora → Zivuzid uv Ivu (Orders).`,
    };
    for (const [command, answer] of Object.entries(elsewhere)) owner.register(command, ({ reply }) => reply(answer));
    const problem = this.settingProblem(config);
    if (problem !== undefined) {
      const error = new Error(problem);
      this.#health.degraded(error);
      throw error;
    }
    const bot = { config, context, owner };
    this.#bot = bot;
    const { signal } = context;
    const first = Promise.withResolvers<void>();
    this.#supervision = superviseLongConnection({
      label: this.id,
      health: this.#health,
      signal,
      clock: this.#clock,
      runSession: async (up) => {
        const link = await this.#connect(bot);
        const session = this.#useConnection(link, bot, up);
        first.resolve();
        await session;
      },
      onFailure: first.reject,
      disconnect: () => this.#queue.disconnected(),
      steadyMs: STEADY_MS,
      maxRetryDelayMs: this.maxRetryDelayMs,
      ...(this.options.retryDelayMs !== undefined && { retryDelayMs: this.options.retryDelayMs }),
    });
    await Promise.race([first.promise, this.#supervision]); // the latter ends when the bot is to stop
  }

  async stop(isReplaced = false): Promise<void> {
    this.#bot = undefined;
    if (!isReplaced) this.#queue.end();
    this.#queue.disconnected();
    await endsWithin(this.#supervision, CLOSE_LIMIT_MS, this.#clock);
    this.#health.stopped();
  }

  /** Handles a message to the bot. Never fails: when `act` does, the sender gets `failure` as an answer. */
  protected async withFailureReply(
    act: (bot: Bot) => Promise<void>,
    reply: (text: string) => Promise<void>,
    failure: string,
  ): Promise<void> {
    const bot = this.#bot;
    if (bot === undefined) return;
    try {
      await act(bot);
    } catch (error) {
      if (bot.context.signal.aborted) return;
      this.#health.degraded(error);
      console.warn(`[connector] ${this.id}: ${failure} ${this.#health.describe(error)}`);
      await reply(failureReply(error, failure)).catch(() => undefined);
    }
  }

  /** Runs a command from a private chat, also one of a stranger. Never fails. */
  protected async runCommand(command: Omit<CommandContext, 'connectorId'>): Promise<void> {
    let answered = false;
    const execute = async ({ context }: Bot) => {
      const reply = async (text: string) => {
        answered = true; // it may have arrived, whatever comes of the call
        await this.reconnectIfUnanswered(() => this.#queue.callNow(() => command.reply(text)));
      };
      const isRegistered = await context.commands.execute({ ...command, connectorId: this.id, reply });
      if (!isRegistered) await reply('Unknown connector command.');
    };
    const tell = async (failure: string) => (answered ? undefined : command.reply(failure));
    await this.withFailureReply(execute, tell, 'Connector command failed. Check Brivora logs.');
  }

  /** Sends something to the owner when its turn comes, message by message. */
  async #send(haste: Haste, work: (write: Writers) => Promise<void>) {
    await this.#queue.send(haste, async (callPlatform) => {
      const callLinked: CallPlatform<{ owner: OwnerAccount; link: Link }> = (ask, options) =>
        callPlatform(({ link, owner: { userId: id, chatId } }) => {
          if (id === undefined) throw new NoChat(`${this.#definition.label} owner is not linked`);
          this.#health.attempt();
          return this.reconnectIfUnanswered(() => ask({ link, owner: { id, chatId } }));
        }, options);
      await this.#health.recordSending(async () => {
        const chat = await callLinked(({ owner, link }) => this.openChat(owner, link), { isRepeatable: true });
        const write = (message: (to: Destination<Link, Chat>) => Promise<void>, options?: CallOptions) => {
          const id = randomBytes(12).toString('hex'); // as long as Discord takes it
          return callLinked(({ link }) => message({ chat, link, id }), options);
        };
        await work({
          writeText: (...text) => write((to) => this.writeText(to, ...text), { isRepeatable: true }),
          writeFile: (...file) => write((to) => this.writeFile(to, ...file)),
        });
      });
    });
  }

  /**
   * To be put around every call: after one without an answer, only a new connection shows whether the platform is still there. The call is
   * not made again, and its error is thrown.
   */
  protected async reconnectIfUnanswered<T>(call: () => Promise<T>): Promise<T> {
    try {
      return await call();
    } catch (error) {
      if (this.#queue.isUnanswered(error)) this.#giveUp(error);
      throw error;
    }
  }

  async #connect({ config, context: { signal: stopped } }: Bot): Promise<Link> {
    const { readyLimitMs = READY_LIMIT_MS } = this.options;
    const attempt = new AbortController();
    stopped.throwIfAborted();
    const connecting = this.connect({ config, signal: attempt.signal });
    try {
      return await resultWithin(unlessAborted(connecting, stopped), readyLimitMs, this.#clock, this.connectTimeoutText(readyLimitMs));
    } catch (error) {
      attempt.abort();
      void connecting.then((link) => link.close()).catch(() => undefined);
      throw error;
    }
  }

  /** Uses a connection until it ends, and throws why. Messages still go out over it while the next one is made. */
  async #useConnection(link: Link, bot: Bot, up: () => void): Promise<never> {
    const givenUp = Promise.withResolvers<unknown>();
    const linked = { link, owner: bot.owner };
    this.#giveUp = (reason) => {
      this.#queue.disconnected(linked);
      givenUp.resolve(reason);
    };
    this.#queue.connected(linked);
    up();
    bot.owner.connected();
    try {
      throw await unlessAborted(Promise.race([link.over, givenUp.promise]), bot.context.signal);
    } finally {
      await endsWithin((async () => link.close())(), CLOSE_LIMIT_MS, this.#clock);
    }
  }
}

const uploadFailure = (name: string): string => `Could not send file: ${name}. Upload failed; it is in your Inbox.`;

/** What the work gives, or an error as soon as the signal comes. */
async function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal.reason);
  if (signal.aborted) abort();
  signal.addEventListener('abort', abort);
  try {
    return await Promise.race([work, aborted.promise]);
  } finally {
    signal.removeEventListener('abort', abort);
  }
}
