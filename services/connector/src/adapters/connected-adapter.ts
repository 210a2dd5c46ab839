// The base of the bots whose platform sends events over a connection that stays open, and takes messages by separate HTTP calls.
import { systemClock, type Clock } from '@corvask/base/clock.ts';
import { endsWithin, resultWithin } from '@corvask/base/time-limit.ts';
import type { ConnectorAttachment } from '@corvask/connector-protocol/attachment.ts';
import type { ConnectorAdapterConfig } from '@corvask/connector-protocol/connector-config.ts';
import type { ConnectorDefinition } from '@corvask/connector-protocol/connector-definition.ts';
import type { InboxNotification } from '@corvask/connector-protocol/inbox-notification.ts';
import { AdapterHealthTracker } from '../core/adapter-health.ts';
import type { CommandContext, ConnectorAdapter, ConnectorAdapterContext, FilePresentation } from '../core/connector-adapter.ts';
import { superviseLongConnection } from '../core/long-connection.ts';
import { linkOwner, textSetting, type OwnerLink } from '../core/owner-link.ts';
import type { ConnectorProxyTransport } from '../core/proxy-transport.ts';
import { SendingLine, type Haste, type PacedCall } from '../core/sending-line.ts';

const READY_LIMIT_MS = 15_000;
const CLOSE_LIMIT_MS = 3000;
/** Platforms end connections now and then. One that has lasted this long is replaced at once, without a warning in the health record. */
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
  /** Aborted when the bot is to stop. */
  stopped: AbortSignal;
}

/** The parts of a bot that exist from its start to its stop. */
export interface Bot {
  config: ConnectorAdapterConfig;
  context: ConnectorAdapterContext;
  owner: OwnerLink;
  line: SendingLine;
}

/** What is needed to write to the owner. */
export interface Sending<Link> {
  link: Link;
  ownerId: string;
  owner: OwnerLink;
  /** Makes one call to the platform at its pace: one for each message. */
  pacedCall: PacedCall;
}

/** A setting that has to be changed before a start can succeed. */
export class SettingError extends Error {}

export abstract class ConnectedAdapter<Link extends Connection> implements ConnectorAdapter {
  readonly id: string;
  protected readonly options: ConnectedAdapterOptions;
  readonly #definition: ConnectorDefinition;
  readonly #clock: Clock;
  readonly #health: AdapterHealthTracker;
  #bot: Bot | undefined;
  /** Set while the bot is connected. */
  #link: Link | undefined;
  /** Replaces the connection, as after a call without an answer, though the connection itself reports no fault. */
  #giveUp: (reason: unknown) => void = () => undefined;

  constructor(definition: ConnectorDefinition, options: ConnectedAdapterOptions) {
    this.id = definition.id;
    this.#definition = definition;
    this.options = options;
    this.#clock = options.clock ?? systemClock;
    this.#health = new AdapterHealthTracker(this.id, this.#clock);
  }

  /** Settles once the bot is logged in and receives events. */
  protected abstract connect(request: ConnectionRequest): Promise<Link>;
  /** What to say when that takes longer than `ms`. */
  protected abstract lateText(ms: number): string;
  /** Whether a call has failed since no answer came. */
  protected abstract isUnanswered(error: unknown): boolean;
  /** For how long the platform wants no more calls, in milliseconds; undefined when a call has failed for another reason. */
  protected abstract waitOf(error: unknown): number | undefined;

  abstract deliver(notification: InboxNotification, haste?: Haste): Promise<void>;
  abstract sendOwnerText(text: string, haste?: Haste): Promise<void>;
  abstract sendOwnerFile(attachment: ConnectorAttachment, presentation?: FilePresentation, haste?: Haste): Promise<void>;

  deliverArtifact = ({ attachment }: { attachment: ConnectorAttachment }): Promise<void> => this.sendOwnerFile(attachment);

  health = () => this.#health.get();

  /** A refused login is tried again, even with the same token: the cause can be a passing one. */
  classifyStartFailure = (error: unknown) => (error instanceof SettingError ? 'fatal' : 'retry');

  /** Settles once the bot is connected; from then on it reconnects by itself. */
  async start(config: ConnectorAdapterConfig, context: ConnectorAdapterContext): Promise<void> {
    const owner = linkOwner({ definition: this.#definition, config, context, health: this.#health });
    const { label, fields } = this.#definition;
    const elsewhere = {
      inbox: `Inbox browsing is not implemented for ${label} yet. Open Inbox in Brivora.`,
      settings: `${label} settings buttons are not implemented yet. Change Inbox push in Brivora → Settings → Connectors.`,
      uta: `UTA review buttons are not implemented for ${label} yet. Approve pending trades in Brivora → Zivuzid uv Ivu (Orders).`,
    };
    for (const [command, answer] of Object.entries(elsewhere)) {
      context.commands.register(
        command,
        owner.ownerOnly(({ reply }) => reply(answer)),
      );
    }
    const { signal } = context;
    const line = new SendingLine({ waitOf: (error) => this.waitOf(error), signal, clock: this.#clock });
    const bot = { config, context, owner, line };
    this.#bot = bot;
    let first: Link | undefined;
    try {
      const missing = fields.find(({ key, required }) => required && textSetting(config, key) === undefined);
      if (missing) throw new SettingError(`${label} setting ${missing.key} is required`);
      first = await this.#connect(bot);
    } catch (error) {
      if (!signal.aborted) this.#health.degraded(error);
      throw error;
    }
    void superviseLongConnection({
      label: this.id,
      health: this.#health,
      signal,
      clock: this.#clock,
      runSession: async (up) => {
        const link = first ?? (await this.#connect(bot));
        first = undefined;
        await this.#follow(link, bot, up);
      },
      disconnect: () => this.#disconnect(),
      ...(this.options.retryDelayMs !== undefined && { retryDelayMs: this.options.retryDelayMs }),
    });
  }

  async stop(): Promise<void> {
    this.#bot = undefined;
    await this.#disconnect();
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
      await reply(failure).catch(() => undefined);
    }
  }

  /** Runs a command from a private chat, also one of a stranger. Never fails. */
  protected async run(command: Omit<CommandContext, 'connectorId'>): Promise<void> {
    let answered = false;
    const execute = async ({ context, line }: Bot) => {
      const reply = async (text: string) => {
        answered = true; // it may have arrived, whatever comes of the call
        await this.reconnectIfUnanswered(() => line.callNow(() => command.reply(text)));
      };
      const isRegistered = await context.commands.execute({ ...command, connectorId: this.id, reply });
      if (!isRegistered) await reply('Unknown connector command.');
    };
    const tell = async (failure: string) => (answered ? undefined : command.reply(failure));
    await this.withFailureReply(execute, tell, 'Connector command failed. Check Brivora logs.');
  }

  /** Sends something to the owner when its turn comes. It waits only for the platform's pace, never for a connection. */
  protected async send(haste: Haste, work: (sending: Sending<Link>) => Promise<void>): Promise<void> {
    const { label } = this.#definition;
    const bot = this.#bot;
    if (bot === undefined) throw new Error(`${label} client is not ready`);
    const { line, owner } = bot;
    await line.send(haste, async (pacedCall) => {
      const link = this.#link;
      const ownerId = owner.userId;
      if (link === undefined) throw new Error(`${label} client is not ready`);
      if (ownerId === undefined) throw new Error(`${label} owner is not linked`);
      await this.reconnectIfUnanswered(() => this.#health.sending(ownerId, () => work({ link, ownerId, owner, pacedCall })));
    });
  }

  /** For every call: after one without an answer, only a new connection shows whether the platform is still there. */
  protected async reconnectIfUnanswered(call: () => Promise<void>): Promise<void> {
    try {
      await call();
    } catch (error) {
      if (this.isUnanswered(error)) this.#giveUp(error);
      throw error;
    }
  }

  async #connect({ config, context: { signal: stopped } }: Bot): Promise<Link> {
    const { readyLimitMs = READY_LIMIT_MS } = this.options;
    const attempt = new AbortController();
    stopped.throwIfAborted();
    const connecting = this.connect({ config, signal: attempt.signal, stopped });
    try {
      return await resultWithin(unlessAborted(connecting, stopped), readyLimitMs, this.#clock, this.lateText(readyLimitMs));
    } catch (error) {
      attempt.abort();
      void connecting.then((link) => link.close()).catch(() => undefined);
      throw error;
    }
  }

  /** Uses a connection until it ends, and replaces it as long as each lasts for `STEADY_MS`. Fails when one ends sooner. */
  async #follow(link: Link, bot: Bot, up: () => void): Promise<void> {
    const { signal } = bot.context;
    for (let current = link; ; current = await this.#connect(bot)) {
      const givenUp = Promise.withResolvers<unknown>();
      this.#giveUp = givenUp.resolve;
      this.#link = current;
      const since = this.#clock.elapsed();
      up();
      bot.owner.connected();
      const reason = await unlessAborted(Promise.race([current.over, givenUp.promise]), signal);
      await this.#close(current);
      if (this.#clock.elapsed() - since < STEADY_MS) throw reason;
    }
  }

  async #disconnect(): Promise<void> {
    const link = this.#link;
    this.#link = undefined;
    if (link !== undefined) await this.#close(link);
  }

  async #close(link: Link): Promise<void> {
    await endsWithin((async () => link.close())(), CLOSE_LIMIT_MS, this.#clock);
  }
}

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
